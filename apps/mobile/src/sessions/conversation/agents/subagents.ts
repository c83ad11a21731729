/*
 * Turns a flat conversation into render items in which each agent call holds what its subagent
 * wrote, down to a fixed depth. Messages are first sorted by the call they name as parent; then
 * levels and groups build each other in turn, and ordinary messages between two calls are built
 * together as one run. Whether something still runs is handed down from the session through each
 * group. The times and failures of results come in as a map made from the raw rows beforehand.
 */
import { isContinuationMessage, isSteerUserRow } from 'tamber-shared/conversation/continuation-messages'
import type { MessageRow } from 'tamber-shared/records'
import { isSubagentResultError } from 'tamber-shared/tool-calls/agent-tool-names'
import { toolUseIdOfRow } from 'tamber-shared/tool-calls/tool-use'
import { asRecord, readName, readText } from '@/lib/read-record'
import { buildMessageRenderItems } from '../items/message-render-items'
import type { MessageRenderItem, SubagentGroupItem, SubagentStatus } from '../items/render-items'
import type { NormalizeOptions } from '../messages/normalize-messages'
import type { NormalizedMessage } from '../messages/normalized-message'

/**
 * Groups open at depths 0 to 4. A call met at depth 5 is drawn as an ordinary tool, and what its
 * subagent wrote is added at the end of the conversation.
 */
export const MAX_SUBAGENT_NEST_DEPTH = 5

/** When a subagent's result came, and whether it is a failure; by the id of the call that started it. */
export type SubagentResultMeta = ReadonlyMap<string, { createdAtMs: number; isError: boolean }>

const isSpawn = ({ kind, label }: NormalizedMessage) => kind === 'tool' && label === 'Agent'
const spawnId = ({ source }: NormalizedMessage) => toolUseIdOfRow(source)
const parentId = ({ source }: NormalizedMessage) => readName(source.agentMeta?.parentUuid)

export const hasSubagentMessages = (messages: readonly NormalizedMessage[]): boolean => messages.some(isSpawn)

/**
 * Content may be plain text, a list of blocks or a single record. Texts of several blocks are
 * joined by line breaks, and null means that no text was found.
 */
function resultText(content: unknown): string | null {
  if (typeof content === 'string') return content
  if (Array.isArray(content)) {
    const texts = content.map((element) => readText(asRecord(element)?.text)).filter(Boolean)
    return texts.length > 0 ? texts.join('\n') : null
  }
  const record = asRecord(content)
  return readText(record?.text) ?? readText(record?.content)
}

/**
 * A result whose time cannot be parsed is left out, so its call counts as having no result. When
 * two results carry the same id, the later row wins.
 */
export function buildSubagentResultMeta(rows: readonly MessageRow[]): SubagentResultMeta {
  const results = new Map<string, { createdAtMs: number; isError: boolean }>()
  for (const row of rows) {
    const id = row.role === 'tool_result' ? toolUseIdOfRow(row) : null
    const createdAtMs = Date.parse(readText(row.createdAt) ?? '')
    if (id && !Number.isNaN(createdAtMs))
      results.set(id, { createdAtMs, isError: isSubagentResultError(resultText(row.content)) })
  }
  return results
}

const compareTexts = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)
const inTimeOrder = (messages: readonly NormalizedMessage[]) => {
  // Messages of the same time are ordered by id, then client id, then key, so the outcome does not
  // hang on the order in which they arrived.
  const tie = ({ source, key }: NormalizedMessage) => readName(source.id) ?? readName(source.clientId) ?? key
  return [...messages].sort((a, b) => compareTexts(a.createdAt, b.createdAt) || compareTexts(tie(a), tie(b)))
}

/** Puts what subagents wrote under the calls that started them. */
export function buildSubagentAwareRenderItems(
  messages: readonly NormalizedMessage[],
  results: SubagentResultMeta,
  options: NormalizeOptions = {},
): MessageRenderItem[] {
  // A call without an id puts null in this set. That does no harm, since a parent is tested for
  // being present before it is looked up.
  const spawnIds = new Set(messages.filter(isSpawn).map(spawnId))
  const children = new Map<string, NormalizedMessage[]>()
  const top: NormalizedMessage[] = []
  for (const message of messages) {
    const parent = parentId(message)
    // A message whose parent call is not in the list stays on top, so it is still shown.
    const siblings = parent && spawnIds.has(parent) ? (children.get(parent) ?? []) : top
    siblings.push(message)
    if (siblings !== top) children.set(parent as string, siblings)
  }
  // Applies to the children of a call and to the lost messages. The top level keeps the order it
  // was given in.
  const ordered = options.preserveSourceOrder ? (list: readonly NormalizedMessage[]) => list : inTimeOrder
  // Ids of the calls that got a group. Whatever belongs to a call missing from here was not drawn
  // and is picked up at the end.
  const nested = new Set<string>()

  const group = (spawn: NormalizedMessage, depth: number, isLive: boolean): SubagentGroupItem => {
    const id = spawnId(spawn)
    if (id) nested.add(id)
    const described = describeSpawn(spawn, id, results, isLive)
    // The level below is live only while this subagent runs itself. Once it has its result, its
    // last run is built as finished even if the session goes on streaming.
    const isRunning = options.isSessionStreaming === true && described.status === 'running'
    return { ...described, childItems: id ? level(ordered(children.get(id) ?? []), depth + 1, isRunning) : [] }
  }
  const level = (list: readonly NormalizedMessage[], depth: number, isLive: boolean): MessageRenderItem[] => {
    const items: MessageRenderItem[] = []
    const continuations = continuationsAhead(list)
    // This is -1 when no user message ends a turn here, and then every position is as live as the
    // level itself.
    const lastTurn = list.findLastIndex(endsTurn)
    // Each run is built alone and does not know that the user has spoken since: its work would seem to go on for ever.
    const isLiveAt = (position: number) => isLive && position > lastTurn
    let run: NormalizedMessage[] = []
    // The position is the one just after the run. A run that holds the last user message itself is
    // therefore still live, while a run before that message is not.
    const flush = (position: number) => {
      const runOptions = { ...options, isSessionStreaming: isLiveAt(position) }
      if (run.length > 0) items.push(...runItems(run, continuations(position), runOptions))
      run = []
    }
    for (const [position, message] of list.entries()) {
      if (!isSpawn(message) || depth >= MAX_SUBAGENT_NEST_DEPTH) {
        run.push(message)
        continue
      }
      // The run has to go out before the group, or messages written ahead of the call would appear
      // below it.
      flush(position)
      items.push(group(message, depth, isLiveAt(position)))
    }
    flush(list.length)
    return items
  }
  const items = level(top, 0, options.isSessionStreaming === true)
  // These are messages below a call that got no group: it lay too deep, or calls named each other
  // as parents in a circle and none could be reached from the top.
  const lost = messages.filter((message) => {
    const parent = parentId(message)
    return parent !== null && spawnIds.has(parent) && !nested.has(parent)
  })
  return lost.length === 0 ? items : [...items, ...buildMessageRenderItems(ordered(lost), options)]
}

/** What the user said to the agent, unless it joined the turn under way. */
const endsTurn = ({ kind, source }: NormalizedMessage) => kind === 'user' && !isSteerUserRow(source)

/** Gives the next user message at or after a position, when it continues the turn. Positions only rise. */
function continuationsAhead(list: readonly NormalizedMessage[]) {
  // The position found is kept between calls, so the list is walked once in all and not anew for
  // each run. This works only as long as positions are asked for in rising order.
  let at = 0
  return (position: number): NormalizedMessage | null => {
    at = Math.max(at, position)
    while (at < list.length && !endsTurn(list[at] as NormalizedMessage)) at += 1
    const next = list[at]
    return next && isContinuationMessage(next.source) ? next : null
  }
}

/** A run that a continuation follows is built together with it, since the turn is not over there. */
function runItems(run: NormalizedMessage[], continuation: NormalizedMessage | null, options: NormalizeOptions) {
  if (!continuation) return buildMessageRenderItems(run, options)
  // The continuation is taken out again by identity, because it is drawn with the run it belongs
  // to.
  return buildMessageRenderItems([...run, continuation], options).filter(
    (item) => item.type !== 'message' || item.message !== continuation,
  )
}

function describeSpawn(
  spawn: NormalizedMessage,
  id: string | null,
  results: SubagentResultMeta,
  isLive: boolean,
): Omit<SubagentGroupItem, 'childItems'> {
  const input = asRecord(asRecord(spawn.source.content)?.input)
  const text = (value: unknown) => readText(value)?.trim() || null
  const summary = spawn.secondaryBody?.trim() ? spawn.secondaryBody : null
  const result = id ? results.get(id) : undefined
  // With an id the results map alone decides. Without one there is nothing to look up, and the
  // call's own secondary text stands for the result.
  const hasResult = id ? result !== undefined : summary !== null
  const isError = id ? result?.isError === true : isSubagentResultError(spawn.secondaryBody)
  // A call without a result counts as running only in a live place. Elsewhere it shows as
  // completed, so that it does not run on for ever. A status that the message brings itself goes
  // before this one.
  const derived: SubagentStatus = hasResult ? (isError ? 'failed' : 'completed') : isLive ? 'running' : 'completed'
  // Started at 10:00:00 and answered at 10:00:05 gives 5000. Without a result or a readable start
  // this is NaN, which fails the test for zero or more below just as a negative time does, so no
  // duration is given.
  const duration = result ? result.createdAtMs - Date.parse(spawn.createdAt) : Number.NaN
  return {
    ...{ type: 'subagent_group', key: `subagent-${id ?? spawn.key}` },
    ...(spawn.source.clientId && { sourceClientId: spawn.source.clientId }),
    header: { description: text(input?.description), subagentType: text(input?.subagent_type) },
    ...{ summary, status: spawn.agentTaskStatus ?? derived },
    ...(duration >= 0 && { durationMs: duration }),
  }
}
