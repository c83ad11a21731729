/*
 * Turns messages into a flat list of rows in one pass. Ordinary tool calls gather in a run, and
 * any other message closes that run before it adds its own row, so rows keep the order of the
 * messages. Agent task calls note their names in `seen`, which `orphanTasks` reads, so the orphans
 * have to come last.
 */
import { asRecord, readName, readNumber } from '@/lib/read-record'
import { lastingRowId } from '../presentation/message-order'
import type { AgentTaskUpdates } from './agent-task-updates'
import { isAgentTaskToolName } from './agent-tool-names'
import type { NormalizedMessage } from './normalized-message'
import { type MessageRenderItem, type MessageRenderOptions, messageItemId } from './render-items'

/** The messages as rows of the list: what a run of tools did, then what it produced. */
export function buildMessageRenderItems(
  messages: readonly NormalizedMessage[],
  options: MessageRenderOptions = {},
  updates?: AgentTaskUpdates,
): MessageRenderItem[] {
  const items: MessageRenderItem[] = []
  const seen = new Set<string>()
  let run: NormalizedMessage[] = []
  const closeRun = () => {
    const [first] = run
    if (first) items.push({ type: 'tool_group', key: `tools-${messageItemId(first)}`, tools: run })
    // With three tools of which the second has files, the list gets a group of three and a media
    // row with that one, both keyed after the first tool.
    const productive = run.filter(({ media, files, cardIds }) => [media, files, cardIds].some((list) => list?.length))
    if (first && productive.length > 0)
      items.push({ type: 'tool_media', key: `media-${messageItemId(first)}`, tools: productive })
    // Needs a new array, since the group just pushed still holds the old one.
    run = []
  }
  for (const message of messages) {
    if (message.kind === 'tool' && !isAgentTaskToolName(message.label)) {
      run.push(message)
      continue
    }
    closeRun()
    items.push(message.kind === 'tool' ? agentTaskItem(message, seen, updates) : messageItem(message))
  }
  closeRun()
  // An explicit false keeps orphans out even while the session is streaming.
  if (options.renderOrphanTaskUpdates ?? options.isSessionStreaming) items.push(...orphanTasks(seen, updates))
  return items
}

function messageItem(message: NormalizedMessage): MessageRenderItem {
  const id = messageItemId(message)
  if (message.kind !== 'thinking') return { type: 'message', key: `message-${id}`, message }
  const content = asRecord(message.source.content)
  const durationMs = readNumber(content?.durationMs)
  const redacted = content?.isRedacted === true
  return { type: 'thinking', key: `thinking-${id}`, message, ...(durationMs !== null && { durationMs }), redacted }
}

function agentTaskItem(message: NormalizedMessage, seen: Set<string>, updates?: AgentTaskUpdates): MessageRenderItem {
  const names = [readName(message.source.toolUseId), lastingRowId(message.source)].flatMap((name) => name ?? [])
  // The tool use id is tried before the row id, and the first update found wins.
  const update = names.map((name) => updates?.get(name)).find(Boolean)
  const taskId = names[0] ?? messageItemId(message)
  // An update may name its task or its parent call differently from this row, so all the names are
  // noted.
  for (const name of [taskId, update?.taskId, update?.parentToolUseId]) if (name) seen.add(name)
  const task = { type: 'agent_task', key: `task-${taskId}`, toolCall: message, createdAt: message.createdAt } as const
  return { ...task, ...(update && { update }) }
}

function orphanTasks(seen: ReadonlySet<string>, updates?: AgentTaskUpdates): MessageRenderItem[] {
  // One update stored under several names gives one card.
  return [...new Set(updates?.values())].flatMap((update) => {
    const parent = update.parentToolUseId ?? update.taskId
    if (seen.has(parent) || seen.has(update.taskId)) return []
    const createdAt = update.updatedAt ?? update.createdAt ?? ''
    return [{ type: 'agent_task', key: `task-update-${parent}`, update, createdAt } as const]
  })
}
