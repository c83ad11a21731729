import type { NormalizedMessage } from '../messages/normalized-message'

const isTopLevel = ({ source }: NormalizedMessage) => !source.agentMeta?.parentUuid

/** What a person wrote to the agent itself. Subagents never open or close a turn. */
export const isTurnStart = (message: NormalizedMessage): boolean =>
  message.kind === 'user' && message.label === 'user' && isTopLevel(message)

const isAnswerText = (message: NormalizedMessage) =>
  message.kind === 'assistant' && isTopLevel(message) && message.body.trim() !== ''

/** Whether the last turn of the loaded messages still looks unfinished. */
export function hasActiveLoadedTail(messages: readonly NormalizedMessage[]): boolean {
  const start = messages.findLastIndex(isTurnStart)
  const tail = messages.slice(start + 1)
  if (tail.length === 0) return start >= 0
  if (tail.some((message) => message.isStreaming || (message.kind === 'tool' && message.toolSettled === false)))
    return true
  const last = tail.findLast(({ kind }) => kind !== 'system')
  return last !== undefined && last.kind !== 'assistant'
}

/** Marks the text that closes each turn; in a turn under way there is none yet. */
export function markTurnFinalAssistants(messages: readonly NormalizedMessage[], isSessionStreaming: boolean): void {
  let candidate: NormalizedMessage | null = null
  let hasCompleted = false
  const closeTurn = () => {
    if (candidate && !hasCompleted) candidate.isTurnFinalAssistant = true
  }
  for (const message of messages) {
    if (isTurnStart(message)) {
      closeTurn()
      candidate = null
      hasCompleted = false
    } else if (isAnswerText(message)) {
      candidate = message
      if (message.turnCompleted) {
        message.isTurnFinalAssistant = true
        hasCompleted = true
      }
    }
  }
  if (!isSessionStreaming || !hasActiveLoadedTail(messages)) closeTurn()
}

/** Only calls that no settled answer follows can still be running; those of earlier turns never got their result. */
export function scopeUnsettledToolsToActiveTail(messages: readonly NormalizedMessage[]): void {
  const start = messages.findLastIndex(isTurnStart)
  if (start < 0) return
  const answer = messages.findLastIndex((message) => isAnswerText(message) && !message.isStreaming)
  for (const message of messages.slice(0, Math.max(start, answer)))
    if (message.kind === 'tool' && message.toolSettled === false) message.toolSettled = true
}
