/**
 * Prepares what a file read may write to the log: a trace number, the extension and scheme of an
 * address, and error texts with addresses and paths blanked out.
 */
const MAX_TEXT = 300
const ROOTS = 'Users|home|var|private|data|tmp|srv|mnt|opt|root|storage|sdcard|Applications'
/**
 * Applied in this order. Whitespace is folded last because the path patterns stop at line breaks:
 * folded earlier, one path would swallow the lines after it.
 */
const REDACTIONS: [RegExp, string][] = [
  [/[a-z][a-z0-9+.-]*:\/\/[^\s<>"')]*/gi, '[redacted-url]'],
  [/data:[^\s<>"')]*/gi, '[redacted-url]'],
  [/(?:[a-z]:[\\/]|\\\\[^\s\\/<>"']+[\\/])[^\n\r<>"']*/gi, '[redacted-path]'],
  [new RegExp(`(^|[\\s"'=(])/(?:${ROOTS})/[^\\n\\r<>"']*`, 'g'), '$1[redacted-path]'],
  [/(^|[\s"'=(])(?:\/[^/\s<>"')]+){2,}\/?/g, '$1[redacted-path]'],
  [/\s+/g, ' '],
]

let traces = 0
/** Ties the log lines of one read together; 0 means that the read is not logged. */
export function nextFileTrace(): number {
  traces = (traces + 1) % 1_000_000
  return traces
}

export function mediaExtOf(url: string): string {
  const path = /[?&]path=([^&#]*)/.exec(url)?.[1]
  try {
    // The path parameter is percent-encoded: "?path=%2Fa%2Fb.PNG" gives "png". A malformed escape
    // throws and ends as an empty extension.
    const text = path === undefined ? url : decodeURIComponent(path)
    return /\.([A-Za-z0-9]{1,8})$/.exec(text)?.[1]?.toLowerCase() ?? ''
  } catch {
    return ''
  }
}

export const resolvedUrlKind = (url: string): string =>
  /^([a-z][a-z0-9+.-]*):/i.exec(url)?.[1]?.toLowerCase() ?? 'unknown'

/** Names of private files, and addresses that open them, never reach a log. */
export function sanitizeDiagnosticText(text: string | null | undefined): string {
  if (!text) return ''
  let redacted = text
  for (const [pattern, replacement] of REDACTIONS) redacted = redacted.replace(pattern, replacement)
  // Cut only after redacting, so that no pattern misses an address that was cut in half.
  return redacted.trim().slice(0, MAX_TEXT)
}

export const errorText = (error: unknown): string =>
  sanitizeDiagnosticText(error instanceof Error ? error.message : error == null ? '' : String(error))
