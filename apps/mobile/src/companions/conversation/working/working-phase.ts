import { messageContentToPreview } from 'tamber-shared/conversation/message-text'
import type { MessageRow } from 'tamber-shared/records'
import { parseMessageToolUse } from 'tamber-shared/tool-calls/tool-use'
import { isPrivateReply } from '@/labels/tasks/private-replies'
import { asRecord, readName } from '@/lib/read-record'
import { isSubagentParentToolUseId } from '@/sessions/conversation/plans/plan-boundaries'
import { publicToolPhase, publicToolResultPhase, type WorkingPhase } from '@/sessions/presentation/work/working-phases'

export interface CompanionPhase {
  /** Null while it waits for the user, or has failed. */
  phase: WorkingPhase | null
  /** The id of the message that it answers. */
  turnId: string
}

/** What the companion is doing, from what it has done since the user last wrote. */
export function companionWorkingPhase(messages: readonly MessageRow[]): CompanionPhase {
  const start = messages.findLastIndex(({ role }) => role === 'user')
  const calls = new Map<string, WorkingPhase>()
  let phase: WorkingPhase | null = 'thinking'
  for (let at = start + 1; start >= 0 && at < messages.length; at++) {
    const step = stepOf(messages[at] as MessageRow)
    if (step.phase !== undefined) phase = step.phase
    if (step.callId && step.phase) calls.set(step.callId, step.phase)
    const call = step.resultOf && calls.get(step.resultOf)
    if (!call) continue
    phase = publicToolResultPhase(call)
    calls.delete(step.resultOf ?? '')
  }
  return { phase, turnId: messages[start]?.id ?? '' }
}

/** What one row says of the work; nothing for most. */
interface Step {
  phase?: WorkingPhase | null
  callId?: string
  resultOf?: string
}
/** While an answer comes in, its whole turn is gone through for every few words. */
const knownSteps = new WeakMap<MessageRow, Step>()

function stepOf(row: MessageRow): Step {
  const step = knownSteps.get(row) ?? readStep(row)
  knownSteps.set(row, step)
  return step
}

function readStep(row: MessageRow): Step {
  const { role, agentMeta, content } = row
  if (agentMeta?.turnScope === 'background' || isSubagentParentToolUseId(agentMeta?.parentToolUseId)) return {}
  switch (role) {
    case 'tool_use': {
      const { toolName, input, toolUseId } = parseMessageToolUse(row)
      return { phase: publicToolPhase(toolName, input), callId: toolUseId }
    }
    case 'tool_result':
      return { resultOf: readName(row.toolUseId) ?? readName(asRecord(content)?.toolUseId) ?? undefined }
    case 'assistant':
      return !isPrivateReply(row) && messageContentToPreview(content).trim() ? { phase: 'replying' } : {}
    case 'ask_user':
    case 'plan_review':
    case 'error':
      return { phase: null }
    default:
      return {}
  }
}
