/*
 * Reads a companion's session as a talk with its user. Private prose is removed first, then
 * replies buried in work groups are lifted out, and last the rows that are no part of a talk are
 * filtered away. The process view starts from that talk and folds the work and progress between
 * replies into journals. What counts as an answer depends on what follows it, so those searches
 * run from the end backwards. A third reading tells which rows go on with a turn.
 */
import { hasRichAnswer } from 'tamber-shared/conversation/rich-answer-segments'
import { HISTORY_GAP_SPLIT_MS } from 'tamber-shared/history/work-runs'
import { readMoment } from '@/lib/read-record'
import { groupTeammateProcess } from '@/sessions/conversation/agents/teammate-process'
import type { MessageRenderItem } from '@/sessions/conversation/items/render-items'
import type { NormalizedMessage } from '@/sessions/conversation/messages/normalized-message'
import { botTaskResultKey, readBotTaskResults } from '../cards/task-results'
import { collectBotTurnContinuations } from '../conversation/bot-timeline'

type Item = MessageRenderItem
type WorkGroup = Extract<Item, { type: 'work_group' }>
type MessageItem = Extract<Item, { type: 'message' }>
type Time = number | null

const phaseOf = ({ source }: NormalizedMessage) => source.agentMeta?.assistantPhase
const isCommentary = (message: NormalizedMessage) => phaseOf(message) === 'commentary'
const timeOf = ({ createdAt }: { createdAt: string }): Time => readMoment(createdAt)
/**
 * Null as soon as either half is missing, so a piece of split work gets no made-up duration.
 */
const endOf = ({ startedAtMs, durationMs }: WorkGroup): Time =>
  startedAtMs === undefined || durationMs === undefined ? null : startedAtMs + durationMs

/** Words of a bot that somebody could read as an answer. */
const isAnswer = (item: Item): item is MessageItem =>
  item.type === 'message' &&
  item.message.kind === 'assistant' &&
  !item.message.failedSamplingAttempt &&
  item.message.body.trim() !== ''

const isPrivateProse = (item: Item): boolean => {
  if (item.type !== 'message') return false
  // System cards and companion messages stay even when they are marked as private.
  const { kind, systemCardType, companion, source } = item.message
  return kind === 'assistant' && !systemCardType && !companion && source.agentMeta?.botPrivateReply === true
}

/** Without what a bot said to itself, at any depth. */
function withoutPrivateProse(items: readonly Item[]): Item[] {
  return items
    .filter((item) => !isPrivateProse(item))
    .map((item) => {
      if (item.type !== 'work_group') return item
      const children = withoutPrivateProse(item.children)
      // A group that lost nothing is returned as the same object, so callers that compare by
      // identity see no change.
      const isSame = children.length === item.children.length && children.every((one, at) => one === item.children[at])
      return isSame ? item : { ...item, children }
    })
}

const expandWorkGroups = (items: readonly Item[]): Item[] =>
  items.flatMap((item) => (item.type === 'work_group' ? expandWorkGroups(item.children) : [item]))

/** The message that closes a turn, with the words right before it. */
function completedRuns(items: readonly Item[]): ReadonlySet<string> {
  const marked = new Set<string>()
  let isCompleted = false
  let later: Time = null
  // Backwards, because the mark of completion sits on the last message and has to reach the ones
  // before it. Anything that is no plain answer, such as a tool or a commentary, breaks the run.
  for (const item of expandWorkGroups(items).reverse()) {
    if (!isAnswer(item) || item.message.systemCardType || isCommentary(item.message)) {
      isCompleted = false
      later = null
      continue
    }
    const time = timeOf(item.message)
    if (time !== null) {
      // With `turnCompleted` at minute 41, a message at 40 is marked as well; one at 0 is too far
      // from it and ends the run. A message without a readable time neither breaks the run nor
      // moves the time compared with.
      if (later !== null && later - time > HISTORY_GAP_SPLIT_MS) isCompleted = false
      later = time
    }
    // Has to follow the gap check, or a message that closes an earlier turn would lose its own
    // mark to the gap behind it.
    isCompleted ||= item.message.turnCompleted === true
    if (isCompleted) marked.add(item.key)
  }
  return marked
}

/** Splits work around the replies that were given in the middle of it. */
function liftReplies(group: WorkGroup, isReply: (item: Item) => boolean): Item[] {
  // Only direct children are looked at; a reply in a nested group stays where it is.
  if (!group.children.some(isReply)) return [group]
  const output: Item[] = []
  let run: Item[] = []
  let pieces = 0
  let start: Time = group.startedAtMs ?? null
  // Closes the run collected so far. An empty run leaves no piece and isn't counted, so when a
  // reply comes first, the work after it still keeps the group's key.
  const emit = (end: Time) => {
    const [first] = run
    if (!first) return
    // A lone nested group stands for itself instead of being wrapped again, with its own key and
    // times.
    if (!group.deferred && run.length === 1 && first.type === 'work_group') output.push(first)
    else {
      // Times and `deferred` of the whole group would be wrong on a piece: times are set anew
      // below, and only the first piece keeps `deferred`. Later pieces get a key from their first
      // child, as in `work~tool-2`, so that keys stay distinct.
      const { startedAtMs: _start, durationMs: _duration, deferred, ...rest } = group
      const isFirst = pieces === 0
      output.push({
        ...rest,
        key: isFirst ? group.key : `${group.key}~${first.key}`,
        children: run,
        ...(start !== null && { startedAtMs: start }),
        ...(start !== null && end !== null && end >= start && { durationMs: end - start }),
        ...(isFirst && deferred && { deferred }),
      })
    }
    pieces++
    run = []
  }
  for (const child of group.children) {
    if (child.type === 'message' && isReply(child)) {
      const time = timeOf(child.message)
      emit(time)
      output.push(child)
      // The next piece begins where the reply was given. If that time can't be read, the piece has
      // neither start nor duration.
      start = time
    } else run.push(child)
  }
  emit(endOf(group))
  return output
}

/** A companion's session read as a talk: what it said to the user, without its thoughts and tools. */
export function companionConversationItems(items: readonly Item[]): Item[] {
  const shown = withoutPrivateProse(items)
  // Needed before anything is lifted, as it decides which replies are. It goes by key, which
  // lifting leaves unchanged on a message.
  const closing = completedRuns(shown)
  const isAddressedReply = (item: Item): boolean => {
    if (!isAnswer(item)) return false
    const { message } = item
    const isDelivered = message.explicitDelivery === true || hasRichAnswer(message.body)
    // Commentary is addressed to the user only when it was delivered explicitly or has a rich
    // answer in it.
    if (isCommentary(message) && !isDelivered) return false
    const isFinal = phaseOf(message) === 'final_answer' || message.turnCompleted === true || closing.has(item.key)
    return isFinal || isDelivered || message.sourceGroup !== undefined
  }
  const lifted = shown.flatMap((item) => (item.type === 'work_group' ? liftReplies(item, isAddressedReply) : [item]))
  // Results that a finished answer already brings along; the task messages with the same keys are
  // left out below, so that none is told twice.
  const carried = new Set(
    lifted.flatMap((item) =>
      isAnswer(item) && item.message.turnCompleted === true
        ? readBotTaskResults(item.message.source.agentMeta?.botTaskResults).map(botTaskResultKey)
        : [],
    ),
  )
  // Applies to the top level alone: thoughts and tools inside a work group remain its children.
  return lifted.filter((item) => item.type !== 'thinking' && (item.type !== 'message' || isTold(item.message, carried)))
}

function isTold(message: NormalizedMessage, carried: ReadonlySet<string>): boolean {
  const { kind, companion, systemCardType, systemCardData, isSyntheticTrigger, failedSamplingAttempt } = message
  if (companion?.kind === 'task') {
    const [result] = readBotTaskResults([companion.meta])
    // A task whose result can't be read is not dropped here, but goes on to the checks below.
    if (result && carried.has(botTaskResultKey(result))) return false
  }
  if (kind === 'assistant' && failedSamplingAttempt) return false
  // Comes before the rule for system cards, which would otherwise keep a resume that is no longer
  // live.
  if (isSyntheticTrigger && systemCardType === 'auto-resume') return systemCardData?.live === true
  return Boolean(systemCardType) || (kind !== 'thinking' && kind !== 'tool')
}

/** The same, with what the companion did between two replies folded into one journal. */
export function companionProcessItems(items: readonly Item[], isLive: boolean): Item[] {
  const talk = companionConversationItems(items)
  // Both sets hold the items themselves, not their keys, so they must be taken from the same
  // `talk` that is grouped below.
  const delivered = deliveredAnswers(talk)
  const tail = new Set(isLive ? talk.slice(liveTailStart(talk)) : [])
  const start = (item: Item): Time => {
    if (item.type === 'work_group') return item.startedAtMs ?? null
    if ('message' in item) return timeOf(item.message)
    return 'createdAt' in item && typeof item.createdAt === 'string' ? readMoment(item.createdAt) : null
  }
  return groupTeammateProcess<Item>(talk, {
    children: (item) => (item.type === 'work_group' ? item.children : undefined),
    // Commentary is progress at any time, other words only in the live tail. Once delivered,
    // neither is.
    isProgress: (item) =>
      item.type === 'message' &&
      item.message.kind === 'assistant' &&
      !item.message.systemCardType &&
      !delivered.has(item) &&
      (isCommentary(item.message) || tail.has(item)),
    isRecovery: (item) =>
      item.type === 'message' && ['auto-resume', 'context-rebuild'].includes(item.message.systemCardType ?? ''),
    start,
    end: (item) => {
      const began = start(item)
      // Work without a duration ends where it began; any other item is a single moment.
      return began !== null && item.type === 'work_group' ? began + (item.durationMs ?? 0) : began
    },
    streaming: (item) => (item.type === 'work_group' ? item.isStreaming : tail.has(item)),
    // Unknown times are left out rather than set to 0. A journal whose end lies before its start
    // gets a duration of 0.
    create: (children, key, isStreaming, startedAt, endedAt) => ({
      ...{ type: 'work_group', teammateJournal: true, key, children, isStreaming },
      ...(startedAt !== null && { startedAtMs: startedAt }),
      ...(startedAt !== null && endedAt !== null && { durationMs: Math.max(0, endedAt - startedAt) }),
    }),
  })
}

function deliveredAnswers(items: readonly Item[]): ReadonlySet<Item> {
  const delivered = new Set<Item>()
  let isAnswered = false
  // Backwards, so that a final message also covers the assistant messages right before it. A
  // user's message, a system card or a work group ends that cover, and so does commentary, though
  // commentary with a delivery of its own is still added.
  for (const item of items.toReversed()) {
    const message = item.type === 'message' ? item.message : null
    if (message?.kind !== 'assistant' || message.systemCardType) {
      isAnswered = false
      continue
    }
    const isFinal = message.turnCompleted === true || phaseOf(message) === 'final_answer'
    isAnswered = !isCommentary(message) && (isAnswered || isFinal)
    if (isAnswered || message.sourceGroup || message.explicitDelivery || hasRichAnswer(message.body))
      delivered.add(item)
  }
  return delivered
}

/** Behind the user's last words and the last finished turn, whichever came later. */
function liveTailStart(items: readonly Item[]): number {
  // Synthetic triggers and system cards don't count as the user's words. With none found the index
  // is -1, and the tail is the whole talk.
  const last = items.findLastIndex((item) => {
    if (item.type !== 'message') return false
    const { kind, isSyntheticTrigger, systemCardType, turnCompleted } = item.message
    return turnCompleted === true || (kind === 'user' && !isSyntheticTrigger && !systemCardType)
  })
  return last + 1
}

/** The rows that go on with a turn: the companion's picture stands at its first row alone. */
export const companionTurnContinuations = (items: readonly Item[]): Set<string> =>
  collectBotTurnContinuations(items, (item) => {
    if (item.type === 'work_group') {
      // NaN stands for an unknown start and carries over into the end, so no false length of time
      // arises.
      const start = item.startedAtMs ?? Number.NaN
      return { kind: 'process', completed: false, start, end: start + (item.durationMs ?? 0) }
    }
    const message = 'message' in item ? item.message : null
    const start = (message && timeOf(message)) ?? Number.NaN
    return { kind: turnPieceOf(item), completed: message?.turnCompleted === true, start }
  })

/**
 * User messages, system cards, unsent messages and fork origins are boundaries; work by a
 * companion, like other special rows, is an artifact within the turn.
 */
function turnPieceOf(item: Item): string {
  if (item.type === 'pending_send' || item.type === 'fork_origin') return 'boundary'
  if (item.type !== 'message' || item.message.companion) return 'artifact'
  const { kind, systemCardType } = item.message
  return kind === 'assistant' && !systemCardType ? 'reply' : 'boundary'
}
