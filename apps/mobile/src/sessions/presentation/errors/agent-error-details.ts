import { asRecord, readInteger, readOneOf } from '@/lib/read-record'

/** A run that was ended because its tools went round in circles. */
export interface ToolLoopErrorDetails {
  kind: 'consecutive' | 'pingpong' | 'rotation' | 'contract'
  count: number
}
/** What an answer had cost when the model's output limit cut it off. */
export interface OutputLimitDetails {
  outputTokens: number
  reasoningTokens?: number
}

export function parseMobileToolLoopErrorDetails(value: unknown): ToolLoopErrorDetails | null {
  const record = asRecord(value)
  const kind = readOneOf(record?.kind, ['consecutive', 'pingpong', 'rotation', 'contract'])
  const count = readInteger(record?.count, 1, 100_000)
  return kind && count !== null ? { kind, count } : null
}

export function parseOutputLimitDetails(value: unknown): OutputLimitDetails | null {
  const record = asRecord(value)
  const outputTokens = readInteger(record?.outputTokens, 1)
  if (outputTokens === null) return null
  const reasoningTokens = readInteger(record?.reasoningTokens, 0, outputTokens)
  return { outputTokens, ...(reasoningTokens !== null && { reasoningTokens }) }
}

/** Most of what the model wrote was thought, not answer. */
export function isReasoningDominatedOutputLimit({ outputTokens, reasoningTokens }: OutputLimitDetails): boolean {
  return reasoningTokens !== undefined && reasoningTokens / outputTokens >= 0.9
}
