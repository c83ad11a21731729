/*
 * Checks which markers of code and emphasis tokenizeThinkingText accepts, with stray and escaped
 * ones left in the text, by comparing tokens written as "kind:value".
 */
import { expect, test } from 'vitest'
import { tokenizeThinkingText } from './thinking-text'

test.each([
  ['a `b\nc` d', ['text:a ', 'code:b c', 'text: d']],
  ['`` ` `` \\`x` y', ['code:`', 'text: \\`x` y']],
  ['**a** ** b** ***c***', ['strong:a', 'text: ** b** ***c***']],
  ['\\**a** **b', ['text:\\**a** **b']],
])('the thought %j has its parts', (text, tokens) => {
  expect(tokenizeThinkingText(text).map(({ kind, value }) => `${kind}:${value}`)).toEqual(tokens)
})
