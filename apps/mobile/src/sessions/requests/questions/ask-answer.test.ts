/*
 * Pins down how a draft becomes an answer: choosing options, typing one's own words, checking the
 * rules and coming back to an earlier question. The helpers build a draft and a question from just
 * the parts a test cares about, and the functions under test hand back new drafts that are passed
 * on to the next call.
 */
import { expect, test } from 'vitest'
import { type AskQuestion, normalizeAskQuestions } from '../../conversation/requests/ask-questions'
import type { AskUserDraft } from '../../conversation/requests/interaction-drafts'
import {
  answerError,
  answerOf,
  atQuestion,
  canSendAnswer,
  toggleOption,
  toggleOwnAnswer,
  withAnswer,
} from './ask-answer'

const draft = (part: Partial<AskUserDraft> = {}): AskUserDraft => ({
  ...{ answers: {}, currentIndex: 0, customInput: '', selectedLabels: [], showCustomInput: false },
  ...part,
})
/**
 * Goes through the real normalizing, so the tests see questions in the shape the functions under
 * test get.
 */
const ask = (part: object) => normalizeAskQuestions([{ question: 'Which?', ...part }])[0] as AskQuestion
const options = [{ label: 'red' }, { label: 'blue' }]
const typed = (customInput: string) => draft({ customInput, showCustomInput: true })

test('several choices are checked one by one and sent as a list', () => {
  const question = ask({ options, multiSelect: true, answerConstraints: { required: true, choices: ['red', 'blue'] } })
  // Blue is picked before red, yet the list expected below starts with red, the order in which the
  // options are offered.
  const both = toggleOption(question, toggleOption(question, draft(), 'blue'), 'red')
  expect(answerError(question, both)).toBeUndefined()
  expect(answerOf(question, both)).toBe('["red","blue"]')
  const free = ask({ options, multiSelect: true, answerConstraints: { required: true, minLength: 3 } })
  // Own words have to meet the length rule even beside a chosen option: `ab` has two characters
  // and three are needed.
  expect(answerError(free, { ...typed('ab'), selectedLabels: ['red'] })).toEqual({ key: 'tooShort', count: 3 })
})

test.each([
  ['no rule', {}, false],
  ['needed', { answerConstraints: { required: true } }, false],
  ['may stay open', { answerConstraints: { required: false } }, true],
  ['may stay open, several choices', { options, multiSelect: true, answerConstraints: { required: false } }, true],
])('an empty answer is sent only where it is one: %s', (_, part, isSent) => {
  expect(canSendAnswer(ask(part), draft())).toBe(isSent)
  // Empty is the empty string in all four cases, also with several choices, where an empty list
  // written as `[]` would be easy to send by mistake.
  expect(answerOf(ask(part), draft())).toBe('')
})

test('one choice takes the place of words, and words that of the choice', () => {
  const question = ask({ options })
  // Starts from typed words, so the result shows that `red` has replaced `green`.
  const chosen = toggleOption(question, typed('green'), 'red')
  expect(answerOf(question, chosen)).toBe('red')
  // Goes the other way: own words take over from `red`, and the spaces around them are cut off.
  const own = { ...toggleOwnAnswer(question, chosen), customInput: ' green ' }
  expect(answerOf(question, own)).toBe('green')
})

test('whoever comes back to a question finds the choice, also where only the allowed answers are listed', () => {
  const question = ask({ answerConstraints: { required: true, choices: ['red', 'blue'] } })
  const answered = withAnswer(question, toggleOption(question, draft(), 'blue'))
  // The selection is emptied on purpose, so `blue` can only come from the stored answers. The
  // question has no `options`, just allowed `choices`, and the answer must still come back as a
  // choice and not as typed text.
  expect(atQuestion([question], 0, { ...answered, selectedLabels: [] })).toMatchObject({
    selectedLabels: ['blue'],
    showCustomInput: false,
  })
})
