/*
 * Works out what the cards of waiting requests say: a one-line summary, the label of a folded
 * card, and the title and warning of a permission card. A folded question card looks up the saved
 * draft to find the question where the user stopped, then goes through the same summary function
 * as the other kinds. The ids of folded requests belong to the caller; toggling and pruning leave
 * the given list untouched and return the one to keep.
 */
import { ellipsize } from 'tamber-shared/cut-text'
import type { PendingInteraction } from 'tamber-shared/records'
import { i18n } from '@/i18n/i18n'
import { normalizeAskQuestions } from './ask-questions'
import { askQuestionsIdentity, readAskUserDraftFor } from './interaction-drafts'
import {
  interactionKind,
  permissionToolName,
  planReviewFilePath,
  planReviewPlan,
  readRequestId,
} from './pending-interaction'

const MAX_SUMMARY_LENGTH = 80

function firstLine(text: string | null | undefined): string | null {
  // Lines that are blank, or empty once their heading marks are gone, are skipped: '\n##
  // Two?\nmore' gives 'Two?'.
  for (const line of (text ?? '').split('\n')) {
    const words = line.replace(/^\s*#{1,6}\s*/, '').trim()
    if (words) return ellipsize(words, MAX_SUMMARY_LENGTH)
  }
  return null
}

/** What a request is about, in one line. */
export function pendingInteractionSummaryText(item: PendingInteraction, questionIndex = 0): string | null {
  const { request } = item
  switch (interactionKind(item)) {
    case 'ask_user_question': {
      const questions = normalizeAskQuestions(request.questions)
      // Of three questions, index 7 shows the last and 1.5 the first. An empty list gives -1,
      // which finds no question, so the summary is null.
      const index = Number.isInteger(questionIndex) ? Math.min(Math.max(0, questionIndex), questions.length - 1) : 0
      return firstLine(questions[index]?.question)
    }
    case 'permission':
      return firstLine(permissionToolName(request))
    case 'plan_review':
      return firstLine(planReviewPlan(request)) ?? firstLine(planReviewFilePath(request))
    default:
      return null
  }
}

export interface CollapsedPendingPresentation {
  accessibilityLabel: string
  summaryText: string | null
}

/** A request folded to one line; questions show the one at which the user stopped. */
export function buildCollapsedPendingInteractionPresentation(card: {
  item: PendingInteraction
  requestId?: string | null
  queueTitle: string
}): CollapsedPendingPresentation {
  // A draft counts only if it was made for these same questions; otherwise its index could point
  // at an unrelated one.
  const identity = askQuestionsIdentity(normalizeAskQuestions(card.item.request.questions))
  const draft = card.requestId ? readAskUserDraftFor(card.requestId, identity) : null
  const summaryText = pendingInteractionSummaryText(card.item, draft?.currentIndex ?? 0)
  // The spoken label needs some title, so it borrows that of the queue; summaryText itself stays
  // null.
  const title = summaryText ?? card.queueTitle
  return { accessibilityLabel: i18n.t('interaction.panel.expandPendingCard', { title }), summaryText }
}

export interface PermissionCardState {
  canShowAlwaysAllow: boolean
  isHighRisk: boolean
  riskWarningText: string | null
  title: string
}

/** A risky step is allowed by the second tap; the first one arms it. */
export function buildMobilePermissionCardState(card: {
  armedDecision: 'always-allow' | 'allow-once' | null
  presentation: { riskSummary?: string | null; canAlwaysAllow: boolean; title: string }
}): PermissionCardState {
  const { riskSummary, canAlwaysAllow, title } = card.presentation
  const isHighRisk = Boolean(riskSummary)
  // An armed decision changes nothing on a card without a risk: it keeps its own title and has no
  // warning.
  const isArmed = isHighRisk && card.armedDecision !== null
  // A risk takes 'always allow' away even where the request would offer it.
  return {
    canShowAlwaysAllow: canAlwaysAllow && !isHighRisk,
    isHighRisk,
    riskWarningText: isArmed ? i18n.t('interaction.permission.armedRiskWarning') : riskSummary || null,
    title: isArmed ? i18n.t('interaction.permission.armedHighRiskTitle') : title,
  }
}

const MAX_COLLAPSED = 50

export function togglePendingInteractionCollapsed(collapsedIds: readonly string[], requestId: string): string[] {
  // A shorter list means that the id was there and is now unfolded. Otherwise it goes to the end,
  // which keeps the latest folded ids last for the limit in prunePendingInteractionCollapsed.
  const others = collapsedIds.filter((id) => id !== requestId)
  return others.length < collapsedIds.length ? others : [...others, requestId]
}

/** Forgets requests that are gone, once the list of the waiting ones is complete. Gives the same list back unchanged. */
export function prunePendingInteractionCollapsed(
  collapsedIds: readonly string[],
  pendingItems: readonly PendingInteraction[],
  { authoritative = false }: { authoritative?: boolean } = {},
): readonly string[] {
  const pending = new Set(pendingItems.map(readRequestId))
  // An incomplete list proves nothing about missing ids, so none is dropped for that. The limit
  // applies either way: of 52 ids the first two go.
  const kept = collapsedIds.filter((id) => !authoritative || pending.has(id)).slice(-MAX_COLLAPSED)
  // Both steps only remove entries, so an equal length means an equal list.
  return kept.length === collapsedIds.length ? collapsedIds : kept
}
