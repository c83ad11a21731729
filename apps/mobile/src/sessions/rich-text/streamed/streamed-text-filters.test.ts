/*
 * Feeds whole texts and streamed pieces to the filters for citations and stop tokens. Unfinished
 * citations are hidden, while a stop token goes only when nothing else stands in the text.
 */
import { expect, test } from 'vitest'
import {
  holdStandaloneStopTokenDelta,
  stripInternalWebCitations,
  stripStandaloneModelStopToken,
} from './streamed-text-filters'

const START = '\ue200cite\ue202'

test.each([
  [`a ${START}ref\ue201b`, 'a b'],
  [`a${START}re`, 'a'],
  ['a\ue200', 'a'],
  ['a\ue200b', 'a\ue200b'],
  [`${START}x\ue201\n<|eos|>\n`, ''],
  ['<|eos|> word', '<|eos|> word'],
])('%j shows as %j', (text, shown) => {
  expect(stripInternalWebCitations(text)).toBe(shown)
})

test.each([
  [['\ue200', 'cite', '\ue202', 'ref\ue201', 'word'], ['word']],
  [['  <|im_', 'end|>'], []],
  [
    ['word', '<|eot_id|>'],
    ['word', '<|eot_id|>'],
  ],
  [['<|im_', 'portant'], ['<|im_portant']],
])('the pieces %j show as %j', (pieces, shown) => {
  // One state runs through all pieces of a case, and null means that nothing can be shown yet:
  // '<|im_' waits until 'portant' proves it to be no token, then both appear as one.
  const state = { pending: '', emitted: false }
  expect(pieces.map((piece) => holdStandaloneStopTokenDelta(state, piece)).filter((text) => text !== null)).toEqual(
    shown,
  )
})

test('only a lone stop token goes', () => {
  expect(['\n<|eos|>\n', '<|eos|>x', ' '].map(stripStandaloneModelStopToken)).toEqual(['', '<|eos|>x', ' '])
})
