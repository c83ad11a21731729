/*
 * Finds the one line of text that stands for a session's latest message, either from fields the
 * host sent with the session or from message rows. Both ways end in the same conversion, which
 * prefers structured content, falls back to flattened text and blanks synthetic triggers. An empty
 * result tells the callers to look further, in the next field or an older row.
 */
import { messageContentToPreview } from 'tamber-shared/conversation/message-text'
import { isSyntheticTriggerText } from 'tamber-shared/conversation/synthetic-triggers'
import type { MessageRow, SessionRecord } from 'tamber-shared/records'
import { basenameRemotePath } from 'tamber-shared/remote-path'
import { asRecord, parseJson, readName, readText, type UnknownRecord } from '@/lib/read-record'
import { appTexts, presentationText } from '../presentation-text'
import { isPrivateReply } from './private-replies'

const SEARCHABLE_ROLES = new Set(['user', 'assistant', 'system', 'ask_user', 'plan_review'])
const PREVIEW_FIELDS = ['lastMessagePreview', 'lastMessageText', 'messagePreview', 'lastMessageContent']
const looksStructured = (text: string) => text.startsWith('{') || text.startsWith('[')

/** What the host says of a session's latest message, as one line. */
export function sessionRowMessagePreview(session: SessionRecord): string | null {
  const preview = readText(session.preview)?.replace(/\s+/g, ' ').trim()
  // A synthetic trigger here ends the search with null; the other fields are not consulted.
  if (preview) return isSyntheticTriggerText(preview) ? null : preview
  for (const field of PREVIEW_FIELDS) {
    const text = contentToSessionPreview(session[field])
    if (text) return text
  }
  return null
}

/** The latest words of each session that has any. */
export function buildSessionMessagePreviewIndex(
  sessionIds: Iterable<string>,
  rowsOf: (sessionId: string) => readonly MessageRow[],
): Map<string, string> {
  const index = new Map<string, string>()
  for (const sessionId of sessionIds) {
    const preview = latestSearchableMessagePreview(rowsOf(sessionId))
    // Sessions without a usable row get no entry, so a lookup yields undefined and not an empty
    // text.
    if (preview) index.set(sessionId, preview)
  }
  return index
}

export function latestSearchableMessagePreview(rows: readonly MessageRow[]): string | null {
  // Rows are expected oldest first: the walk starts at the end and stops at the first row with
  // words.
  for (let at = rows.length - 1; at >= 0; at--) {
    const row = rows[at] as MessageRow
    const { role, agentMeta, content } = row
    // Automatic resumes carry the user role, so the role alone would not keep them out.
    if (!SEARCHABLE_ROLES.has(role) || (role === 'user' && agentMeta?.autoResume === true)) continue
    if (isPrivateReply(row)) continue
    const preview = contentToSessionPreview(content)
    if (preview) return preview
  }
  return null
}

export function contentToSessionPreview(content: unknown): string {
  const text = structuredContentPreview(content) ?? flatten(content)
  return isSyntheticTriggerText(text) ? '' : text
}

function flatten(content: unknown): string {
  const text = messageContentToPreview(content).trim()
  // Only strings that look like JSON are parsed; other text, or JSON that yields undefined, is
  // returned as it is.
  const parsed = typeof content === 'string' && looksStructured(text) ? parseJson(text) : undefined
  if (parsed === undefined) return text
  const flat = structuredContentPreview(parsed) ?? messageContentToPreview(parsed).trim()
  // If the result still begins with a bracket, a general label replaces the raw JSON.
  return looksStructured(flat) ? label('structured', '结构化内容') : flat
}

/** Words first, then what came with them. */
function structuredContentPreview(content: unknown): string | null {
  // Arrays recurse, so the parts of a message are joined in their own order.
  if (Array.isArray(content)) return joined(content.map(structuredContentPreview))
  const record = asRecord(content)
  if (!record) return null
  return joined([
    readText(record.text)?.trim(),
    listPreview(['images', '图片'], record.images),
    listPreview(['files', '附件'], record.files ?? record.attachments),
    listPreview(['media', '媒体'], record.media),
  ])
}

/**
 * Null for no parts, not an empty string, lets the `??` in the callers go on to their fallback.
 */
const joined = (parts: (string | null | undefined)[]): string | null => parts.filter(Boolean).join(' · ') || null

const label = (key: string, fallback: string): string =>
  presentationText(appTexts, `devices.presentation.sessionList.preview.${key}`, fallback)

function listPreview(kind: [key: string, fallback: string], value: unknown): string | null {
  if (!Array.isArray(value) || value.length === 0) return null
  const name = contentRefName(asRecord(value[0]) ?? {})
  if (!name) return `${label(...kind)} ${value.length}`
  // Three files of which the first is "a.pdf" give the label, then "a.pdf +2".
  return value.length > 1 ? `${label(...kind)} ${name} +${value.length - 1}` : `${label(...kind)} ${name}`
}

function contentRefName(entry: UnknownRecord): string | null {
  for (const field of ['name', 'originalName', 'fileName', 'path', 'url']) {
    const text = readText(entry[field])?.trim()
    // The first field with text decides, even if no name comes of it.
    if (text) return readName(basenameRemotePath(text))
  }
  return null
}
