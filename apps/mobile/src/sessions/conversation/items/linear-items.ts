/*
 * Lays messages out as list rows in one pass. Consecutive tools gather in a run, which becomes a
 * group and, if it produced anything to show, a media row after it; other messages, tasks and
 * plans close the run first. Media that an answer of the same turn shows itself is left out, and
 * cards marked for the turn's end wait until the user speaks or the list ends. Tasks known only
 * from updates can be added last.
 */
import { isSteerUserRow } from 'tamber-shared/conversation/continuation-messages'
import { isAfterPause } from 'tamber-shared/history/work-runs'
import { isAgentPlanToolName, isAgentTaskToolName } from 'tamber-shared/tool-calls/agent-tool-names'
import type { PayloadMedia } from 'tamber-shared/tool-calls/tool-result-payload'
import { lastingRowId } from '../../presentation/messages/message-order'
import { richAnswerMediaSources } from '../../rich-text/rich-answers/rich-answer-text'
import { findAgentTaskUpdate } from '../agents/agent-task-status'
import type { AgentTaskUpdates } from '../agents/agent-task-updates'
import type { NormalizedMessage } from '../messages/normalized-message'
import { laterOf, parseThinking, timeOfText, toolNameOf, toolUseIdOf } from '../messages/row-readers'
import { isPlanUserBoundary } from '../plans/plan-boundaries'
import { findMessageTodoInsertions } from '../plans/plan-insertions'
import { collectAgentPlanToolUseIds, isAgentPlanToolResult } from '../plans/plan-rows'
import { type MessageRenderItem, messageItemId } from './render-items'

/** Each address once, at its first place; what has none stays. */
export function dedupeToolMediaByUrl<Media extends Pick<PayloadMedia, 'url'>>(media: readonly Media[]): Media[] {
  const seen = new Set<string>()
  return media.filter(({ url }) => {
    if (url && seen.has(url)) return false
    seen.add(url)
    return true
  })
}

/** For each message the pictures and sounds that the answers of its turn show themselves. */
function answeredMedia(messages: readonly NormalizedMessage[]): Set<string>[] {
  // All messages of a turn share one set, which goes on filling as later answers are read. A tool
  // therefore also knows of pictures shown in an answer after it, provided the sets are read once
  // the walk is over.
  let segment = new Set<string>()
  return messages.map((message) => {
    // A new set is needed here: clearing the old one would empty it for the messages of the turn
    // before as well.
    if (message.kind === 'user' && isPlanUserBoundary({ ...message.source, role: 'user' })) segment = new Set()
    // A streaming answer or a failed attempt hides nothing, so the tool's own media stays visible
    // meanwhile.
    if (message.kind === 'assistant' && !message.isStreaming && !message.failedSamplingAttempt)
      for (const source of richAnswerMediaSources(message.body)) segment.add(source)
    return segment
  })
}

const shows = ({ media, files, cardIds }: NormalizedMessage) => !!(media?.length || files?.length || cardIds?.length)

/** The messages as rows of the list: what a run of tools did, then what it produced. */
export function buildLinearItems(
  messages: readonly NormalizedMessage[],
  updates?: AgentTaskUpdates,
  withOrphanTasks = false,
): MessageRenderItem[] {
  const items: MessageRenderItem[] = []
  const shownMedia = answeredMedia(messages)
  const rows = messages.map(({ source }) => source)
  // A call and its result are one message here, so the plans find the results there.
  const results = new Map(
    messages.flatMap(({ source, secondaryBody }) => resultEntry(toolUseIdOf(source), secondaryBody)),
  )
  // Plans are looked up by the position of a message, so rows must keep the same length and order
  // as the messages.
  const plans = findMessageTodoInsertions(rows, { results })
  const planIds = collectAgentPlanToolUseIds(rows)
  const seenTasks = new Set<string>()
  let run: { tool: NormalizedMessage; shown: ReadonlySet<string> }[] = []
  let runEnd: number | null = null
  let turnEnd: NormalizedMessage[] = []

  /** Takes away what is shown elsewhere. */
  const producedBy = ({ tool, shown }: (typeof run)[number]): NormalizedMessage => {
    let rest = tool
    // With cards a and b, of which b is marked for the turn's end, b goes to the waiting list and
    // a stays with the tool. Because of that side effect this must run once per tool.
    const late = tool.cardIds?.filter((id) => tool.turnEndCardIds?.includes(id)) ?? []
    if (late.length > 0) {
      turnEnd.push({ ...tool, media: [], files: [], cardIds: late })
      rest = { ...rest, cardIds: tool.cardIds?.filter((id) => !late.includes(id)) ?? [] }
    }
    const media = rest.media?.filter(({ url }) => !shown.has(url))
    // The same object is handed back when no media was taken away.
    return media && media.length < (rest.media?.length ?? 0) ? { ...rest, media } : rest
  }
  const closeRun = () => {
    runEnd = null
    const [first] = run
    if (!first) return
    const id = messageItemId(first.tool)
    // The group lists the tools as they are. Only the media row below gets the reduced copies, and
    // tools with nothing left to show are dropped from it.
    items.push({ type: 'tool_group', key: `tools-${id}`, tools: run.map(({ tool }) => tool) })
    const tools = run.map(producedBy).filter(shows)
    if (tools.length > 0) items.push({ type: 'tool_media', key: `media-${id}`, tools })
    run = []
  }
  const flushTurnEnd = () => {
    const [first] = turnEnd
    if (first) items.push({ type: 'tool_media', key: `turn-end-media-${messageItemId(first)}`, tools: turnEnd })
    turnEnd = []
  }

  for (const [at, message] of messages.entries()) {
    if (message.kind !== 'tool') {
      // Closing the run comes before flushing, since it is what puts late cards on the waiting
      // list. The other way round, cards of the last run would slip into the next turn.
      closeRun()
      // A message that steers the turn under way does not end it, so the cards go on waiting.
      if (message.kind === 'user' && !isSteerUserRow(message.source)) flushTurnEnd()
      items.push(messageItem(message))
      continue
    }
    // The result of a plan call is skipped without closing the run, so tools on either side of it
    // stay together.
    if (isAgentPlanToolResult(message.source, planIds)) continue
    const toolName = toolNameOf(message.source)
    if (isAgentTaskToolName(toolName)) {
      closeRun()
      items.push(agentTaskItem(message, seenTasks, updates))
    } else if (isAgentPlanToolName(toolName)) {
      const plan = plans.get(at)
      // A plan call that has no list to show at this place leaves no row and does not split the
      // run either.
      if (!plan) continue
      closeRun()
      const { key, todos } = plan
      items.push({ type: 'todo', key, todos, createdAt: message.createdAt, isStreaming: false })
    } else {
      const createdAt = timeOfText(message.createdAt)
      if (isAfterPause(createdAt, runEnd)) closeRun()
      run.push({ tool: message, shown: shownMedia[at] as Set<string> })
      // The end takes in when the call settled as well as when it started, so the pause before the
      // next tool is not measured from the start of a long call.
      runEnd = laterOf(runEnd, createdAt, timeOfText(message.settledAt))
    }
  }
  closeRun()
  flushTurnEnd()
  // Must come after the walk, when every task drawn from a call has been noted as seen.
  if (withOrphanTasks) appendOrphanAgentTasks(items, updates, seenTasks)
  return items
}

/**
 * An empty result still counts as one; only an undefined text or a missing id gives no entry.
 */
const resultEntry = (id: string | undefined, text: string | undefined): [string, string][] =>
  id && text !== undefined ? [[id, text]] : []

function messageItem(message: NormalizedMessage): MessageRenderItem {
  const id = messageItemId(message)
  if (message.kind !== 'thinking') return { type: 'message', key: `message-${id}`, message }
  return { type: 'thinking', key: `thinking-${id}`, message, ...parseThinking(message.source) }
}

function agentTaskItem(message: NormalizedMessage, seen: Set<string>, updates?: AgentTaskUpdates): MessageRenderItem {
  const { source, createdAt } = message
  const update = findAgentTaskUpdate(updates, source.toolUseId, lastingRowId(source))
  const taskId = source.toolUseId ?? lastingRowId(source) ?? messageItemId(message)
  // An update may name the task by its own id or by that of the call, so all of them are noted.
  // Otherwise the same task could get a second card at the end.
  for (const name of [taskId, update?.taskId, update?.parentToolUseId]) if (name) seen.add(name)
  return { type: 'agent_task', key: `task-${taskId}`, toolCall: message, ...(update && { update }), createdAt }
}

/** Cards for tasks whose call is not among the loaded messages. */
export function appendOrphanAgentTasks(
  items: MessageRenderItem[],
  updates: AgentTaskUpdates | undefined,
  seen: ReadonlySet<string>,
): void {
  const appended = new Set<string>()
  for (const update of updates?.values() ?? []) {
    const parent = update.parentToolUseId ?? update.taskId
    // Skips tasks already drawn from their call and any task id that has had its card in this
    // loop.
    if (appended.has(update.taskId) || seen.has(parent) || seen.has(update.taskId)) continue
    // An update without any time gets an empty text.
    const createdAt = update.updatedAt ?? update.createdAt ?? ''
    items.push({ type: 'agent_task', key: `task-update-${parent}`, update, createdAt })
    appended.add(update.taskId)
  }
}
