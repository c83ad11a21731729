/*
 * Builds the message rows from which the seeded conversations are put together. A call of a tool
 * makes two rows, so its result has to be spread into a list, while the other helpers give one row
 * each.
 */
import type { OpenRecord } from 'tamber-shared/records'
import type { NewMessage } from '../data/store.ts'

/** Rows as an agent leaves them. Their times come with the session that they stand in. */
export const user = (content: string): NewMessage => ({ role: 'user', content })

export const thinking = (text: string, durationMs = 2_400): NewMessage => ({
  role: 'thinking',
  content: { text, durationMs, isRedacted: false },
})

export function tool(toolName: string, input: OpenRecord, result: string): NewMessage[] {
  // Both rows carry the same fresh id, which ties the result to its call.
  const toolUseId = globalThis.crypto.randomUUID()
  return [
    { role: 'tool_use', toolUseId, content: { toolName, toolUseId, input } },
    { role: 'tool_result', toolUseId, content: result },
  ]
}

export function answer(content: string): NewMessage {
  // Counts four characters as one token, rounded up: an answer of 12 characters gives 3 output
  // tokens and 4,203 in total.
  const outputTokens = Math.ceil(content.length / 4)
  const turnUsageDetails = {
    ...{ inputTokens: 4_200, outputTokens, totalTokens: 4_200 + outputTokens },
    ...{ model: 'sonnet-5', providerId: 'anthropic', providerName: 'Anthropic', billingSource: 'subscription' },
  }
  const turnCostUsd = 0.02
  const agentMeta = { model: 'sonnet-5', turnCompleted: true, turnUsageDetails, turnCostUsd, turnCostIsEstimate: true }
  return { role: 'assistant', content, agentMeta }
}
