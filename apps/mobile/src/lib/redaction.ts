/** A remark in parentheses may stand between a label and its value. */
const NOTE = String.raw`\s*(?:\([^)\r\n]{0,256}\)\s*)?`
const HEADER_NOTE = String.raw`\s*(?:\([^)]{0,255}\)\s*)?`
const SEPARATOR = String.raw`[=:]\s*`
const API_KEY = String.raw`[spr]k-[A-Za-z0-9][\w.-]{5,}\w`
const BEARER = String.raw`bearer\s+[\w.~+/=-]+`
const VALUE = [String.raw`"(?:[^"\\]|\\.)*"`, String.raw`'(?:[^'\\]|\\.)*'`, '<[^>]*>', BEARER, String.raw`[^\s,;}\]]+`]

/** In this order: what an earlier one has masked is left alone by the later ones. */
const MASKS: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  [new RegExp(`((?:www-authenticate|authorization)["']?${HEADER_NOTE}${SEPARATOR})[^;\\r\\n]*`, 'gi'), '$1[REDACTED]'],
  [new RegExp(`((?:set-)?cookie["']?${HEADER_NOTE}${SEPARATOR})[^\\r\\n]*`, 'gi'), '$1[REDACTED]'],
  [new RegExp(`(key["']?${NOTE}${SEPARATOR})${API_KEY}`, 'gi'), '$1[REDACTED_KEY]'],
  [
    new RegExp(
      `((?:key(?:\\s+hash)?|secret|password|passwd|token)["']?${NOTE}${SEPARATOR})(?!\\[REDACTED(?:_KEY)?\\])(?:${VALUE.join('|')})`,
      'gi',
    ),
    '$1[REDACTED]',
  ],
  [new RegExp(`\\b${BEARER}`, 'gi'), 'Bearer [REDACTED]'],
  [new RegExp(`\\b${API_KEY}`, 'g'), '[REDACTED_KEY]'],
  [/([?&](?:api[-_]?key|access[-_]?token|refresh[-_]?token|token)=)[^&#\s]*/gi, '$1[REDACTED]'],
  [/\baigw:(?!\[REDACTED\])[^\s"'`,;)\]}]+/gi, 'aigw:[REDACTED]'],
]

/** The text with every secret masked, for whatever is shown, copied or exported. */
export function redactSensitiveText(text: string): string {
  return MASKS.reduce((masked, [pattern, replacement]) => masked.replace(pattern, replacement), text)
}

/** The same for every text within a value. */
export function redactSensitiveTextDeep(value: unknown): unknown {
  if (typeof value === 'string') return redactSensitiveText(value)
  if (Array.isArray(value)) return value.map(redactSensitiveTextDeep)
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, redactSensitiveTextDeep(member)]))
}
