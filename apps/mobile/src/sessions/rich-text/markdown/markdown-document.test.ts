/*
 * Checks that a document grown piece by piece equals the one parsed at once, that finished blocks
 * keep their identity, and that an open last block is recognized. The first check runs on random
 * texts from numbered seeds, so a failure can be repeated from the seed in its message.
 */
import { seededRandom } from 'tamber-shared/seeded-random'
import { expect, it } from 'vitest'
import { growText } from '@/lib/grown-text'
import {
  appendMobileMarkdown,
  endsInOpenBlock,
  parseMobileMarkdownDocument,
  parseMobileMarkdownIncremental,
} from './markdown-document'
import type { MobileMarkdownDocument } from './markdown-model'
import { MARKDOWN_SAMPLE } from './markdown-samples'

/**
 * Leaves out the figures on reuse, which rightly differ between a grown document and one parsed at
 * once.
 */
const shown = ({ source, blocks, ranges, checkpoints }: MobileMarkdownDocument) => ({
  source,
  blocks,
  ranges,
  checkpoints,
})

/**
 * Mostly markers and halves of markers, so that random rows of them open, close and break
 * constructs. Some are there for the characters alone, such as half a surrogate pair or names that
 * plain objects inherit.
 */
const FRAGMENTS = [
  '```',
  '``',
  '`',
  '~~~\n',
  '\n',
  '\n\n',
  '\r\n',
  '\r',
  '$$',
  '$$\n',
  '$',
  '\\(',
  '\\)',
  '\\[',
  '\\]',
  '\\',
  '**',
  '*',
  '_',
  '~~',
  '- ',
  '1. ',
  '7. ',
  '# ',
  '===\n',
  '> ',
  '---',
  '|',
  '| a | b |\n',
  '|---|---|\n',
  '<!--',
  '-->',
  '<div>',
  '<br>',
  '[a](',
  ')',
  '![',
  '](',
  'https://a.b/c',
  'src/a.ts:3',
  'C:\\x\\y.txt',
  ' ',
  '    ',
  'word ',
  '中文，',
  '__proto__',
  'constructor',
  '\u{1f600}',
  '\ud83d',
  '\0',
]

it('gives the same tree however the text arrives', () => {
  for (let seed = 1; seed <= 1500; seed++) {
    const random = seededRandom(seed)
    let text = ''
    // Every third seed damages a stretch of the sample instead, putting a fragment in place of two
    // characters, four times over.
    if (seed % 3 === 0) {
      const from = Math.floor(random() * MARKDOWN_SAMPLE.length)
      text = MARKDOWN_SAMPLE.slice(from, from + 500)
      for (let change = 0; change < 4; change++) {
        const at = Math.floor(random() * text.length)
        text = text.slice(0, at) + FRAGMENTS[Math.floor(random() * FRAGMENTS.length)] + text.slice(at + 2)
      }
    } else for (let count = 0; count < 25; count++) text += FRAGMENTS[Math.floor(random() * FRAGMENTS.length)]

    let streamed = parseMobileMarkdownIncremental('')
    let grown = ''
    for (let at = 0; at < text.length; ) {
      // Pieces of 1 to 9 characters, which can cut through a marker, a "\r\n" or a surrogate pair.
      const next = Math.min(text.length, at + 1 + Math.floor(random() * 9))
      const piece = text.slice(at, next)
      grown = growText(grown, piece)
      // Odd seeds hand over the whole text, even ones just the addition.
      streamed = seed % 2 ? parseMobileMarkdownIncremental(grown, streamed) : appendMobileMarkdown(streamed, piece)
      at = next
    }
    expect(shown(streamed), `seed ${seed}: ${JSON.stringify(text)}`).toEqual(shown(parseMobileMarkdownDocument(text)))
  }
})

it('keeps finished blocks as they are while the text grows', () => {
  let document = parseMobileMarkdownIncremental('')
  const text = MARKDOWN_SAMPLE.repeat(3)
  for (let end = 0; end < text.length; end += 7) {
    const next = parseMobileMarkdownIncremental(text.slice(0, end), document)
    // The last two blocks may still change with the next piece; those before them must be the same
    // objects, not merely equal.
    const finished = Math.max(0, document.blocks.length - 2)
    expect(next.blocks.slice(0, finished).every((block, index) => block === document.blocks[index])).toBe(true)
    document = next
  }
})

it.each([
  ['```mermaid\nA --> B', true],
  ['```mermaid\nA --> B\n```\n', false],
  ['$$\nx^2', true],
  ['$$\nx^2\n$$\nSo', false],
  ['So', false],
])('%j has a block that still waits for its end: %s', (text, isOpen) => {
  // The last character arrives on its own, so the state comes from an append. In the second case
  // that is the newline which settles the closing fence.
  const grown = parseMobileMarkdownIncremental(text, parseMobileMarkdownIncremental(text.slice(0, -1)))
  expect(endsInOpenBlock(grown)).toBe(isOpen)
})
