/*
 * Keeps unfinished answers, plan feedback and issue reports in memory by request id. One generic
 * store serves all three kinds, each with its own copy function, and the exported functions are
 * thin wrappers around three instances shared by the whole module. An entry stays until it is
 * overwritten or cleared, so callers have to clear it once the request is done with.
 */
import type { UnknownRecord } from '@/lib/read-record'
import type { AskQuestion } from './ask-questions'

/** Half-given answers, kept while their card leaves the screen and comes back. */
export interface AskUserDraft {
  answers: Record<string, string>
  currentIndex: number
  customInput: string
  /** Of the questions that the answers belong to. */
  questionsIdentity?: string
  selectedLabels: string[]
  showCustomInput: boolean
}
export interface PlanReviewDraft {
  feedback: string
  feedbackOpen: boolean
  planText: string
}
/** The report as its card keeps it. */
export type IssueConfirmDraft = UnknownRecord

/** Drafts of one kind by request. What goes in or out is a copy. */
class Drafts<Draft> {
  private readonly drafts = new Map<string, Draft>()
  /**
   * Decides how deep a copy goes, since the class knows nothing of the draft's shape.
   */
  private readonly copy: (draft: Draft) => Draft

  constructor(copy: (draft: Draft) => Draft) {
    this.copy = copy
  }
  read(requestId: string): Draft | null {
    const draft = this.drafts.get(requestId)
    return draft ? this.copy(draft) : null
  }
  save(requestId: string, draft: Draft): void {
    // Without an id, drafts of different requests would overwrite each other under the same key,
    // so nothing is kept.
    if (requestId !== '') this.drafts.set(requestId, this.copy(draft))
  }
  clear(requestId: string): void {
    this.drafts.delete(requestId)
  }
  clearAll(): void {
    this.drafts.clear()
  }
}

/**
 * Answers and labels are copied too, because a spread alone would share them with the caller. An
 * index of 2.7 becomes 2 and -1 becomes 0; the upper end is left to the reader, as the store does
 * not know the questions.
 */
const askDrafts = new Drafts<AskUserDraft>(({ questionsIdentity, ...draft }) => ({
  ...draft,
  answers: { ...draft.answers },
  currentIndex: Math.max(0, Math.floor(draft.currentIndex)),
  selectedLabels: [...draft.selectedLabels],
  ...(questionsIdentity && { questionsIdentity }),
}))
const planDrafts = new Drafts<PlanReviewDraft>(({ feedback, feedbackOpen, planText }) => ({
  ...{ feedback, feedbackOpen, planText },
}))
/**
 * Copies one level only, so nested values have to be replaced, not changed in place.
 */
const issueDrafts = new Drafts<IssueConfirmDraft>((draft) => ({ ...draft }))

export const readAskUserDraft = (requestId: string) => askDrafts.read(requestId)

export const saveAskUserDraft = (requestId: string, draft: AskUserDraft) => askDrafts.save(requestId, draft)
export const clearAskUserDraft = (requestId: string) => askDrafts.clear(requestId)

/** The draft only when it answers these very questions. */
export function readAskUserDraftFor(requestId: string, questionsIdentity: string): AskUserDraft | null {
  const draft = askDrafts.read(requestId)
  // A draft saved without an identity matches no string and is not returned here.
  return draft?.questionsIdentity === questionsIdentity ? draft : null
}

/** Equal for equal sets of questions. */
export function askQuestionsIdentity(questions: readonly AskQuestion[]): string {
  // Arrays fix the order of the fields, and a missing field keeps its place as null. The order of
  // questions and options counts, and a changed description alone gives another identity.
  return JSON.stringify(
    questions.map(({ id, question, header, multiSelect, answerConstraints, options = [] }) => [
      ...[id, question, header, multiSelect, answerConstraints],
      options.map(({ label, description }) => [label, description]),
    ]),
  )
}

export const readPlanReviewDraft = (requestId: string) => planDrafts.read(requestId)
export const savePlanReviewDraft = (requestId: string, draft: PlanReviewDraft) => planDrafts.save(requestId, draft)
export const clearPlanReviewDraft = (requestId: string) => planDrafts.clear(requestId)

export const readIssueConfirmDraft = (requestId: string) => issueDrafts.read(requestId)
export const saveIssueConfirmDraft = (requestId: string, draft: IssueConfirmDraft) => issueDrafts.save(requestId, draft)
export const clearIssueConfirmDraft = (requestId: string) => issueDrafts.clear(requestId)

/**
 * A further store has to join this list, or its drafts would outlive the clearing.
 */
export function clearAllInteractionDrafts(): void {
  for (const drafts of [askDrafts, planDrafts, issueDrafts]) drafts.clearAll()
}
