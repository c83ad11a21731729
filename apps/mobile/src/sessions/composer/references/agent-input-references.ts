/*
 * Checks the references that come with a user's text and rewrites the text around them. Reading
 * comes first: each entry needs a known kind, a place in the text, a link that its kind's parser
 * accepts and the members that kind requires. The projections walk the accepted references from
 * left to right, copy the text between them and put a name with a link, or nothing, in their
 * place. Stored messages are unpacked first and then take the same path as the agent's text.
 */
import { asRecord, parseJson, readInteger, readName, readOneOf, readText, type UnknownRecord } from '@/lib/read-record'
import { parseSessionDeepLinkUrl } from '../../rich-text/links/session-links'
import { stripChatQuoteMarkerLines } from '../quotes/chat-quote-format'
import {
  parseBotReferenceHref,
  parseBrowserTabReferenceHref,
  parseDesktopWindowReferenceHref,
  parsePluginResourceReferenceHref,
  parseProjectDeepLinkUrl,
  parseTodoReferenceHref,
} from './reference-links'

/**
 * Members that must be readable names for each kind. The keys also make up the kind type and the
 * list of kinds accepted on reading.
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
 * Only whether a parser returns null matters here; what it finds in the link is not compared with
 * the reference's own members. The Record type forces a new kind to get a parser.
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
    // The end of the last accepted reference is the lower bound, which keeps the list ordered and
    // free of overlaps. After one at 4 to 6, an entry that starts at 5 is dropped.
    const start = readInteger(record?.start, references.at(-1)?.end ?? 0)
    // At least one character long and not past the end of the text.
    const end = start === null ? null : readInteger(record?.end, start + 1, text.length)
    const href = readName(record?.href)
    if (!record || !kind || start === null || end === null || !href) continue
    if (!LINK_PARSERS[kind](href)) continue
    if (!KINDS[kind].every((member) => readName(record[member]))) continue
    // The text is optional, but an unreadable or overlong one drops the whole reference instead of
    // being cut.
    if (record.text !== undefined && readText(record.text, AGENT_MESSAGE_REFERENCE_MAX_CHARS) === null) continue
    // Other members are kept for later use, such as title; the checked values come last so that
    // they win over the raw ones.
    references.push({ ...record, kind, start, end, href })
  }
  return references
}

export function boundAgentReferenceText(
  text: string,
  max: number = AGENT_MESSAGE_REFERENCE_MAX_CHARS,
): { text: string; truncated: boolean } {
  // Trimmed before it is measured, so outer whitespace neither uses up the limit nor counts as
  // truncation: '  abc ' with a limit of 3 stays whole.
  const trimmed = text.trim()
  return { text: trimmed.slice(0, max), truncated: trimmed.length > max }
}

/**
 * The null character keeps the two ids apart: 'a' with 'bc' and 'ab' with 'c' would otherwise
 * share one key.
 */
export const agentInputMessageReferenceKey = (sessionId: string, messageClientId: string): string =>
  `${sessionId}\u0000${messageClientId}`

/** Messages whose whole text travels beside the input: nobody needs to look them up again. */
export function collectInlineMessageReferenceKeys(references: readonly UnknownRecord[] | undefined): Set<string> {
  const whole = (references ?? []).filter(
    ({ kind, text, truncated }) => kind === 'message' && readText(text)?.trim() && truncated !== true,
  )
  return new Set(
    whole.map(({ sessionId, messageClientId }) =>
      agentInputMessageReferenceKey(String(sessionId), String(messageClientId)),
    ),
  )
}

/** One line that names a reference; null when it says nothing of itself. */
export function describeAgentInputReference(reference: UnknownRecord): string | null {
  const { kind, title, name, url, appName, label, text } = reference
  const sources: Record<string, unknown> = {
    session: title,
    project: name,
    'browser-tab': title || url,
    'desktop-window': title || appName,
    'plugin-resource': label,
    bot: name,
    todo: title,
  }
  // A message has no entry above, so it is described by its text, as is an unknown kind.
  const source = typeof kind === 'string' && kind in sources ? sources[kind] : text
  return (readText(source) ?? '').replace(/\s+/g, ' ').trim() || null
}

interface UserText {
  text: string
  quotesEncoded?: boolean
  agentReferences?: unknown
}

/** The text with something else in the place of each reference. */
function projectText(content: UserText, project: (reference: AgentInputReference) => string): string {
  const { text, quotesEncoded, agentReferences } = content
  // Marker lines are stripped from each stretch after it is cut out. Start and end count in the
  // raw text, so stripping the whole text first would shift every later reference.
  const literal = (from: number, to?: number) => {
    const stretch = text.slice(from, to)
    return quotesEncoded === true ? stripChatQuoteMarkerLines(stretch) : stretch
  }
  let projected = ''
  let at = 0
  // Relies on the order and lack of overlap that reading guarantees; otherwise stretches would be
  // repeated or lost.
  for (const reference of readAgentInputReferences(agentReferences, text)) {
    projected += literal(at, reference.start) + project(reference)
    at = reference.end
  }
  return projected + literal(at)
}

/** What the agent reads: the name of each reference with its link. */
export const projectAgentFacingText = (content: UserText): string =>
  projectText(content, (reference) => {
    const name = describeAgentInputReference(reference)
    // A link that is its own name, or has none, is written once and without brackets.
    return name && name !== reference.href ? `${name} (${reference.href})` : reference.href
  })

/** What the user typed, without the references. */
export const projectLiteralUserText = (content: UserText): string => projectText(content, () => '').trim()

/** The same for a message as it is stored; null for one that holds no such record. */
export function projectPersistedAgentFacingUserText(content: unknown): string | null {
  // The first character is tested so that ordinary text is not parsed as JSON at all.
  const record = typeof content === 'string' && /^[{[]/.test(content) ? asRecord(parseJson(content)) : null
  const text = readText(record?.text)
  if (!record || text === null) return null
  const { quotesEncoded, agentReferences } = record
  return projectAgentFacingText({ text, quotesEncoded: quotesEncoded === true, agentReferences })
}
