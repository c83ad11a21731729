import type { MessageRow } from 'tamber-shared/records'
import { asRecord, readName } from '@/lib/read-record'
import { planRowSealOf, toolInputOf, toolNameOf, toolUseIdOf } from '../messages/row-readers'
import { isPlanUserBoundary } from './plan-boundaries'
import { planRowTurnFailed } from './plan-insertions'

export interface CodexPlanPatch {
  /** A new list when something changed. */
  messages: readonly MessageRow[]
  changed: boolean
  /** Of the plan's row, if there is one. */
  toolUseId: string | null
}

const isPlanRow = (row: MessageRow) => row.role === 'tool_use' && toolNameOf(row) === 'update_plan'

/** With the members laid over the row and, where it has one, over its content record. */
function patchRow(row: MessageRow, members: object, content: object = {}): MessageRow {
  const record = asRecord(row.content)
  return { ...row, ...members, ...(record && { content: { ...record, ...content } }) }
}

/**
 * The plan as it stands when its turn ends. A completed turn seals it, so that later calls begin another plan; any other
 * end marks the turn as failed.
 */
export function applyCodexPlanSnapshotOnDone(
  messages: readonly MessageRow[],
  steps: unknown,
  planId?: string | null,
  endStatus?: string | null,
  atMs?: number | null,
  notCompleted?: boolean,
): CodexPlanPatch {
  const isCompleted = endStatus === 'completed' && notCompleted !== true
  const seals = !!planId && isCompleted
  const fails = !!planId && !!endStatus && !isCompleted
  const unchanged = (toolUseId: string | null): CodexPlanPatch => ({ messages, changed: false, toolUseId })
  if (!Array.isArray(steps) && !seals && !fails) return unchanged(null)

  const idOf = (row: MessageRow) => row.toolUseId ?? readName(asRecord(row.content)?.toolUseId)
  const at = messages.findLastIndex((row) => {
    const id = isPlanRow(row) ? idOf(row) : null
    return !!id && (!planId || id === `plan:${planId}`) && Array.isArray(asRecord(toolInputOf(row))?.plan)
  })
  const row = messages[at]
  if (!row) return unchanged(null)
  const toolUseId = idOf(row) ?? null
  const input = asRecord(toolInputOf(row)) ?? {}
  const isSealed = planRowSealOf(row).sealed
  const isNewPlan = Array.isArray(steps) && JSON.stringify(steps) !== JSON.stringify(input.plan)
  const doesFail = fails && !isSealed && !planRowTurnFailed(row)
  if (!isNewPlan && !doesFail && !(seals && !isSealed)) return unchanged(toolUseId)

  const time = Number.isFinite(atMs) ? atMs : undefined
  const patch = {
    ...(seals && { terminalPlanSnapshot: true, ...(time !== undefined && { terminalPlanAtMs: time }) }),
    ...(doesFail && { turnCompleted: false }),
  }
  const nextInput = { ...input, plan: Array.isArray(steps) ? steps : input.plan }
  const members = {
    ...patch,
    ...(time !== undefined && { planUpdatedAtMs: time }),
    ...(Object.hasOwn(row, 'toolInput') && { toolInput: nextInput }),
  }
  return {
    messages: messages.with(at, patchRow(row, members, { ...patch, input: nextInput })),
    changed: true,
    toolUseId,
  }
}

/** The turn broke off: the plan's card must not look as if work went on. */
export function markCodexPlanTurnFailed(messages: readonly MessageRow[]): CodexPlanPatch {
  const at = messages.findLastIndex((row) => isPlanRow(row) || isPlanUserBoundary(row))
  const row = messages[at]
  if (!row || !isPlanRow(row) || planRowSealOf(row).sealed || planRowTurnFailed(row))
    return { messages, changed: false, toolUseId: null }
  const failed = { turnCompleted: false }
  return {
    messages: messages.with(at, patchRow(row, failed, failed)),
    changed: true,
    toolUseId: toolUseIdOf(row) ?? null,
  }
}
