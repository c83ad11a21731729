import type { InteractionRequest, PendingInteraction } from 'tamber-shared/records'
import { asRecord, readInteger, readName } from '@/lib/read-record'
import { interactionKind, readRequestId } from './pending-interaction'

/** Kinds that a decision from the phone settles. */
export const REMOTE_RESOLVABLE_KINDS: ReadonlySet<string> = new Set(['plan_review', 'permission', 'ask_user_question'])

/** A smaller number is handled first. */
export const INTERACTION_KIND_PRIORITY: Readonly<Record<string, number>> = {
  permission: 0,
  plan_review: 1,
  ask_user_question: 2,
  issue_confirm: 3,
  input_handoff: 4,
  plugin_setup: 5,
}
/** After everything that an agent stands still for. */
const ASYNC_QUESTION_PRIORITY = 2.5
const OTHER_PRIORITY = 100

export type InteractionHandling = 'resolvable' | 'cancel-only' | 'desktop-only'

/** What the phone can do about a request; the rest is up to the user at the computer. */
export function remoteInteractionHandling(item: PendingInteraction): InteractionHandling {
  const { request } = item
  const kind = interactionKind(item)
  if (REMOTE_RESOLVABLE_KINDS.has(kind)) return 'resolvable'
  if (kind === 'issue_confirm' && request.remoteConfirmSupported === true) return 'resolvable'
  if (request.terminal === true) return 'desktop-only'
  if (kind === 'input_handoff') return 'resolvable'
  return buildPluginSetupCancelDecision(request) ? 'cancel-only' : 'desktop-only'
}

export const isAsyncQuestion = (item: PendingInteraction): boolean =>
  interactionKind(item) === 'ask_user_question' && item.request.delivery === 'async'

function priorityOf(item: PendingInteraction): number {
  const kind = interactionKind(item)
  if (isAsyncQuestion(item)) return ASYNC_QUESTION_PRIORITY
  return Object.hasOwn(INTERACTION_KIND_PRIORITY, kind) ? (INTERACTION_KIND_PRIORITY[kind] as number) : OTHER_PRIORITY
}

/** In the order in which they are handled. What the user has begun to answer comes first among its like. */
export function sortPendingInteractions<Item extends PendingInteraction>(items: readonly Item[]): Item[] {
  const isBegun = (item: Item) => Number(item.retainedDraft === true)
  return [...items].sort((a, b) => priorityOf(a) - priorityOf(b) || isBegun(b) - isBegun(a))
}

/** The one that the user has chosen, as long as it waits; else the most urgent one. */
export const selectActivePendingInteraction = <Item extends PendingInteraction>(
  items: readonly Item[],
  chosenId: string | null = null,
): Item | null =>
  items.find((item) => chosenId !== null && readRequestId(item) === chosenId) ??
  sortPendingInteractions(items)[0] ??
  null

/** Whether the agent waits for an answer before it could read another message. */
export function pendingInteractionsBlockRemoteComposer(
  items: readonly PendingInteraction[],
  exemptQuestionIds: readonly string[] = [],
): boolean {
  return items.some((item) => {
    const kind = interactionKind(item)
    if (kind === 'ask_user_question' && exemptQuestionIds.includes(readRequestId(item) ?? '')) return false
    if (kind === 'input_handoff' || kind === 'issue_confirm') return false
    return remoteInteractionHandling(item) === 'resolvable'
  })
}

export const permissionAutoReviewReason = (request: InteractionRequest): string | null =>
  readName(asRecord(request.metadata)?.autoReviewReason)

export interface PluginSetupCancelDecision {
  kind: 'plugin_setup'
  action: 'cancel'
  expectedRevision: number
}
export function buildPluginSetupCancelDecision(request: InteractionRequest): PluginSetupCancelDecision | null {
  const expectedRevision = readInteger(request.revision, 0)
  if (request.kind !== 'plugin_setup' || expectedRevision === null) return null
  return { kind: 'plugin_setup', action: 'cancel', expectedRevision }
}
