/*
 * Turns untrusted records into references that fit a given text, and prepares the text of
 * referenced messages. The reader checks each entry's kind, range, link and required members in
 * turn, and skips an entry at the first misfit. The helpers after it cut long message text and
 * build keys for messages whose text is already complete.
 */
import { asRecord, readInteger, readName, readOneOf, readText, type UnknownRecord } from '@/lib/read-record'
import { parseSessionDeepLinkUrl } from '../rich-text/session-links'
import {
  parseBotReferenceHref,
  parseBrowserTabReferenceHref,
  parseDesktopWindowReferenceHref,
  parsePluginResourceReferenceHref,
  parseProjectDeepLinkUrl,
  parseTodoReferenceHref,
} from './reference-links'

/**
 * Members that a record of each kind must have as readable names, besides its range and link.
 */
const KINDS = {
  message: ['sessionId', 'messageClientId'],
  session: ['sessionId'],
  project: ['name', 'workingDir'],
  todo: ['botId', 'todoId', 'title'],
  'browser-tab': ['url'],
  'desktop-window': ['appName'],
  'plugin-resource': ['label'],
  bot: ['name'],
} as const
export type AgentInputReferenceKind = keyof typeof KINDS

/**
 * The reader tests just whether a parser returns something; the parsed parts are not kept.
 */
const LINK_PARSERS: Record<AgentInputReferenceKind, (href: string) => object | null> = {
  message: parseSessionDeepLinkUrl,
  session: parseSessionDeepLinkUrl,
  project: parseProjectDeepLinkUrl,
  todo: parseTodoReferenceHref,
  'browser-tab': parseBrowserTabReferenceHref,
  'desktop-window': parseDesktopWindowReferenceHref,
  'plugin-resource': parsePluginResourceReferenceHref,
  bot: parseBotReferenceHref,
}

export const AGENT_MESSAGE_REFERENCE_MAX_CHARS = 12_000

/** A thing that a sent text refers to, at its place in the text. */
export interface AgentInputReference extends UnknownRecord {
  kind: AgentInputReferenceKind
  start: number
  end: number
  href: string
}

/** The references in text order; one that does not fit drops only itself. */
export function readAgentInputReferences(value: unknown, text: string): AgentInputReference[] {
  const references: AgentInputReference[] = []
  for (const entry of Array.isArray(value) ? value : []) {
    const record = asRecord(entry)
    const kind = readOneOf(record?.kind, Object.keys(KINDS) as AgentInputReferenceKind[])
    // The lowest start is the end of the last accepted reference, so ranges neither overlap nor
    // run backwards. After 4 to 6 the next may start at 6; a dropped entry does not move this
    // bound.
    const start = readInteger(record?.start, references.at(-1)?.end ?? 0)
    // At least one character must be covered, and the end may not pass the text.
    const end = start === null ? null : readInteger(record?.end, start + 1, text.length)
    const href = readName(record?.href)
    if (!record || !kind || start === null || end === null || !href) continue
    if (!LINK_PARSERS[kind](href)) continue
    if (!KINDS[kind].every((member) => readName(record[member]))) continue
    if (record.text !== undefined && readText(record.text, AGENT_MESSAGE_REFERENCE_MAX_CHARS) === null) continue
    // The checked values come after the spread, so they win over the raw ones; further members
    // travel along as they came.
    references.push({ ...record, kind, start, end, href })
  }
  return references
}

export function boundAgentReferenceText(
  text: string,
  max: number = AGENT_MESSAGE_REFERENCE_MAX_CHARS,
): { text: string; truncated: boolean } {
  const trimmed = text.trim()
  // Length is judged after trimming: with a max of 3, ' abc ' stays whole, while 'abcd' becomes
  // 'abc' and is marked truncated.
  return { text: trimmed.slice(0, max), truncated: trimmed.length > max }
}

/**
 * The NUL between the ids keeps pairs such as 'a', 'bc' and 'ab', 'c' apart.
 */
export const agentInputMessageReferenceKey = (sessionId: string, messageClientId: string): string =>
  `${sessionId}\u0000${messageClientId}`

/** Messages whose whole text travels beside the input: nobody needs to look them up again. */
export function collectInlineMessageReferenceKeys(references: readonly UnknownRecord[] | undefined): Set<string> {
  // A blank or truncated text does not count as whole, so its message gets no key.
  const whole = (references ?? []).filter(
    ({ kind, text, truncated }) => kind === 'message' && readText(text)?.trim() && truncated !== true,
  )
  return new Set(
    whole.map(({ sessionId, messageClientId }) =>
      agentInputMessageReferenceKey(String(sessionId), String(messageClientId)),
    ),
  )
}
