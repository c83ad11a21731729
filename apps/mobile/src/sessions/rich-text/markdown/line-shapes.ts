/** Three or more of the same "-", "*" or "_" and nothing else. */
export function isRule(text: string, first: number, end: number): boolean {
  // The marker is whatever stands at `first`, so the caller decides which characters may form a
  // rule. "- - -" counts 3 and passes.
  const marker = text[first]
  let count = 0
  for (let at = first; at < end; at++) {
    const character = text[at]
    if (character === marker) count++
    else if (character !== ' ' && character !== '\t' && character !== '\r') return false
  }
  return count >= 3
}

/**
 * Gives the start of the first line that closes the fence, or -1. It jumps between occurrences of
 * the marker, and after a miss goes on at the next line.
 */
export function closingLine(text: string, from: number, marker: string): number {
  for (let found = text.indexOf(marker, from); found >= 0; ) {
    const start = Math.max(from, text.lastIndexOf('\n', found) + 1)
    const newline = text.indexOf('\n', found)
    if (closesFence(text, start, newline < 0 ? text.length : newline, marker)) return start
    if (newline < 0) break
    found = text.indexOf(marker, newline)
  }
  return -1
}

function closesFence(text: string, start: number, end: number, marker: string): boolean {
  let at = start
  while (at < end && (text[at] === ' ' || text[at] === '\t')) at++
  if (text[at] !== marker[0] || !text.startsWith(marker, at)) return false
  // A longer run closes as well, but text behind it does not: "~~~~~" ends a "~~~~" block, "~~~~
  // x" leaves it open.
  while (text[at] === marker[0]) at++
  return text.slice(at, end).trim() === ''
}

/** Code within a list is written further right than it is meant. */
export const unindented = (text: string, indent: number): string =>
  indent > 0 ? text.replace(new RegExp(`(^|\\n)[ \\t]{1,${indent}}`, 'g'), '$1') : text

/**
 * Null means no text at all, while an empty string counts as an empty line.
 */
export const joinLines = (first: string | null, second: string | null): string | null =>
  first === null ? second : second === null ? first : `${first}\n${second}`
