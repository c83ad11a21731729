/*
 * Checks how a corrected field is read back and what the advisor learns from a correction. Two
 * tables pin the result for each kind of edit and each reason to skip. The last test runs the
 * whole advisor against a mocked client, so no model is needed.
 */
import { expect, test, vi } from 'vitest'
import { inspectExternalEditedInsertedText } from './edited-text.ts'
import { DictationDictionaryAdvisor, getNormalizedAdviceSkipReason } from './learning-advisor.ts'

const inspect = (selectionBefore: string, insertedText: string, selectionAfter: string, fullFieldContent: string) => {
  // The pieces may stay empty because fullFieldContent takes precedence over them.
  const rest = { selectionBefore: '', selectedText: '', selectionAfter: '' }
  const result = inspectExternalEditedInsertedText({
    originalContext: { selectionBefore, selectionAfter },
    currentContext: { fullFieldContent, ...rest },
    insertedText,
  })
  return result.ok ? [result.reason, result.editedText] : [result.reason]
}

// The 85 characters exceed the 84 allowed for a four-letter insertion, which may grow by 80.
test.each([
  [
    ['Hello ', 'wrld', ' today', 'Hello world today'],
    ['edited_text_extracted', 'world'],
  ],
  [
    ['', 'helo', '', 'hello'],
    ['replacement_text_extracted', 'hello'],
  ],
  [['', 'helo', '', 'helo'], ['unchanged']],
  [['Hello ', 'wrld', ' today', 'Hello wrld! today'], ['inserted_text_still_present']],
  [['a', 'wrld', ' today', 'a world today'], ['weak_left_anchor']],
  [['Hello ', 'wrld', ' today', 'Hello  today'], ['empty_edited_text']],
  [['Hello ', 'wrld', ' today', 'Hello today'], ['right_anchor_not_found']],
  [['Hello ', 'wrld', ' today', `Hello ${'x'.repeat(85)} today`], ['edited_text_too_long']],
  [
    ['Note: ', 'the quick brown fox', ' end', 'the quick brown dog jumps'],
    ['approximate_replacement_text_extracted', 'the quick brown dog jumps'],
  ],
])('a corrected field: %j', (field, expected) => {
  const [before = '', inserted = '', after = '', now = ''] = field
  expect(inspect(before, inserted, after, now)).toEqual(expected)
})

// The Claude Code row has 19 counted characters, below the 24 from which the share of changed text
// matters. The Monday row shares neither start nor end, so all of its 30 are changed.
test.each([
  ['hello world', '', 'empty_text'],
  ['hello world', 'hello  world', 'same_text'],
  ['hello world', 'hello world.', 'formatting_only'],
  ['I use cloud code daily', 'I use Claude Code daily', null],
  ['we meet on Monday at the office', 'please send the report to Grace soon', 'large_rewrite'],
])('%s → %s: %s', (beforeText, afterText, reason) => {
  expect(getNormalizedAdviceSkipReason({ beforeText, afterText })).toBe(reason)
})

test('only what both texts bear out is learned, and nobody is asked about nothing', async () => {
  const propose = (more: object) => ({
    action: 'add_entry',
    term: 'Claude Code',
    aliases: ['cloud code', 'Claude code.', 'never said'],
    confidence: 'high',
    ...more,
  })
  // Only the first proposal survives: the second has the same identity, "Elsewhere" is not in the
  // corrected text, the fourth has low confidence and null is no record.
  const requestJson = vi.fn(async () => ({
    actions: [
      propose({}),
      propose({ term: 'claude code' }),
      propose({ term: 'Elsewhere' }),
      propose({ confidence: 'low' }),
      null,
    ],
  }))
  const advisor = new DictationDictionaryAdvisor({ client: { requestJson }, model: 'm', promptCacheScope: 's' })
  const { actions } = await advisor.advise({
    source: 'mobile',
    beforeText: 'I use cloud code daily',
    afterText: 'I use Claude Code daily',
  })
  // "Claude code." is dropped as the term itself and "never said" because it was not dictated. The
  // type falls back to "other".
  expect(actions).toEqual([
    { action: 'add_entry', term: 'Claude Code', aliases: ['cloud code'], type: 'other', confidence: 'high' },
  ])
  // Equal texts end before the client is asked, so the count stays at one.
  await advisor.advise({ beforeText: 'same', afterText: 'same' })
  expect(requestJson).toHaveBeenCalledOnce()
})
