/*
 * Builds the message for a tool call. Name, summary and diff come from the call's row, while the
 * result, its time and whether the call has settled come from the pairing. Weak maps hold the
 * parsed calls, the result texts and the lists drawn from results, so a rebuild repeats little
 * work and an entry can go once its key is no longer used elsewhere. This relies on rows and
 * content objects being replaced, not changed in place: a changed one would go on giving its old
 * summary or text.
 */
import { messageContentToPreview } from 'tamber-shared/conversation/message-text'
import { COMPACTED_RESULT_KEY } from 'tamber-shared/messages'
import type { MessageRow } from 'tamber-shared/records'
import { extractPayloadToolResultFiles } from 'tamber-shared/tool-calls/tool-result-files'
import {
  extractPayloadToolCardIds,
  extractPayloadToolResultMedia,
  extractPayloadTurnEndCardIds,
} from 'tamber-shared/tool-calls/tool-result-payload'
import { type ParsedToolUse, parseMessageToolUse } from 'tamber-shared/tool-calls/tool-use'
import { i18n } from '@/i18n/i18n'
import { asRecord, readNumber, readOneOf } from '@/lib/read-record'
import { formatBytes } from '../../presentation/media/payload-media'
import { buildPayloadToolDiff, type ToolDiff } from '../../presentation/tools/tool-diff'
import { readToolInputProjection } from '../../presentation/tools/tool-input-projection'
import type { ToolResultPairing } from '../../presentation/tools/tool-result-pairing'
import { formatPayloadToolUseSummary } from '../../presentation/tools/tool-use-summary'
import { buildBrumeDispatchCard } from '../../presentation/work/brume-cards'
import { messageBase, readMessageStreaming } from './message-base'
import type { NormalizedMessage } from './normalized-message'

export interface SummarizedToolUse extends ParsedToolUse {
  summary: string
  /**
   * Absent when the input yields no diff, and also when a projection supplied the summary.
   */
  diff?: ToolDiff
}

// Every rebuild of a streaming conversation passes all rows again; what a row says never changes.
const parsedUses = new WeakMap<MessageRow, SummarizedToolUse>()
/**
 * The language is held along with the text because the notice for a compacted result is
 * translated; after a switch of language the entry no longer matches and is made anew.
 */
const previews = new WeakMap<object, { language: string; text: string }>()
/**
 * The result comes from the pairing and may arrive or change while the call's row stays the same,
 * so the text is stored too and compared before the members are used again.
 */
const outputs = new WeakMap<MessageRow, { result: string; members: Partial<NormalizedMessage> }>()

export function parseToolUse(row: MessageRow): SummarizedToolUse {
  let parsed = parsedUses.get(row)
  if (!parsed) {
    parsed = summarizeToolUse(row)
    parsedUses.set(row, parsed)
  }
  return parsed
}

function summarizeToolUse(row: MessageRow): SummarizedToolUse {
  const call = parseMessageToolUse(row)
  const projection = readToolInputProjection(row)
  // With a projection, its name and summary replace those of the call and the input is not
  // compared for a diff.
  if (projection) return { ...call, toolName: projection.toolName, summary: projection.summary }
  const { toolName, input } = call
  const summary = toolName ? formatPayloadToolUseSummary(toolName, input) : messageContentToPreview(row.content)
  const diff = buildPayloadToolDiff(toolName, input)
  return { ...call, summary, ...(diff && { diff }) }
}

/** A result as text. One that the computer left out for its size says so. */
export function toolResultContentToPreview(content: unknown): string {
  // Only objects can be keys of the weak map, so plain values and null go past it.
  if (typeof content !== 'object' || content === null) return messageContentToPreview(content)
  const known = previews.get(content)
  if (known?.language === i18n.language) return known.text
  const record = asRecord(content)
  // Null means that the result was not compacted, while 0 is a compacted result whose size could
  // not be read. The test below must therefore compare with null, not ask for a truthy size.
  const size = record?.[COMPACTED_RESULT_KEY] === true ? (readNumber(record.originalBytes, 0) ?? 0) : null
  const text =
    size === null
      ? messageContentToPreview(content)
      : i18n.t('message.renderer.toolResultCompacted', { size: formatBytes(size) })
  previews.set(content, { language: i18n.language, text })
  return text
}

export const toolResultContentFor = (row: MessageRow, parsed: ParsedToolUse, pairing: ToolResultPairing) =>
  pairing.resultContentFor(row, parsed)

function outputMembers(row: MessageRow, result: string): Partial<NormalizedMessage> {
  const known = outputs.get(row)
  if (known?.result === result) return known.members
  const lists = {
    media: extractPayloadToolResultMedia(result),
    files: extractPayloadToolResultFiles(result),
    cardIds: extractPayloadToolCardIds(result),
    turnEndCardIds: extractPayloadTurnEndCardIds(result),
  }
  // Empty lists are left out, so the message gets only members that hold something. The remaining
  // lists are shared by later messages for the same row and result: replace them on a message, as
  // the media clean-up does with `filter`, and never change them in place.
  const members = Object.fromEntries(Object.entries(lists).filter(([, list]) => list.length > 0))
  outputs.set(row, { result, members })
  return members
}

/** A tool call with its result. */
export function toolMessage(row: MessageRow, pairing: ToolResultPairing): NormalizedMessage {
  const parsed = parseToolUse(row)
  // An empty string still counts as a result and sets `secondaryBody`; only undefined leaves it
  // out.
  const result = toolResultContentFor(row, parsed, pairing)
  const settledAt = pairing.resultCreatedAtFor(row, parsed)
  const projection = readToolInputProjection(row)
  const brumeCard = buildBrumeDispatchCard(parsed.toolName, parsed.input)
  const status = readOneOf(row.agentMeta?.agentTaskStatus, ['running', 'completed', 'failed', 'stopped'])
  return {
    ...messageBase(row),
    ...{ kind: 'tool', label: parsed.toolName, body: parsed.summary, toolSettled: pairing.hasResultFor(row, parsed) },
    ...(result !== undefined && { secondaryBody: result, ...outputMembers(row, result) }),
    ...(settledAt && { settledAt }),
    ...(parsed.diff && { diff: parsed.diff }),
    ...(projection && { toolInputProjection: projection }),
    ...(brumeCard && { brumeCard }),
    ...(status && { agentTaskStatus: status }),
    ...(readMessageStreaming(row) && { isStreaming: true }),
  }
}
