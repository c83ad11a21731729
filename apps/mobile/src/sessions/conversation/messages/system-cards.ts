/*
 * Turns message rows into system cards, and gives null for a row that is no such card. Separate
 * readers cover goal notices, cards known by name or by their metadata, and turns resumed
 * automatically; they share one builder that lays type and data over the common message members.
 * The general reader returns at its first match, so the order of its checks decides what a row
 * with several marks becomes.
 */
import { contentRecord, messageContentToPreview } from 'tamber-shared/conversation/message-text'
import { MCP_APP_CARD, mcpAppContent, parseMcpAppHistory, parseMcpAppRecord } from 'tamber-shared/mcp-apps'
import type { MessageRow } from 'tamber-shared/records'
import { asRecord, readName, readOneOf, readText, type UnknownRecord } from '@/lib/read-record'
import { parseInputHandoffEndRecord } from './input-handoff-record'
import { messageBase } from './message-base'
import type { NormalizedMessage } from './normalized-message'

const LOCAL_CARDS = ['help', 'context', 'cost', 'pwd', 'status', 'compact', 'context-rebuild', 'cmd', 'learn'] as const
const HOST_CARDS = ['agent-switch', 'input-handoff', 'mcp-app', 'plugin-model-route', 'authorization'] as const

/** The cards that answer a command typed into the composer. */
export const normalizeSystemCardType = (value: unknown) => readOneOf(value, LOCAL_CARDS) ?? undefined

const card = (row: MessageRow, type: string, data: UnknownRecord, body = ''): NormalizedMessage => ({
  ...messageBase(row),
  ...{ kind: 'system', label: `system:${type}`, body, systemCardType: type, systemCardData: data },
})

/** A goal that was reached or taken up again. */
export function normalizeGoalCard(row: MessageRow): NormalizedMessage | null {
  const meta = asRecord(row.agentMeta)
  const completion = asRecord(meta?.goalCompletion)
  const notice = readName(meta?.goalNotice)
  // A completion wins over a notice when the row carries both.
  if (completion) return card(row, 'goal-complete', completion)
  return notice ? card(row, 'goal-resumed', { kind: notice }) : null
}

/** A card of the phone itself, or one that the computer wrote. */
export function readSystemCard(row: MessageRow): NormalizedMessage | null {
  const meta = asRecord(row.agentMeta)
  const named = row.systemCardType ?? meta?.systemCardType
  const text = messageContentToPreview(contentRecord(row.content) ?? row.content)
  const content = mcpAppContent(row.content)
  const app = asRecord(meta?.mcpApp)
  const isApp = named === MCP_APP_CARD || app !== null
  const history = isApp ? (parseMcpAppHistory(content) ?? parseMcpAppHistory(meta)) : null
  if (history) {
    // A history may be readable where the full app record is not. The card then still has its
    // title and text, but `canRun` is false.
    const canRun = (parseMcpAppRecord(content) ?? parseMcpAppRecord(meta)) !== null
    return card(row, MCP_APP_CARD, { title: history.title, fallbackText: history.text || text, canRun })
  }
  // Reached when no history could be read: the card makes do with the title from the metadata, or
  // an empty one, and says nothing of `canRun`.
  if (app) return card(row, MCP_APP_CARD, { title: readText(app.title) ?? '', fallbackText: text })
  const route = asRecord(meta?.pluginModelRoute)
  // `route` is spread last, so a `message` of its own replaces the row's text in the data, while
  // the body keeps that text.
  if (route) return card(row, 'plugin-model-route', { message: text, ...route }, text)
  const handoff = row.role === 'user' && parseInputHandoffEndRecord(text)
  if (handoff) return card(row, 'input-handoff', { ...handoff, at: readText(row.createdAt) ?? '' })
  const type = normalizeSystemCardType(named) ?? readOneOf(named, HOST_CARDS)
  if (!type) return null
  // The first record found is used whole; the places are not merged. For the type `cost` the last
  // place looked at is `meta.cost`.
  const data = asRecord(row.systemCardData) ?? asRecord(meta?.systemCardData) ?? asRecord(meta?.[type]) ?? {}
  return card(row, type, data, text)
}

/** A turn that the computer took up again by itself. It opens no turn of its own. */
export function readAutoResumeCard(row: MessageRow): NormalizedMessage | null {
  const meta = asRecord(row.agentMeta)
  if (meta?.autoResume !== true) return null
  // The later members must follow the spread, since `kind` has to replace the builder's `system`.
  // `isSyntheticTrigger` then keeps this user message from opening a turn.
  return { ...card(row, 'auto-resume', asRecord(meta.autoResumeInfo) ?? {}), kind: 'user', isSyntheticTrigger: true }
}
