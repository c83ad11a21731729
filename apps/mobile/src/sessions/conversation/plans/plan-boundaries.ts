import type { MessageRow } from 'tamber-shared/records'
import { asRecord, readName } from '@/lib/read-record'

const UUID = /^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/i

/** Old transcripts name the message before by its UUID where newer ones name the call that started a subagent. */
const looksLikeLegacyTranscriptUuid = (id: string) => UUID.test(id.trim())
const isSubagentParentId = (id: string) => id.trim() !== '' && !looksLikeLegacyTranscriptUuid(id)

export const isSubagentParentToolUseId = (id: unknown): boolean => typeof id === 'string' && isSubagentParentId(id)

/** The row belongs to a subagent, not to the conversation itself. */
export function hasSubagentParent(row: MessageRow): boolean {
  const meta = row.agentMeta
  const parent = row.parentToolUseId ?? meta?.parentToolUseId ?? meta?.parent_tool_use_id
  if (typeof parent === 'string' && parent.trim() !== '') return isSubagentParentId(parent)
  const sourceMeta = asRecord(asRecord(row.source)?.agentMeta)
  return [meta?.parentUuid, sourceMeta?.parentUuid].some(isSubagentParentToolUseId)
}

/** A user's message after which the agent plans anew. What only continues the work at hand is none. */
export function isPlanUserBoundary(row: MessageRow): boolean {
  if (row.role !== 'user') return false
  const meta = row.agentMeta
  if (row.hookSource ?? meta?.hookSource) return true
  const continues =
    row.isSyntheticTrigger === true ||
    meta?.isSyntheticTrigger === true ||
    meta?.autoResume === true ||
    (row.automationOrigin ?? meta?.automationOrigin ?? meta?.origin) != null ||
    readName(row.delivery) === 'steer' ||
    meta?.delivery === 'steer'
  return !continues && !hasSubagentParent(row)
}
