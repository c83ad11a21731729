/** What a link, a code span or a piece of running text names on the computer, judged by its shape alone. */
export interface ChatPathCandidate {
  /**
   * Has no trailing separators for a directory, and no line suffix where a valid one was cut off.
   */
  href: string
  directoryShape: boolean
  /** Only the computer can tell whether this is a path at all. */
  ambiguousShape: boolean
  /**
   * For a range such as ":10-20" this is its first line.
   */
  line?: number
  column?: number
}

export interface ChatPathWithLine {
  href: string
  line?: number
  column?: number
}

const EXTENSION = String.raw`\.[A-Za-z0-9]{1,10}`
/**
 * Runs from 1 to 9999999 without leading zeros, so ":0" and ":007" remain part of the name.
 */
const LINE_NUMBER = /^[1-9][0-9]{0,6}$/
const LINE_BREAK = /[\r\n]/
const DRIVE_PATH = /^[A-Za-z]:[\\/]/
const SCHEME_URL = /^[A-Za-z][A-Za-z0-9+.-]*:\/\//
/**
 * Matches "C:" too, which is why drive paths are ruled out before this pattern counts.
 */
const SCHEME_PREFIX = /^[A-Za-z][A-Za-z0-9+.-]*:/
const FILE_URL = /^file:\/\//i
const ENDS_IN_EXTENSION = new RegExp(`${EXTENSION}$`)
const ENDS_IN_EXTENSION_OR_QUERY = new RegExp(`${EXTENSION}(?:\\?.*)?$`, 's')
const BARE_NAME = /^[^\s:<>()[\]{}"'`]+$/

export const looksLikeDirectoryPath = (text: string): boolean => text.endsWith('/') || text.endsWith('\\')
export const isAbsolutePathShape = (text: string): boolean => text.startsWith('/') || DRIVE_PATH.test(text)
const isRooted = (text: string) => FILE_URL.test(text) || isAbsolutePathShape(text)
const hasUnsupportedScheme = (text: string) =>
  !DRIVE_PATH.test(text) && !FILE_URL.test(text) && SCHEME_PREFIX.test(text)

export function looksLikeFilePath(text: string): boolean {
  if (!text || LINE_BREAK.test(text) || SCHEME_URL.test(text) || looksLikeDirectoryPath(text)) return false
  // Stands before the test for blanks, so "C:\my docs\a" is accepted, even without an extension.
  if (DRIVE_PATH.test(text)) return true
  if (/\s/.test(text)) return false
  // A double slash at the start does not count as absolute.
  const isAbsolute = text.startsWith('/') && text[1] !== '/'
  const separator = text.search(/[\\/]/)
  const colon = text.indexOf(':')
  if (separator < 0) return false
  // The extension stands at the end or before a "?". Looked for by hand: one pattern for all of it takes seconds to fail.
  for (let end = text.length; end > 0; end = text.lastIndexOf('?', end - 1)) {
    // Eleven characters hold the dot and the longest extension, so each step costs the same
    // however long the text is. For "src/a.txt?x" the first step fails at the end, and the second
    // finds ".txt" before the "?".
    const extension = ENDS_IN_EXTENSION.exec(text.slice(Math.max(0, end - 11), end))
    if (!extension) continue
    const dot = end - extension[0].length
    // Needs a character between the slash and the dot: "/a.txt" has its dot at 2 and passes,
    // "/.env" at 1 does not.
    if (isAbsolute && dot >= 2) return true
    // In "src/a.txt" the separator is at 3 and the dot at 5, so 4 < 5 holds; "src/.env" gives 4 <
    // 4 and fails. A colon may only come after the extension.
    if (separator + 1 < dot && (colon < 0 || colon >= end)) return true
  }
  return false
}

export const looksLikeBareFileReference = (text: string): boolean =>
  BARE_NAME.test(text) && !hasUnsupportedScheme(text) && !looksLikeDirectoryPath(text) && ENDS_IN_EXTENSION.test(text)

function looksLikeLocalHref(text: string): boolean {
  if (!text || /^https?:\/\//i.test(text) || text.startsWith('#')) return false
  if (SCHEME_URL.test(text) && !text.startsWith('file://')) return false
  const path = text.startsWith('file://') ? text.slice(7) : text
  return /[\\/]/.test(path) || ENDS_IN_EXTENSION_OR_QUERY.test(path)
}

/**
 * The raw target is needed beside href because a directory has already lost the slash that proves
 * its shape. "src/utils" is ambiguous, "src/" is not.
 */
export const isAmbiguousChatPathShape = (href: string, rawTarget = href): boolean =>
  !looksLikeDirectoryPath(rawTarget) && !isRooted(rawTarget) && !looksLikeFilePath(href)

/** Cuts ":12", ":12:3" or ":12-20" from the end of a path. */
export function splitChatPathLineSuffix(rawTarget: string): ChatPathWithLine {
  const href = rawTarget.trim()
  // Keeps the port of a web address from being read as a line.
  if (!href || (SCHEME_URL.test(href) && !FILE_URL.test(href))) return { href }
  const colon = href.lastIndexOf(':')
  if (colon <= 0) return { href }
  const head = href.slice(0, colon)
  const suffix = href.slice(colon + 1)
  // The limit of three lets a third piece show up in more, so "1-2-3" is refused as a range.
  const [first = '', second, ...more] = suffix.split('-', 3)
  if (second !== undefined) {
    const isRange = more.length === 0 && LINE_NUMBER.test(first) && LINE_NUMBER.test(second)
    return isRange && Number(second) >= Number(first) ? { href: head, line: Number(first) } : { href }
  }
  if (!LINE_NUMBER.test(suffix)) return { href }
  const earlier = head.lastIndexOf(':')
  const line = head.slice(earlier + 1)
  if (earlier < 0 || !LINE_NUMBER.test(line)) return { href: head, line: Number(suffix) }
  // ":12:3" would leave an empty path and is returned whole.
  return earlier === 0 ? { href } : { href: head.slice(0, earlier), line: Number(line), column: Number(suffix) }
}

/**
 * "/C:/x" becomes "C:/x"; "/C:" without a separator after it stays as it is.
 */
const dropDriveSlash = (path: string) => (/^\/[A-Za-z]:[\\/]/.test(path) ? path.slice(1) : path)

/** The path within an app address of a file on the computer. */
function pathOfFileAddress(target: string): string | null {
  let path: string
  try {
    // With three slashes the path is in the address itself, otherwise in its "path" parameter. The
    // query is cut off before decoding, so an encoded "?" stays in the name. Malformed input
    // throws and ends as null.
    path = /^[^:]*:\/\/\//.test(target)
      ? decodeURIComponent(target.slice('zqt-file://'.length).split(/[?#]/, 1)[0] as string)
      : (new URL(target).searchParams.get('path') ?? '')
  } catch {
    return null
  }
  path = dropDriveSlash(path)
  // Checked after decoding, which can bring out line breaks and null characters that were escaped
  // before.
  return isAbsolutePathShape(path) && !/[\0\r\n]/.test(path) ? path : null
}

function candidate(target: string, accepts: (href: string) => boolean): ChatPathCandidate | null {
  const { href, ...place } = splitChatPathLineSuffix(target)
  if (looksLikeDirectoryPath(href)) {
    // "src//" becomes "src", while "/" leaves nothing and is refused. A line number after a
    // directory is dropped.
    let end = href.length
    while (end > 0 && (href[end - 1] === '/' || href[end - 1] === '\\')) end--
    const directory = href.slice(0, end)
    if (!directory) return null
    return { href: directory, directoryShape: true, ambiguousShape: isAmbiguousChatPathShape(directory, target) }
  }
  if (!accepts(href)) return null
  return { href, directoryShape: false, ambiguousShape: isAmbiguousChatPathShape(href, target), ...place }
}

export function classifyChatPathLinkTarget(rawTarget: string): ChatPathCandidate | null {
  let target = rawTarget.trim()
  // An address without a usable path becomes empty, which the next check refuses.
  if (/^zqt-file:\/\//i.test(target)) target = pathOfFileAddress(target) ?? ''
  if (!target || LINE_BREAK.test(target) || /^(?:https?:\/\/|#)/i.test(target) || hasUnsupportedScheme(target)) {
    return null
  }
  return candidate(target, looksLikeLocalHref)
}

export function classifyInlineCodePathCandidate(code: string): ChatPathCandidate | null {
  if (!code || code !== code.trim() || LINE_BREAK.test(code) || hasUnsupportedScheme(code)) return null
  return candidate(
    code,
    (href) => looksLikeFilePath(href) || looksLikeBareFileReference(href) || looksLikeLocalHref(href),
  )
}

/**
 * Empty segments are skipped, so "a/b/" gives "b"; a path of separators alone is returned
 * unchanged.
 */
export const pathDisplayName = (path: string): string => path.split(/[\\/]/).filter(Boolean).at(-1) ?? path

/** A folder outside the task's own cannot be shown. */
export const canOpenChatPathChip = (kind: 'file' | 'directory', relativePath: string | null): boolean =>
  kind === 'file' || relativePath !== null

/** Whether the label of a link to a path is itself the name of the file, and is drawn like one. */
export function chatPathLabelReadsAsFileReference(label: string, path: ChatPathCandidate, rawTarget: string): boolean {
  const text = label.trim()
  if (!text || LINE_BREAK.test(text)) return false
  const name = path.href.split(/[\\/]/).at(-1) ?? ''
  // The label may be the whole path, the raw target or just the name; the lines below add the name
  // with its line and column.
  const names = [path.href, rawTarget.trim(), name]
  if (path.line !== undefined) names.push(`${name}:${path.line}`)
  if (path.column !== undefined) names.push(`${name}:${path.line}:${path.column}`)
  if (names.includes(text)) return true
  // Failing an exact match, any label shaped like a file will do, even if it names a different
  // one.
  const { href } = splitChatPathLineSuffix(text)
  return looksLikeFilePath(href) || looksLikeBareFileReference(href)
}
