import { looksLikeFilePath, splitChatPathLineSuffix } from './chat-path-links'

export interface BareFilePathMatch {
  index: number
  end: number
  value: string
}

const OPENS_PATH = '([{（【「『"\'`:：,;，；、>'
const LINE_SUFFIX = /:[1-9][0-9]{0,6}(?::[1-9][0-9]{0,6})?/y
const ENDS_IN_EXTENSION = /\.[A-Za-z0-9]{1,10}$/

const isBlank = (text: string, at: number) => /\s/.test(text.charAt(at))

function isNameCharacter(code: number): boolean {
  return (
    (code >= 0x61 && code <= 0x7a) ||
    (code >= 0x41 && code <= 0x5a) ||
    (code >= 0x30 && code <= 0x39) ||
    (code >= 0x3040 && code <= 0x30ff) ||
    (code >= 0x3400 && code <= 0x4dbf) ||
    (code >= 0x4e00 && code <= 0x9fff) ||
    (code >= 0xac00 && code <= 0xd7af) ||
    code === 0x5f ||
    code === 0x7e ||
    code === 0x40 ||
    code === 0x2b ||
    code === 0x2d
  )
}
const isSeparator = (code: number) => code === 0x2f || code === 0x5c
const isPathCharacter = (code: number) => isNameCharacter(code) || isSeparator(code) || code === 0x2e
const isLetter = (code: number) => (code | 0x20) >= 0x61 && (code | 0x20) <= 0x7a

/**
 * The next file path in running text. Goes from one unbroken run of path characters to the next, each looked at once:
 * a pattern that may start at every character takes seconds for a long run.
 */
export function findBareFilePathMatch(text: string, from: number): BareFilePathMatch | null {
  const separators = /[\\/]/g
  separators.lastIndex = Math.max(0, from)
  for (let found = separators.exec(text); found; found = separators.exec(text)) {
    let start = found.index
    while (start > 0 && isPathCharacter(text.charCodeAt(start - 1))) start--
    let end = found.index + 1
    while (end < text.length && isPathCharacter(text.charCodeAt(end))) end++
    separators.lastIndex = end
    const match = pathInRun(text, start, end)
    if (match && match.index >= from) return match
  }
  return null
}

function pathInRun(text: string, start: number, runEnd: number): BareFilePathMatch | null {
  let end = runEnd
  while (text.charCodeAt(end - 1) === 0x2e) end--
  const path = text.slice(start, end)
  const segments = path.split(/[\\/]/)
  const name = segments.at(-1) as string
  // A root may stand before the first segment; an empty segment elsewhere belongs to a web address.
  if (segments.indexOf('', 1) >= 0 || /^~[\\/]/.test(path)) return null
  if (name.length < 3 || !ENDS_IN_EXTENSION.test(name) || name.lastIndexOf('.') === 0) return null
  const index = hasDrive(text, start) ? start - 2 : start
  LINE_SUFFIX.lastIndex = end
  if (end === runEnd) end += LINE_SUFFIX.exec(text)?.[0].length ?? 0
  const value = text.slice(index, end)
  if (!looksLikeFilePath(splitChatPathLineSuffix(value).href)) return null
  return mayStartAt(text, index) && mayEndAt(text, end) ? { index, end, value } : null
}

/** "C:" right before the run, and not the end of a longer word. */
function hasDrive(text: string, start: number): boolean {
  if (start < 2 || text[start - 1] !== ':' || !isSeparator(text.charCodeAt(start))) return false
  if (!isLetter(text.charCodeAt(start - 2))) return false
  return start === 2 || !isPathCharacter(text.charCodeAt(start - 3))
}

function mayStartAt(text: string, index: number): boolean {
  if (index === 0) return true
  if (!isBlank(text, index - 1)) return OPENS_PATH.includes(text.charAt(index - 1))
  let wordEnd = index
  while (wordEnd > 0 && (text[wordEnd - 1] === ' ' || text[wordEnd - 1] === '\t')) wordEnd--
  if (wordEnd === 0 || isBlank(text, wordEnd - 1)) return true
  let wordStart = wordEnd
  while (wordStart > 0 && !isBlank(text, wordStart - 1)) wordStart--
  // The tail of a path with a blank in it is no path of its own. "a/b.ts, c/d.ts" are two.
  const word = text.slice(wordStart, wordEnd)
  return !/[\\/]/.test(word) || ENDS_IN_EXTENSION.test(word) || !isPathCharacter(word.charCodeAt(word.length - 1))
}

function mayEndAt(text: string, end: number): boolean {
  let at = end
  while (text[at] === '.' || text[at] === ':') at++
  const code = text.charCodeAt(at)
  return !(isNameCharacter(code) || isSeparator(code))
}
