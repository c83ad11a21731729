/*
 * Checks `keepTyped` with a table of drafts that change in the app while somebody is typing. Rows
 * are plain strings: they are turned into nodes for the call, and the result is turned back into a
 * string, with `|` for the caret, to be compared.
 */
import { expect, it } from 'vitest'
import type { ComposerNode } from '../../document/composer-document'
import { keepTyped } from './keep-typed'

/** Curly brackets hold a piece. */
const nodes = (text: string): ComposerNode[] =>
  text
    .split(/(\{.*?\})/)
    .filter(Boolean)
    .map((part) => (part.startsWith('{') ? { type: 'quote', quote: { text: part } } : { type: 'text', text: part }))
const words = (kept: ComposerNode[] | undefined) =>
  kept?.map((node) => (node.type === 'quote' ? node.quote.text : 'text' in node ? node.text : '')).join('')

// In the row `fin|`, the typed change removes unit 3 of `fine`. `stored ` has put 7 units in
// front, so the cut moves to 10 and `stored fin|` remains.
it.each([
  ['nothing was typed', 'a', 'a|', 'stored a', undefined],
  ['a stored draft comes late', '', 'he|', 'stored ', 'stored he|'],
  ['a stored draft has taken in the first letters', 'he', 'hell|', 'stored\n\nhe', 'stored\n\nhell|'],
  ['a quote comes behind the text', 'say', 'say it|', 'say{quote}', 'say{quote} it|'],
  ['a quote comes while the middle grows', 'one three', 'one two |three', 'one three{quote}', 'one two |three{quote}'],
  ['a letter was taken back', 'fine', 'fin|', 'stored fine', 'stored fin|'],
  ['the text was sent', 'sent', 'sent, next|', '', ', next|'],
  ['the sent text was written over', 'sent', 'next|', '', 'next|'],
  ['a piece was put in', 'see ', 'see {quote}|', 'stored see ', 'stored see {quote}|'],
  ['one face became another', '😀', '😁|', 'stored 😀', 'stored 😁|'],
])('%s', (_, known, shown, given, expected) => {
  const [before = '', after = ''] = shown.split('|')
  const kept = keepTyped({
    known: nodes(known),
    shown: { before: nodes(before), after: nodes(after) },
    given: nodes(given),
  })
  // `undefined` stands for the null that means nothing was typed.
  expect(kept ? `${words(kept.before)}|${words(kept.after)}` : undefined).toBe(expected)
})
