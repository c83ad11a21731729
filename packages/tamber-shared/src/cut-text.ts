/** The first units of a text, without half a character at the end. */
export function cutUnits(text: string, length: number): string {
  if (length <= 0) return ''
  if (text.length <= length) return text
  const last = text.charCodeAt(length - 1)
  return text.slice(0, last >= 0xd800 && last < 0xdc00 ? length - 1 : length)
}

/** At most that many units, the last of them "…" when the text was longer. */
export function ellipsize(text: string, limit: number): string {
  return text.length <= limit ? text : `${cutUnits(text, limit - 1)}…`
}
