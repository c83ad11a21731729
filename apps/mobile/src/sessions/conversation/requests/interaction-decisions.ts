/*
 * Builds the decisions that answer permission requests and questions, and sends a decision through
 * a transport with retries. The builders only shape plain objects, while the sender waits between
 * attempts and consults the list of pending requests once it stops retrying. That list settles
 * whether a failure reaches the caller.
 */
import type { PermissionDecision } from 'tamber-shared/interactions'
import type { PendingInteraction } from 'tamber-shared/records'
import { transientRetryDelayMs } from 'tamber-shared/remote-errors'
import { i18n } from '@/i18n/i18n'
import { sleep as wait } from '@/lib/clock'
import { WordedError } from '@/lib/coded-error'
import { asRecord, readFitting } from '@/lib/read-record'
import { isTransientRemoteError } from '@/lib/remote-error'
import { readRequestId } from './pending-interaction'

/** One decision at a time for each request. */
export function canStartInteractionResolve(attempt: {
  requestId: string
  submittingRequestId: string | null
}): boolean {
  // Holds back only the request that is being submitted; a different one may start meanwhile.
  return attempt.requestId !== '' && attempt.submittingRequestId !== attempt.requestId
}

export function buildPermissionDecision(
  behavior: 'allow' | 'deny',
  { permissionUpdates, reason = '' }: { permissionUpdates?: object[]; reason?: string } = {},
): PermissionDecision {
  // A denial drops any permissionUpdates, and an approval drops the reason. An empty list of
  // updates is still passed on.
  if (behavior === 'deny') return { kind: 'permission', behavior, reason }
  return { kind: 'permission', behavior, ...(permissionUpdates && { permissionUpdates }) }
}

/** What "always allow" grants: for this task alone, never for all of them. */
export function sessionScopedPermissionSuggestions(suggestions: unknown): object[] {
  return readFitting(suggestions, asRecord).filter(({ destination }) => destination === 'session')
}

export interface AskUserQuestionDecision {
  kind: 'ask_user_question'
  answers: Record<string, string>
}
export const buildAskUserQuestionDecision = (answers: Record<string, string>): AskUserQuestionDecision => ({
  kind: 'ask_user_question',
  answers,
})

/** The chosen labels in the order of the options, then what was typed. */
export function encodeMultiSelectAnswer(
  options: readonly { label: string }[] | undefined,
  selectedLabels: ReadonlySet<string>,
  customText: string,
): string {
  // Filtering the options rather than the set gives the order and drops labels that no option has.
  // Options A, B, C with C and A selected and ' x ' typed give '["A","C","x"]'; no choice at all
  // gives '[]'.
  const labels = (options ?? []).map(({ label }) => label).filter((label) => selectedLabels.has(label))
  return JSON.stringify(customText.trim() ? [...labels, customText.trim()] : labels)
}

export interface InteractionTransport {
  resolveInteraction(requestId: string, decision: object): Promise<unknown>
  getPendingInteractions(sessionId: string): Promise<readonly PendingInteraction[]>
}

/**
 * Counts the attempts after the first, so a decision is sent at most four times.
 */
const MAX_RETRIES = 3

/**
 * Sends a decision until the computer has it. When no answer comes but the computer no longer asks, the decision has
 * arrived; a refusal stands at once.
 */
export async function resolveInteractionResilient(
  transport: InteractionTransport,
  sessionId: string,
  requestId: string,
  decision: object,
  { sleep = wait }: { sleep?: (ms: number) => Promise<void> } = {},
): Promise<void> {
  let receipt: unknown
  // Needs no end condition: a pass breaks, returns, throws or sleeps, and it can sleep only
  // MAX_RETRIES times.
  for (let retries = 0; ; retries += 1) {
    try {
      receipt = await transport.resolveInteraction(requestId, decision)
      break
    } catch (failure) {
      if (retries < MAX_RETRIES && isTransientRemoteError(failure)) await sleep(transientRetryDelayMs(retries))
      else if (await isStillPending(transport, sessionId, requestId)) throw failure
      else return
    }
  }
  // Only an explicit false is a refusal; a receipt of any other shape passes.
  if (asRecord(receipt)?.accepted === false) throw new WordedError(i18n.t('interaction.panel.decisionNotAccepted'))
}

async function isStillPending(transport: InteractionTransport, sessionId: string, requestId: string): Promise<boolean> {
  try {
    const items = await transport.getPendingInteractions(sessionId)
    return items.some((item) => readRequestId(item) === requestId)
  } catch {
    // A list that cannot be fetched proves nothing, so the request counts as waiting and the
    // caller gets the original failure instead of a false success.
    return true
  }
}
