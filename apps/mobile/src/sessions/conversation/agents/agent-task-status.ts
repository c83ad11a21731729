/*
 * Settles on one status for an agent task from sources that may disagree: what is stored, the
 * records of runs, the updates and the text of the result. The result needs the most care, since
 * some tools answer at once with a mere receipt, which must not end a running task; the functions
 * that recognise receipts serve that decision. For a row of the conversation, agentTaskItemStatus
 * collects these facts and leaves the choice to deriveAgentTaskStatus. Records of runs are indexed
 * by name first and looked up afterwards.
 */
import { isClaudeSubagentToolName, PI_SUBAGENT_TOOL_NAME } from 'tamber-shared/tool-calls/agent-tool-names'
import { asRecord, readFitting, readName, readNumber, readOneOf } from '@/lib/read-record'
import type { MessageRenderItem } from '../items/render-items'
import { toolInputOf, toolNameOf } from '../messages/row-readers'
import type { AgentTaskStatus, AgentTaskUpdate, AgentTaskUpdates } from './agent-task-updates'

export function findAgentTaskUpdate(
  updates: AgentTaskUpdates | undefined,
  toolUseId: string | null | undefined,
  clientId: string | null | undefined,
): AgentTaskUpdate | undefined {
  // The tool call's id goes first; the client id is tried only when that finds nothing.
  return (toolUseId ? updates?.get(toolUseId) : undefined) ?? (clientId ? updates?.get(clientId) : undefined)
}

/**
 * "running" gives undefined like any unknown value, so only a real end can overrule the other
 * sources.
 */
export const normalizeAgentTaskTerminalStatus = (status: unknown): AgentTaskStatus | undefined =>
  readOneOf(status, ['completed', 'failed', 'stopped']) ?? undefined

export interface AgentTaskFacts {
  /** Stored with the tool call. */
  persistedStatus?: unknown
  /** From the records of subagent runs. */
  durableStatus?: unknown
  /** The result only says that the agent was started. */
  resultIsLaunchReceipt?: boolean
  /**
   * Counts only with a result that is not blank, and only while the update has reported no end.
   */
  resultIsError?: boolean
}

export function deriveAgentTaskStatus(
  status: AgentTaskStatus | undefined,
  result: string | undefined,
  { persistedStatus, durableStatus, resultIsLaunchReceipt, resultIsError }: AgentTaskFacts = {},
): AgentTaskStatus {
  // A stored end outranks one from the records of runs, and either outranks the update and the
  // result.
  const terminal = normalizeAgentTaskTerminalStatus(persistedStatus) ?? normalizeAgentTaskTerminalStatus(durableStatus)
  if (terminal) return terminal
  const hasResult = !!result?.trim()
  // Has to come before the next check, which would call a running task with an error text
  // completed.
  if (resultIsError && hasResult && (!status || status === 'running')) return 'failed'
  // A result ends a running task unless it is a receipt or the records of runs still say that it
  // goes on.
  if (status === 'running' && hasResult && !resultIsLaunchReceipt && durableStatus !== 'running') return 'completed'
  // Without an update, any result that is not blank means completed, a receipt included.
  return status ?? (hasResult ? 'completed' : 'running')
}

export type SubagentRunStatusIndex = ReadonlyMap<string, AgentTaskStatus>

/** The newest status of each run, by every name of it. */
export function buildSubagentRunStatusIndex(records: unknown): SubagentRunStatusIndex {
  const newest = new Map<string, { status: AgentTaskStatus; time: number }>()
  for (const record of readFitting(records, asRecord)) {
    const status = readOneOf(record.status, ['running', 'completed', 'failed', 'stopped'])
    // Skipped before its time is compared, so a newer record with an unknown status does not hide
    // an older one that can be read.
    if (!status) continue
    // A record without a time counts as 0 and gives way to one with a later time.
    const time = readNumber(record.updatedAt) ?? 0
    const names = [record.parentToolUseId, record.logicalAgentId, ...readFitting(record.identityAliases, readName)]
    // Each name is judged by itself. A new name compares the time with itself and is always set;
    // with equal times the later record in the list wins.
    for (const name of names.flatMap((value) => readName(value) ?? []))
      if ((newest.get(name)?.time ?? time) <= time) newest.set(name, { status, time })
  }
  return new Map([...newest].map(([name, { status }]) => [name, status]))
}

export function lookupSubagentRunStatus(
  index: SubagentRunStatusIndex | undefined,
  toolUseId: unknown,
  update?: Pick<AgentTaskUpdate, 'taskId' | 'parentToolUseId'>,
): AgentTaskStatus | undefined {
  // In order of preference: the call's own id, the call that the update names, the task's id.
  const names = [toolUseId, update?.parentToolUseId, update?.taskId]
  return names.map((name) => index?.get(readName(name) ?? '')).find(Boolean)
}

const PI_RECEIPT = 'Zephyn subagent launched. The agent is working in the background.'
const CLAUDE_RECEIPT = 'Async agent launched successfully.'
/**
 * Fits a whole line such as "worker-1: In_Progress", in any case; "worker: done" does not fit.
 */
const WORKER_RUNS = /^[^:]+:\s*(?:running|inprogress|in_progress|in-progress|started|active)$/i

/** The name that a "collab:spawn" call gave its agent, when the result does no more than repeat it. */
export function subagentSpawnReceiptName(toolName: string, toolInput: unknown, result: unknown): string | undefined {
  const name = readName(asRecord(toolInput)?.name)?.trim()
  return toolName === 'collab:spawn' && name && typeof result === 'string' && result.trim() === name ? name : undefined
}

/** An "Agent" or "Task" call answered at once: the outcome comes later, by other ways. */
export function isClaudeLaunchReceipt(result: string): boolean {
  // The pattern below looks for bare line feeds, so Windows line ends are converted first.
  const text = result.trim().replaceAll('\r\n', '\n')
  if (text === CLAUDE_RECEIPT) return true
  // The s flag lets other lines stand between the agent's id and the closing sentence.
  return text.startsWith(CLAUDE_RECEIPT) && /\nagentId: \S.*\nThe agent is working in the background\./s.test(text)
}

/**
 * One worker that still runs is enough for "collab:spawnAgent", while the receipt of
 * PI_SUBAGENT_TOOL_NAME must be the entire text. "collab:spawn" gives false here;
 * subagentSpawnReceiptName covers it.
 */
export function subagentSpawnResultIndicatesRunning(toolName: string, result: unknown): boolean {
  if (typeof result !== 'string') return false
  if (toolName === PI_SUBAGENT_TOOL_NAME) return result.trim() === PI_RECEIPT
  if (isClaudeSubagentToolName(toolName)) return isClaudeLaunchReceipt(result)
  return toolName === 'collab:spawnAgent' && result.split('\n').some((line) => WORKER_RUNS.test(line.trim()))
}

type AgentTaskItem = Extract<MessageRenderItem, { type: 'agent_task' }>

/** What is stored with the call. One of an earlier turn that never got a result is over, whatever became of it. */
export function storedAgentTaskStatus({ toolCall, update }: AgentTaskItem): AgentTaskStatus | undefined {
  const isLeft = toolCall?.toolSettled === true && !toolCall.secondaryBody?.trim() && !update
  // The "completed" assumed here counts as a stored end, so deriveAgentTaskStatus returns it at
  // once.
  return toolCall?.agentTaskStatus ?? (isLeft ? 'completed' : undefined)
}

export function agentTaskItemStatus(item: AgentTaskItem): AgentTaskStatus {
  // An item without a tool call has neither result nor receipt: its update decides alone, and
  // without one it is running.
  const { toolCall, update } = item
  const result = toolCall?.secondaryBody
  const toolName = toolCall ? toolNameOf(toolCall.source) : ''
  return deriveAgentTaskStatus(update?.status, result, {
    persistedStatus: storedAgentTaskStatus(item),
    resultIsLaunchReceipt:
      !!toolCall &&
      (subagentSpawnReceiptName(toolName, toolInputOf(toolCall.source), result) !== undefined ||
        subagentSpawnResultIndicatesRunning(toolName, result)),
  })
}
