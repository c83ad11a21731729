/*
 * Turns a flat list of rows into what people read: messages, and between them work folded into
 * single items. Rows of subagents are set aside first; the rest are classified and cut into turns
 * at user rows. A turn that is over keeps its answer in sight and folds work and short remarks
 * around it, while in a running turn the part after the last completed answer just has its runs of
 * work grouped. At the end the subagents' rows are summed up on the calls that started them.
 * Nothing is stored or changed, so the same rows give the same items and keys.
 */
import type { HistoryItem, HistoryRow, MessageItem } from './history-items.ts'
import { nameOf, previewOf, summarize, timeOf } from './work-summary.ts'

interface Entry {
  row: HistoryRow
  /** Thinking and tool calls: goes into a work item. */
  isWork: boolean
  /** Goes out of sight once the turn has its answer. */
  isFoldable: boolean
}

/** Calls that people want to see in the conversation itself. */
const SHOWN_TOOLS = new Set([
  'Agent',
  'Task',
  'TodoWrite',
  'update_plan',
  'AskUserQuestion',
  'ExitPlanMode',
  'Workflow',
])
/** Results with something to show for themselves: a plugin's card. */
const SHOWN_RESULT = /"zqt_card_id"/
/** Text of this length is meant to be read, wherever it stands in a turn. */
const DELIVERY_LENGTH = 400

/** A session's rows as people read them: what was said, and between it the work, folded. */
export function projectHistoryView(rows: readonly HistoryRow[], isStreaming: boolean): HistoryItem[] {
  const { own, bySpawn } = splitSubagents(rows)
  const items: HistoryItem[] = []
  let turn: Entry[] = []
  let startedAt = 0
  const close = (isLive: boolean) => {
    // A turn without rows adds nothing, so closing before the very first user row does no harm.
    items.push(...(isLive ? projectLiveTurn(turn, startedAt) : projectTurn(turn, startedAt)))
    turn = []
  }
  for (const entry of classify(own)) {
    const { row } = entry
    // A steering message reaches the agent in the middle of its turn, so it stays in that turn as
    // a message and doesn't cut it.
    if (row.role === 'user' && row.agentMeta?.delivery !== 'steer') {
      close(false)
      items.push(messageItem(row))
      startedAt = timeOf(row)
    } else turn.push(entry)
  }
  // Just the last turn can still be running; those before it were closed as finished by the user
  // row after them.
  close(isStreaming)
  return bySpawn.size > 0 ? items.map((item) => withDeferred(item, bySpawn, isStreaming)) : items
}

/** Rows of subagents hang under the call that started them. */
export function splitSubagents(rows: readonly HistoryRow[]) {
  const spawns = new Set(rows.filter((row) => nameOf(row) === 'Agent').map((row) => row.toolUseId))
  const own: HistoryRow[] = []
  const bySpawn = new Map<string, HistoryRow[]>()
  for (const row of rows) {
    const parent = row.agentMeta?.parentUuid
    // A row whose parent is not a known call stays with the session's own rows, or it would vanish
    // from the history.
    if (typeof parent !== 'string' || !spawns.has(parent)) own.push(row)
    else bySpawn.set(parent, [...(bySpawn.get(parent) ?? []), row])
  }
  return { own, bySpawn }
}

function classify(rows: readonly HistoryRow[]): Entry[] {
  // A result row carries no tool name. Its toolUseId leads to the call, so that both are shown or
  // both are folded.
  const names = new Map(rows.filter((row) => row.role === 'tool_use').map((row) => [row.toolUseId, nameOf(row)]))
  const withCard = new Set(
    rows.flatMap(({ role, toolUseId, content }) =>
      role === 'tool_result' && typeof content === 'string' && SHOWN_RESULT.test(content) ? [toolUseId] : [],
    ),
  )
  return rows.map((row) => {
    const isTool = row.role === 'tool_use' || row.role === 'tool_result'
    const isShown = SHOWN_TOOLS.has(names.get(row.toolUseId) ?? '') || withCard.has(row.toolUseId)
    const isWork = row.role === 'thinking' || (isTool && !isShown)
    // Text of 399 characters can fold away, text of 400 stays in sight, and so does a system card
    // of any length.
    const isRemark = isAnswer(row) && !row.agentMeta?.systemCardType && String(row.content).length < DELIVERY_LENGTH
    return { row, isWork, isFoldable: isWork || isRemark }
  })
}

const isAnswer = (row: HistoryRow) =>
  row.role === 'assistant' && typeof row.content === 'string' && row.content.trim() !== ''
const endsTurn = ({ row }: Entry) => isAnswer(row) && row.agentMeta?.turnCompleted === true

function projectTurn(turn: readonly Entry[], startedAt: number): HistoryItem[] {
  const sealed = turn.findLastIndex(endsTurn)
  // Without a completed answer, the last words stand in for it, provided that no work comes after
  // them.
  const last = sealed >= 0 ? sealed : turn.findLastIndex(({ row }) => isAnswer(row))
  // Work after the last words: nobody has answered yet.
  if (last < 0 || (sealed < 0 && turn.slice(last).some(({ isWork }) => isWork)))
    return groupWork(turn, startedAt, false)
  let first = last
  // Text rows directly before the last one belong to the answer too. For a tool row and then three
  // texts, last is 3 and first becomes 1, so all three texts stay.
  while (first > 0 && isAnswer((turn[first - 1] as Entry).row)) first--
  const items: HistoryItem[] = []
  let run: Entry[] = []
  let before = startedAt
  const fold = () => {
    if (run.length > 0) items.push(foldedItem(run, before))
    run = []
  }
  for (const [at, entry] of turn.entries()) {
    // Foldable rows behind the answer are folded as well, into an item of their own.
    if (entry.isFoldable && (at < first || at > last)) run.push(entry)
    else {
      fold()
      items.push(messageItem(entry.row))
      // The next work counts its time from this message.
      before = timeOf(entry.row)
    }
  }
  fold()
  return items
}

function projectLiveTurn(turn: readonly Entry[], startedAt: number): HistoryItem[] {
  // One past the last completed answer, or 0 if there is none. A running turn can hold such an
  // answer when the agent goes on after it; what lies before is folded as finished.
  const answered = turn.findLastIndex(endsTurn) + 1
  const before = answered > 0 ? timeOf(turn[answered - 1]?.row) : startedAt
  return [...projectTurn(turn.slice(0, answered), startedAt), ...groupWork(turn.slice(answered), before, true)]
}

/** Runs of work become items of their own; everything between them stays as it is. */
function groupWork(entries: readonly Entry[], startedAt: number, isLive: boolean): HistoryItem[] {
  const lastSaid = entries.findLastIndex(({ row }) => isAnswer(row))
  const items: HistoryItem[] = []
  let run: HistoryRow[] = []
  let before = startedAt
  const close = (end: number) => {
    // Work that has words after it is over, even in a running turn. For tool, text, tool the text
    // is at 1: the first run ends at 0 and is done, the last closes with 3 and is still streaming.
    if (run.length > 0) items.push(workItem(run, isLive && end > lastSaid, before))
    run = []
  }
  for (const [at, { row, isWork }] of entries.entries()) {
    if (isWork) run.push(row)
    else {
      close(at - 1)
      items.push(messageItem(row))
      before = timeOf(row)
    }
  }
  // The run that reaches the end has no message behind it to close it.
  close(entries.length)
  return items
}

function workItem(rows: readonly HistoryRow[], isStreaming: boolean, startedAt: number): HistoryItem {
  const summary = summarize(rows, isStreaming, startedAt)
  return {
    type: 'work',
    key: summary.key,
    summary: isStreaming ? { ...summary, preview: previewOf(rows, summary) } : summary,
  }
}

/** Work with remarks in between: one item outside, the remarks and their work inside. */
function foldedItem(run: readonly Entry[], startedAt: number): HistoryItem {
  const rows = run.map(({ row }) => row)
  if (run.every(({ isWork }) => isWork)) return workItem(rows, false, startedAt)
  const summary = summarize(rows, false, startedAt)
  // The first run inside has the same anchor and is called work-t2, so the outer item needs
  // another key, work-summary-t2.
  const key = `work-summary-${summary.anchorClientId}`
  return { type: 'work', key, summary: { ...summary, key }, children: groupWork(run, startedAt, false) }
}

function messageItem(row: HistoryRow): MessageItem {
  return { type: 'messages', key: row.clientId, messages: [row] }
}

function withDeferred(item: HistoryItem, bySpawn: Map<string, HistoryRow[]>, isStreaming: boolean): HistoryItem {
  if (item.type === 'work')
    return item.children
      ? { ...item, children: item.children.map((child) => withDeferred(child, bySpawn, isStreaming)) }
      : item
  // The result of the call is an item of its own with the same toolUseId. Asking for the tool_use
  // row keeps the work from hanging under both.
  const call = item.messages.find(({ role }) => role === 'tool_use')
  const rows = call?.toolUseId ? bySpawn.get(call.toolUseId) : undefined
  if (!call?.toolUseId || !rows) return item
  const model = rows.map((row) => row.agentMeta?.model).find((name) => typeof name === 'string' && name !== '')
  // Key and anchor come after the spread on purpose: they replace those of the subagent's first
  // step with those of the call that it hangs under.
  const deferred = {
    ...summarize(rows, isStreaming, timeOf(rows[0])),
    key: `subagent-work-${call.clientId}`,
    anchorClientId: call.clientId,
    parentToolUseId: call.toolUseId,
    ...(typeof model === 'string' && { model }),
  }
  return { ...item, deferred }
}

/** By it an item keeps its place between two reads. */
export function firstRowOf(item: HistoryItem): string {
  return item.type === 'work' ? item.summary.firstMessageId : (item.messages[0] as HistoryRow).id
}
