/*
 * Checks how waiting requests are summed up, folded and forgotten, how drafts of answers are kept,
 * and how a decision is sent. Drafts pass from saveAskUserDraft through a shared store to the
 * folded card, which picks the question to show from them. Sending is tried against a fake
 * transport with scripted answers, so no test waits or needs a network.
 */
import { beforeEach, expect, test } from 'vitest'
import { normalizeAskQuestions } from './ask-questions'
import { resolveInteractionResilient } from './interaction-decisions'
import {
  askQuestionsIdentity,
  clearAllInteractionDrafts,
  readAskUserDraft,
  readAskUserDraftFor,
  saveAskUserDraft,
} from './interaction-drafts'
import {
  buildCollapsedPendingInteractionPresentation,
  buildMobilePermissionCardState,
  pendingInteractionSummaryText,
  prunePendingInteractionCollapsed,
} from './pending-cards'

// The tests share the request id 'r', so a draft left by one of them would change what the next
// one reads.
beforeEach(clearAllInteractionDrafts)

const item = (request: object) => ({ request: { kind: 'ask_user_question', requestId: 'r', ...request } })
/**
 * The second question starts with an empty line and a heading mark; its summary is expected to be
 * just 'Two?'.
 */
const questions = ['One?', '\n## Two?\nmore', 'Three?'].map((question) => ({ question }))
/**
 * The index is negative and fractional on purpose: read back from the store it has to be 0.
 */
const draft = { answers: {}, currentIndex: -2.7, customInput: '', selectedLabels: [], showCustomInput: false }

test('a folded request shows where the user stopped', () => {
  // With three questions, 7 is clamped to the last one, while 1.5 is no integer and falls back to
  // the first.
  expect([0, 1, 7, 1.5].map((index) => pendingInteractionSummaryText(item({ questions }), index))).toEqual([
    ...['One?', 'Two?', 'Three?', 'One?'],
  ])
  const questionsIdentity = askQuestionsIdentity(normalizeAskQuestions(questions))
  // The identity ties the draft to these questions. Index 2 then makes the folded card show
  // 'Three?', and asking with another identity gives null.
  saveAskUserDraft('r', { ...draft, currentIndex: 2, questionsIdentity })
  const folded = { item: item({ questions }), requestId: 'r', queueTitle: 'Question' }
  expect(buildCollapsedPendingInteractionPresentation(folded).summaryText).toBe('Three?')
  expect(readAskUserDraftFor('r', 'other questions')).toBeNull()
  // A plan of nothing but white space has no first line, so the path of its file stands in.
  expect(pendingInteractionSummaryText(item({ kind: 'plan_review', plan: ' \n', planFilePath: '/plan.md' }))).toBe(
    '/plan.md',
  )
})

test('a draft is the form’s own copy', () => {
  const answers: Record<string, string> = { a: '1' }
  saveAskUserDraft('r', { ...draft, answers })
  // Changing the object after saving must not reach the stored draft, which still holds '1'.
  answers.a = '2'
  expect(readAskUserDraft('r')).toMatchObject({ answers: { a: '1' }, currentIndex: 0 })
  // An empty id keeps no draft, so that requests without an id can't share one.
  saveAskUserDraft('', draft)
  expect(readAskUserDraft('')).toBeNull()
})

test('a risky step is never always allowed, and says what the second tap does', () => {
  const presentation = { riskSummary: 'Deletes files', canAlwaysAllow: true, title: 'Run?' }
  const state = (armedDecision: 'allow-once' | null) => buildMobilePermissionCardState({ armedDecision, presentation })
  expect(state(null)).toEqual({
    canShowAlwaysAllow: false,
    isHighRisk: true,
    riskWarningText: 'Deletes files',
    title: 'Run?',
  })
  // The armed title comes from the translations, so the test only asks that it differs from the
  // plain one.
  expect(state('allow-once').title).not.toBe('Run?')
})

test('only a complete list makes folded requests forgotten', () => {
  const collapsed = ['r', 'gone']
  // 'toBe' compares identity: an unchanged list must be the very same array, not an equal copy.
  expect(prunePendingInteractionCollapsed(collapsed, [item({})])).toBe(collapsed)
  expect(prunePendingInteractionCollapsed(collapsed, [item({})], { authoritative: true })).toEqual(['r'])
})

/**
 * Gives out the answers in order, throwing those that are errors. A call beyond the script fails
 * with 'asked too often', which exposes an unexpected retry.
 */
function transportThat(answers: (object | Error)[], pending: object[] | Error) {
  const waits: number[] = []
  const transport = {
    resolveInteraction: async () => {
      const answer = answers.shift() ?? new Error('asked too often')
      if (answer instanceof Error) throw answer
      return answer
    },
    getPendingInteractions: async () => {
      if (pending instanceof Error) throw pending
      return pending as ReturnType<typeof item>[]
    },
  }
  // Notes the length of each wait and returns at once.
  const sleep = async (ms: number) => void waits.push(ms)
  return { waits, send: () => resolveInteractionResilient(transport, 's', 'r', {}, { sleep }) }
}

test('a decision arrives, or fails as the computer says', async () => {
  const lost = new Error('[INVOKE_TIMEOUT]')
  // A timeout is worth a second try: one wait is recorded, then the accepted answer ends it.
  const retried = transportThat([lost, { accepted: true }], [])
  await retried.send()
  expect(retried.waits).toHaveLength(1)
  // After another error the list of waiting requests decides. Here 'r' is no longer in it, so
  // sending succeeds; in the next case it still waits, and the error comes through.
  await transportThat([new Error('broken')], []).send()
  await expect(transportThat([new Error('broken')], [item({})]).send()).rejects.toThrow('broken')
  // If the list can't be read either, the first error is reported and not 'offline'.
  await expect(transportThat([new Error('broken')], new Error('offline')).send()).rejects.toThrow('broken')
  // A refusal stands, also when the request is gone.
  await expect(transportThat([{ accepted: false }], []).send()).rejects.toThrow()
})
