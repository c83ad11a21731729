/*
 * Builds what the card of an agent task shows from the tool call's input, its result and the
 * latest update. What the update says goes before the input, and the input fills the gaps. The
 * result plays two parts: it helps to decide the status, and it becomes the summary unless it
 * merely confirms the start. Optional members without a value are left out of the model
 * altogether.
 */
import { ellipsize } from 'tamber-shared/cut-text'
import {
  isClaudeSubagentToolName,
  isSubagentResultError,
  PI_SUBAGENT_TOOL_NAME,
} from 'tamber-shared/tool-calls/agent-tool-names'
import { readName, type UnknownRecord } from '@/lib/read-record'
import {
  deriveAgentTaskStatus,
  isClaudeLaunchReceipt,
  subagentSpawnReceiptName,
  subagentSpawnResultIndicatesRunning,
} from './agent-task-status'
import type { AgentTaskProvider, AgentTaskStatus, AgentTaskUpdate } from './agent-task-updates'

export interface AgentTaskCardModel {
  status: AgentTaskStatus
  provider: AgentTaskProvider
  title: string | null
  description?: string
  summary?: string
  spawnedAgentName?: string
  lastToolName?: string
  outputFile?: string
  totalTokens?: number
  toolUses?: number
  durationMs?: number
}
export interface AgentTaskCardInput {
  toolName?: string
  toolInput?: UnknownRecord | null
  update?: AgentTaskUpdate
  result?: string
  persistedStatus?: unknown
  durableStatus?: unknown
}

const MAX_TITLE = 96
const MAX_DESCRIPTION = 260

/** Workers of "codex" are named by paths; people know the last part. */
export function formatAgentTaskTitle<Title extends string | null | undefined>(
  provider: AgentTaskProvider,
  title: Title,
): Title | string {
  // At least one part below /root is needed: "/root/team/reviewer/" gives "reviewer", while
  // "/root" and "/rooted/x" stay as they are.
  const name =
    provider === 'codex' && title ? /^\/root(?:\/[^\s/]+)*\/([^\s/]+)\/?$/.exec(title.trim())?.[1] : undefined
  return name ?? title
}

function providerOf(toolName = ''): AgentTaskProvider {
  // A name that fits neither test, the empty one included, counts as "claude-code".
  if (toolName.startsWith('collab:')) return 'codex'
  return toolName === PI_SUBAGENT_TOOL_NAME ? 'pi' : 'claude-code'
}

/**
 * Blanks are joined before the cut, so that the limit counts only characters that are shown.
 */
const onOneLine = (text: string, limit: number) => ellipsize(text.replace(/\s+/g, ' ').trim(), limit)

export function buildAgentTaskCardModel(card: AgentTaskCardInput): AgentTaskCardModel {
  const { toolName = '', toolInput, update, result, persistedStatus, durableStatus } = card
  const provider = update?.provider ?? providerOf(toolName)
  // The order of the names is the order of preference; a member that is missing or blank passes
  // the turn to the next.
  const firstOf = (...names: string[]) =>
    names.map((name) => readName(toolInput?.[name])?.trim()).find(Boolean) ?? undefined
  const isClaude = toolName ? isClaudeSubagentToolName(toolName) : provider === 'claude-code'
  const spawnedName = subagentSpawnReceiptName(toolName, toolInput, result)
  // A "collab:spawn" call confirms the start by repeating the agent's name, the other tools by
  // texts of their own.
  const isReceipt = toolName === 'collab:spawn' ? !!spawnedName : subagentSpawnResultIndicatesRunning(toolName, result)
  const title = update?.title ?? firstOf('description', 'task', 'name', 'prompt')
  // The prompt comes first here but last for the title, so a call that has both a description and
  // a prompt shows both.
  const description = onOneLine(update?.description ?? firstOf('prompt', 'description', 'task') ?? '', MAX_DESCRIPTION)
  // These receipts say nothing of what came of the task.
  const hasNoOutcome = !!spawnedName || (isClaudeSubagentToolName(toolName) && isClaudeLaunchReceipt(result ?? ''))
  // A blank result has to fall through to the update's summary, hence "||" and not "??".
  const summary = (hasNoOutcome ? '' : result?.trim()) || update?.summary?.trim()
  // The name from the receipt is shown only as long as no update has arrived.
  const agentName = update ? undefined : formatAgentTaskTitle(provider, spawnedName)
  const { totalTokens, toolUses, durationMs } = update?.usage ?? {}
  // Empty texts are dropped, but figures are compared with undefined so that a zero is still
  // shown.
  return {
    status: deriveAgentTaskStatus(update?.status, result, {
      ...{ persistedStatus, durableStatus, resultIsLaunchReceipt: isReceipt },
      resultIsError: isClaude && isSubagentResultError(result),
    }),
    provider,
    title: title === undefined ? null : onOneLine(formatAgentTaskTitle(provider, title), MAX_TITLE),
    ...(description && { description }),
    ...(summary && { summary }),
    ...(agentName && { spawnedAgentName: agentName }),
    ...(update?.lastToolName && { lastToolName: update.lastToolName }),
    ...(update?.outputFile && { outputFile: update.outputFile }),
    ...(totalTokens !== undefined && { totalTokens }),
    ...(toolUses !== undefined && { toolUses }),
    ...(durationMs !== undefined && { durationMs }),
  }
}
