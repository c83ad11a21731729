/*
 * Runs the parsers on text that opens constructs without closing them, and checks that the time
 * stays bounded and that a growing document still parses.
 */
import { expect, test } from 'vitest'
import { repairMermaidSource } from '../pages/mermaid-repair'
import { tokenizeCode } from './code-tokens'
import { latexToUnicodeApproximation } from './latex-approximation'
import { parseMobileMarkdownDocument, parseMobileMarkdownIncremental } from './markdown-document'
import { mobileMarkdownPreviewText } from './markdown-plain-text'
import { STRAY_BEGINNINGS } from './markdown-samples'
import { tokenizeThinkingText } from './thinking-text'

test('no text of stray beginnings takes long', () => {
  const slow: string[] = []
  for (const piece of STRAY_BEGINNINGS) {
    // Rounding up gives at least 40,000 characters whatever the piece: one of 7 characters is
    // repeated 5715 times.
    const text = piece.repeat(Math.ceil(40_000 / piece.length))
    for (const source of [text, `![a](https://${text}`, `a ${text} b.ts`]) {
      const start = performance.now()
      parseMobileMarkdownDocument(source)
      latexToUnicodeApproximation(source)
      repairMermaidSource(source)
      tokenizeThinkingText(source)
      tokenizeCode(source.slice(0, 20_000), 'ts')
      tokenizeCode(source.slice(0, 20_000), 'html')
      // The measured time covers all six calls together, so a failure names the source text and
      // not the function that was slow.
      const took = performance.now() - start
      // Work that grows with the square takes seconds for so much text.
      if (took > 700) slow.push(`${JSON.stringify(source.slice(0, 30))}: ${Math.round(took)} ms`)
    }
  }
  expect(slow).toEqual([])
})

test('an unfinished picture does not stop a stream', () => {
  let document = parseMobileMarkdownIncremental('')
  const text = `![a](https://${'a'.repeat(5000)}`
  // Each pass continues from the document of the one before. The text has 5013 characters, so the
  // last pass ends at 5010.
  for (let end = 0; end <= text.length; end += 10)
    document = parseMobileMarkdownIncremental(text.slice(0, end), document)
  expect(document.blocks).toHaveLength(1)
  expect(mobileMarkdownPreviewText(text)).toContain('aaa')
})
