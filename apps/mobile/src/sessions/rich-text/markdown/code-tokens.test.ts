/*
 * Checks that the tokenizer finds the expected kinds, that the joined texts give back the code,
 * and that growing code cut with the help of its earlier tokens equals the same code cut at once.
 * The last is tried on random sequences, which the fixed seed makes the same in each run.
 */
import { seededRandom } from 'tamber-shared/seeded-random'
import { expect, test } from 'vitest'
import { CODE_HIGHLIGHT_LIMITS, type TokenizedCode, tokenizeCode } from './code-tokens'

test.each([
  ['ts', 'const a = b.c(0x1F) // d', 'keyword:const function:c number:0x1F comment:// d'],
  ['PY', "def f(x): # n\n  return 'a\\'b'", "keyword:def function:f comment:# n keyword:return string:'a\\'b'"],
  ['json', '{"a": [1, true, "b"]}', 'property:"a" number:1 keyword:true string:"b"'],
  ['sql', 'SELECT a -- b', 'keyword:SELECT comment:-- b'],
  ['css', '.a { color: red }', 'property:color'],
  ['html', '<a href="b">c</a>', 'keyword:a property:href string:"b" keyword:a'],
  ['constructor', 'x "y"', 'string:"y"'],
])('%s code has its colours', (language, code, tokens) => {
  const all = tokenizeCode(code, language)
  expect(all.flatMap(({ kind, text }) => (kind === 'plain' ? [] : [`${kind}:${text}`])).join(' ')).toBe(tokens)
  expect(all.map(({ text }) => text).join('')).toBe(code)
})

test('long code stays whole', () => {
  // The first code has 8,000 characters but would need 4,000 tokens; the second has 24,000
  // characters and is over the limit for the source.
  for (const code of ['"a" '.repeat(2_000), '"a" '.repeat(6_000)]) {
    const tokens = tokenizeCode(code, 'ts')
    expect(tokens.length).toBeLessThanOrEqual(CODE_HIGHLIGHT_LIMITS.maxTokens)
    expect(tokens.map(({ text }) => text).join('')).toBe(code)
  }
})

/**
 * Pieces that open, close or break off something, so that a later one can change what the earlier
 * ones mean.
 */
const PARTS = [
  '"',
  "'",
  '`',
  '/*',
  '*/',
  '//',
  '#',
  '\\',
  '"""',
  '<!--',
  '-->',
  '<a',
  ' b=',
  'const',
  ' f',
  '(',
  ':',
  '.',
  '7',
  '\n',
  ' '.repeat(9),
]
test('code that is being written has at each moment the colours that it has when read at once', () => {
  const random = seededRandom(7)
  for (const language of ['ts', 'py', 'json', 'css', 'html', 'sql', '']) {
    let written: TokenizedCode = { text: '', tokens: [] }
    for (let piece = 0; piece < 400; piece++) {
      const text = written.text + PARTS[Math.floor(random() * PARTS.length)]
      const tokens = tokenizeCode(text, language, written)
      expect(tokens, JSON.stringify(text)).toEqual(tokenizeCode(text, language))
      written = { text, tokens }
    }
  }
  // Here the token must be the same object, not just an equal one. It lies far enough from the end
  // of the 240 characters to be kept.
  const text = 'const a = 1\n'.repeat(20)
  const tokens = tokenizeCode(text, 'ts')
  expect(tokenizeCode(`${text}let`, 'ts', { text, tokens })[0]).toBe(tokens[0])
})
