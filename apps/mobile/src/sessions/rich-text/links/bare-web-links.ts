/** A web address in running text. Chinese or Japanese words right after a host are not part of it. */
export const BARE_HTTP_URL_RE_SOURCE = String.raw`https?:\/\/[A-Za-z0-9@:%._~\-\[\]]+(?:[\/?#][^\s<>"${'`'}，。；：！？、“”「」『』（）【】《》]*)?`

const PAIRS: Record<string, string> = { ')': '(', ']': '[', '}': '{' }

export interface ClipOptions {
  prefix: string
  markdownWrapMarker?: string | null
  /** Ends the address at its first bracket. */
  cutPathBrackets?: boolean
}

/** The part of a found address that is the address: not the punctuation and the markers around it. */
export function clipBareHttpAutolinkText(matched: string, options: ClipOptions): string {
  let end = matched.length
  // An underscore is common within an address, an asterisk is not.
  const marker = options.markdownWrapMarker === '*' ? '*' : '**'
  const close = matched.indexOf(marker)
  if (close > 0) end = close
  if (options.cutPathBrackets) {
    const bracket = matched.slice(0, end).search(/[()[\]{}]/)
    if (bracket > 0) end = bracket
  }
  const counts = new Map<string, number>()
  for (const character of matched.slice(0, end)) {
    if ('()[]{}'.includes(character)) counts.set(character, (counts.get(character) ?? 0) + 1)
  }
  for (; end > 0; end--) {
    const last = matched[end - 1] as string
    const opener = PAIRS[last]
    if (opener) {
      // "(see https://a.b/c)" ends before the bracket, "https://a.b/c_(d)" after it.
      const closers = counts.get(last) ?? 0
      if (closers <= (counts.get(opener) ?? 0)) break
      counts.set(last, closers - 1)
    } else if (!".,;:!?'*_~|".includes(last)) break
  }
  return matched.slice(0, end)
}

/** The emphasis marker that the address stands right behind, and that will end it. */
export function markdownWrapMarkerFromPrefix(prefix: string): string | null {
  const last = prefix.at(-1)
  if (last !== '*' && last !== '_' && last !== '~') return null
  return prefix.at(-2) === last ? last + last : last
}
