import { asRecord, parseJson, type UnknownRecord } from '../read-record.ts'

/** The JSON text of a value; empty for what has none, such as a value that is nested without end. */
export function jsonText(value: unknown, indent?: number): string {
  try {
    return JSON.stringify(value, null, indent) ?? ''
  } catch {
    return ''
  }
}

const MAX_NESTING = 200

/** Any message content as plain text. */
export function messageContentToPreview(content: unknown): string {
  return preview(content, 0)
}

export const contentToPreview = messageContentToPreview

function preview(content: unknown, depth: number): string {
  if (typeof content === 'string') return content
  if (content === null || content === undefined) return ''
  if (Array.isArray(content)) {
    if (depth >= MAX_NESTING) return jsonText(content)
    return content
      .map((element) => preview(element, depth + 1))
      .filter(Boolean)
      .join('\n')
  }
  const record = asRecord(content)
  if (!record) return String(content)
  const { type, thinking, text, content: inner } = record
  if (type === 'thinking' && typeof thinking === 'string') return thinking
  if (typeof text === 'string') return text
  return typeof inner === 'string' ? inner : jsonText(record, 2)
}

/** A content that is a record, or the JSON text of one. */
export function contentRecord(content: unknown): UnknownRecord | null {
  return asRecord(typeof content === 'string' && /^\s*\{/.test(content) ? parseJson(content) : content)
}
