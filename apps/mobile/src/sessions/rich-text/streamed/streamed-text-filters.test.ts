import { expect, test, vi } from 'vitest'
import { createExpandedBlockStore } from '../markdown/expanded-blocks'
import {
  holdStandaloneStopTokenDelta,
  stripInternalWebCitations,
  stripStandaloneModelStopToken,
} from './streamed-text-filters'
import { tokenizeThinkingText } from './thinking-text'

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
  const state = { pending: '', emitted: false }
  expect(pieces.map((piece) => holdStandaloneStopTokenDelta(state, piece)).filter((text) => text !== null)).toEqual(
    shown,
  )
})

test('only a lone stop token goes', () => {
  expect(['\n<|eos|>\n', '<|eos|>x', ' '].map(stripStandaloneModelStopToken)).toEqual(['', '<|eos|>x', ' '])
})

test.each([
  ['a `b\nc` d', ['text:a ', 'code:b c', 'text: d']],
  ['`` ` `` \\`x` y', ['code:`', 'text: \\`x` y']],
  ['**a** ** b** ***c***', ['strong:a', 'text: ** b** ***c***']],
  ['\\**a** **b', ['text:\\**a** **b']],
])('the thought %j has its parts', (text, tokens) => {
  expect(tokenizeThinkingText(text).map(({ kind, value }) => `${kind}:${value}`)).toEqual(tokens)
})

test('the block opened first is forgotten first', () => {
  const onSubscriberError = vi.fn()
  const store = createExpandedBlockStore({ maxEntries: 2, onSubscriberError })
  const told = vi.fn()
  store.subscribe(() => {
    throw new Error('broken')
  })
  const stop = store.subscribe(told)
  for (const key of ['a', 'b', 'b', 'constructor']) store.setExpanded(key, true)
  expect(['a', 'b', 'constructor'].map(store.isExpanded)).toEqual([false, true, true])
  expect([told.mock.calls.length, onSubscriberError.mock.calls.length]).toEqual([3, 3])
  stop()
  store.setExpanded('b', false)
  expect(told).toHaveBeenCalledTimes(3)
})
