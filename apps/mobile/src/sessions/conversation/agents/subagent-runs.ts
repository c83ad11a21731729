/*
 * Checks reports about subagents that arrive as unknown values and fixes two sets of things a user
 * may do with a subagent. A report passes through the normalizer, which gives up on one without a
 * known kind or a usable logical id, and merely leaves out optional fields that it cannot read.
 */
import { asRecord, readOneOf, readText } from '@/lib/read-record'

export const SUBAGENT_RUNS_CHANGED_CHANNEL = 'local-db:subagent-runs:changed'

/** What the host of a subagent lets its user do. */
export interface SubagentCapabilities {
  readonly viewActivity: boolean
  readonly viewReturnedResult: boolean
  readonly viewFullTranscript: boolean
  readonly resume: boolean
  readonly steer: boolean
  readonly stop: boolean
  readonly parentContext: string
}
const capabilities = (all: boolean): SubagentCapabilities => ({
  ...{ viewActivity: true, viewReturnedResult: true, viewFullTranscript: all },
  ...{ resume: all, steer: all, stop: all, parentContext: 'unknown' },
})
export const SUBAGENT_PR1_CAPABILITIES = capabilities(false)
export const PI_DURABLE_SUBAGENT_CAPABILITIES = capabilities(true)

export interface SubagentObservation {
  kind: 'spawn' | 'progress' | 'terminal'
  logicalSubagentId: string
  parentToolUseId?: string
  identityAliases?: string[]
  providerRunIds?: string[]
}

/**
 * An id longer than 512 characters counts as missing and is not cut, so a shortened id never
 * stands in for the real one.
 */
function readId(value: unknown): string | null {
  const id = readText(value)?.trim()
  return id && id.length <= 512 ? id : null
}

/**
 * Gives undefined for anything but an array, yet an empty list for an array without a usable id.
 * The limit counts distinct ids, so duplicates and unreadable entries take up no room.
 */
function readIds(value: unknown, maxCount: number): string[] | undefined {
  if (!Array.isArray(value)) return undefined
  const ids = new Set<string>()
  for (const entry of value) {
    const id = ids.size < maxCount ? readId(entry) : null
    if (id) ids.add(id)
  }
  return [...ids]
}

export function normalizeSubagentObservation(value: unknown): SubagentObservation | null {
  const record = asRecord(value)
  const kind = readOneOf(record?.kind, ['spawn', 'progress', 'terminal'])
  const logicalSubagentId = readId(record?.logicalSubagentId)
  if (!kind || !logicalSubagentId) return null
  const parentToolUseId = readId(record?.parentToolUseId)
  const identityAliases = readIds(record?.identityAliases, 128)
  const providerRunIds = readIds(record?.providerRunIds, 64)
  // An empty list is truthy and stays in the result, while a missing parent id leaves no key at
  // all.
  return {
    ...{ kind, logicalSubagentId },
    ...(parentToolUseId && { parentToolUseId }),
    ...(identityAliases && { identityAliases }),
    ...(providerRunIds && { providerRunIds }),
  }
}
