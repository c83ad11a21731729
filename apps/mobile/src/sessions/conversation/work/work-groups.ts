/*
 * Supplies the rules and builders by which render items are gathered into work groups. The
 * predicates tell answers, activity, boundaries and archivable items apart; the builders give a
 * group its key, start and duration. A finished turn's group is built on the plain one and nests
 * smaller groups between its remarks. `RENDER_ITEM_RULES` bundles these for the shared work-run
 * logic.
 */
import { isContinuationMessage, isSteerUserRow } from 'tamber-shared/conversation/continuation-messages'
import { isDeliveryProseText } from 'tamber-shared/conversation/delivery-prose'
import type { WorkRunOptions } from 'tamber-shared/history/work-runs'
import { agentTaskItemStatus } from '../agents/agent-task-status'
import { itemEndTimestamp, itemTimestamp, workChildKey } from '../items/render-item-times'
import type { MessageRenderItem } from '../items/render-items'
import { laterOf } from '../messages/row-readers'

type WorkGroup = Extract<MessageRenderItem, { type: 'work_group' }>

/**
 * An empty body still passes here; `isAssistantAnswerCandidate` asks for text as well.
 */
const isAssistantText = (item: MessageRenderItem) =>
  item.type === 'message' && item.message.kind === 'assistant' && !item.message.failedSamplingAttempt
const hasBody = (item: MessageRenderItem) => item.type === 'message' && item.message.body.trim() !== ''

export const isAssistantAnswerCandidate = (item: MessageRenderItem): boolean => isAssistantText(item) && hasBody(item)
export const isCompactBoundaryItem = (item: MessageRenderItem): boolean =>
  item.type === 'message' && item.message.systemCardType === 'compact'
export const isWorkActivityItem = (item: MessageRenderItem): boolean =>
  item.type === 'thinking' || item.type === 'tool_group'
export const isRunningAgentTaskItem = (item: MessageRenderItem): boolean =>
  item.type === 'agent_task' && agentTaskItemStatus(item) === 'running'

/** Work after an answer or a message counts from its time; after anything else, from when that ended. */
const boundaryTimestamp = (item: MessageRenderItem) =>
  item.type === 'message' ? itemTimestamp(item) : itemEndTimestamp(item)

/**
 * A running agent task must stay in view. Of the messages, only assistant texts may be archived,
 * namely failed attempts and those that do not read as delivery prose; user messages and empty
 * texts never are.
 */
function isArchivable(item: MessageRenderItem): boolean {
  if (isRunningAgentTaskItem(item)) return false
  if (item.type !== 'message') return isWorkActivityItem(item) || item.type === 'agent_task'
  if (item.message.kind !== 'assistant' || !hasBody(item)) return false
  return item.message.failedSamplingAttempt === true || !isDeliveryProseText(item.message.body)
}

/** `items` is not empty. */
export function createWorkGroup(
  items: MessageRenderItem[],
  next?: MessageRenderItem,
  isStreaming = false,
  boundary: number | null = null,
): WorkGroup {
  // Key and first time hang on the first item that is not a message, so a remark in front of the
  // work does not change the key.
  const anchor = (items.find(({ type }) => type !== 'message') ?? items[0]) as MessageRenderItem
  const first = itemTimestamp(anchor)
  // The boundary serves as start only if it is not later than the work: with first work at 4,000,
  // a boundary of 1,000 gives 1,000 and one of 5,000 gives 4,000.
  const startedAtMs = boundary !== null && (first === null || boundary <= first) ? boundary : first
  // A following message ends the group at its own time; otherwise the latest end among the items
  // counts. Start 1,000 and end 9,000 give a duration of 8,000, while an end before the start
  // leaves the duration out.
  const end = next?.type === 'message' ? itemTimestamp(next) : laterOf(...items.map(itemEndTimestamp))
  return {
    ...{ type: 'work_group', key: `work-${workChildKey(anchor)}`, children: items, isStreaming },
    ...(startedAtMs !== null && { startedAtMs }),
    ...(startedAtMs !== null && end !== null && end >= startedAtMs && { durationMs: end - startedAtMs }),
  }
}

/** Of a turn that was answered. Remarks stand inside between groups of the work around them. */
export function createCompletedWorkGroup(
  items: MessageRenderItem[],
  next?: MessageRenderItem,
  boundary: number | null = null,
): WorkGroup {
  const whole = createWorkGroup(items, next, false, boundary)
  // Without remarks there is nothing to divide, so the group stays flat.
  if (!items.some(isAssistantText)) return whole
  const children: MessageRenderItem[] = []
  let run: MessageRenderItem[] = []
  let innerBoundary = boundary
  const closeRun = (follower?: MessageRenderItem) => {
    if (run.length > 0) children.push(createWorkGroup(run, follower, false, innerBoundary))
    run = []
  }
  // Tool A, a remark and tool B become group A, the remark and group B. The remark ends group A,
  // and its time is the boundary from which group B counts.
  for (const item of items) {
    if (isWorkActivityItem(item)) {
      run.push(item)
      continue
    }
    closeRun(item)
    children.push(item)
    innerBoundary = boundaryTimestamp(item)
  }
  // Work after the last remark is still open here and is closed by what follows the whole group.
  closeRun(next)
  // The outer group and the first inner one can share an anchor and would then have the same key;
  // the other prefix keeps them apart.
  return { ...whole, key: whole.key.replace(/^work-/, 'work-summary-'), children }
}

export const RENDER_ITEM_RULES: WorkRunOptions<MessageRenderItem> = {
  // A steering message does not divide the work, as it belongs to the turn under way.
  isUserBoundary: (item) =>
    item.type === 'message' && item.message.kind === 'user' && !isSteerUserRow(item.message.source),
  isContinuationBoundary: (item) => item.type === 'message' && isContinuationMessage(item.message.source),
  isAnswer: isAssistantAnswerCandidate,
  isSealedAnswer: (item) =>
    item.type === 'message' && !item.message.failedSamplingAttempt && item.message.turnCompleted === true,
  // Commentary is the one kind of message that may not be drawn into the answer.
  canPrependToAnswer: (item) =>
    item.type !== 'message' || item.message.source.agentMeta?.assistantPhase !== 'commentary',
  isCompactBoundary: isCompactBoundaryItem,
  isActivity: isWorkActivityItem,
  isArchivable,
  startTimestamp: itemTimestamp,
  endTimestamp: itemEndTimestamp,
  boundaryTimestamp,
  userBoundaryEnd: (item, endSoFar) => laterOf(itemEndTimestamp(item), endSoFar),
  createGroup: createWorkGroup,
  createCompletedGroup: createCompletedWorkGroup,
  activeStandalone: (item, isStreaming) => (item.type === 'todo' ? { ...item, isStreaming } : item),
}
