/*
 * Works out what the answer form and the issue confirmation show, as plain values without any
 * state. For questions it brings the wanted index into range, picks the question there and derives
 * number, labels and summary from it, with texts of its own when there is none. For an issue it
 * counts the trimmed title and body, and both must hold something before it can be sent.
 */
import { memoizedTranslation } from '@/i18n/presentation-localizer'
import type { AskQuestion } from './ask-questions'
import type { IssueConfirm } from './issue-confirm'
import type { DecisionSummary } from './permission-presentation'

const text = (key: string, values?: Record<string, unknown>) =>
  memoizedTranslation(`interaction.presentation.ask.${key}`, values)
/**
 * Needs a count of at least 1, since 0 would give -1. `clamp(5, 3)` gives 2, the last index.
 */
const clamp = (index: number, count: number) => Math.min(Math.max(0, index), count - 1)

export function buildAskQuestionProgressSummary(input: {
  total: number
  currentIndex: number
  multiSelect: boolean
}): DecisionSummary {
  // A total of 0 is shown as one of one.
  const total = Math.max(1, input.total)
  const current = clamp(input.currentIndex, total) + 1
  return {
    title: text('progress', { current, total }),
    detail: text(input.multiSelect ? 'multiSelect' : 'singleSelect'),
  }
}

export interface AskQuestionReviewPresentation {
  allowsCustomAnswer: boolean
  current: AskQuestion | null
  currentIndex: number
  /** From 1; 0 when there is no question. */
  currentNumber: number
  header: string | null
  multiSelect: boolean
  optionCount: number
  pageLabel: string
  summary: DecisionSummary
  title: string
  totalCount: number
}

/** One page of the answer form. A request without questions can still be answered, so that the agent goes on. */
export function buildAskQuestionReviewPresentation(input: {
  questions: readonly AskQuestion[]
  currentIndex: number
}): AskQuestionReviewPresentation {
  const totalCount = input.questions.length
  // Without questions the index is 0, nothing is found there, and the page reads `0/0`.
  const currentIndex = clamp(input.currentIndex, Math.max(1, totalCount))
  const current = input.questions[currentIndex] ?? null
  const currentNumber = current ? currentIndex + 1 : 0
  const multiSelect = current?.multiSelect === true
  return {
    allowsCustomAnswer: current !== null,
    ...{ current, currentIndex, currentNumber, multiSelect, totalCount },
    header: current?.header?.trim() || null,
    optionCount: current?.options?.length ?? 0,
    pageLabel: `${currentNumber}/${totalCount}`,
    summary: current
      ? buildAskQuestionProgressSummary({ total: totalCount, currentIndex, multiSelect })
      : { title: text('emptyTitle'), detail: text('emptyDetail') },
    title: current?.question || text('waiting'),
  }
}

export interface IssueConfirmReviewPresentation {
  bodyCharCount: number
  canSubmit: boolean
  envLabel: string
  issueTypeLabel: string
  summary: DecisionSummary
  titleCharCount: number
}

export function buildIssueConfirmReviewPresentation(
  input: IssueConfirm & { uiLanguage: string },
): IssueConfirmReviewPresentation {
  const { draft, env, uiLanguage } = input
  // Trimmed, so a title of nothing but spaces counts 0 and bars submitting.
  const titleCharCount = draft.title.trim().length
  const bodyCharCount = draft.body.trim().length
  const canSubmit = titleCharCount > 0 && bodyCharCount > 0
  // Every type other than "bug" is shown as a feature.
  const issueTypeLabel = draft.type === 'bug' ? 'Bug' : 'Feature'
  // The order here is the order in the label. Missing and blank facts are left out below, so
  // `1.2`, nothing and `arm64` give `1.2 / arm64` with no gap.
  const facts = [env.appVersion, env.platform, env.arch, env.osVersion, env.harness, env.modelId, uiLanguage]
  return {
    ...{ bodyCharCount, canSubmit, issueTypeLabel, titleCharCount },
    envLabel: facts.filter((fact) => fact?.trim()).join(' / '),
    summary: {
      title: memoizedTranslation(`interaction.presentation.issue.${canSubmit ? 'complete' : 'incomplete'}`),
      detail: memoizedTranslation('interaction.presentation.issue.type', { type: issueTypeLabel }),
    },
  }
}
