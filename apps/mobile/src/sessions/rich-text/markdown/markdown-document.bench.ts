import { marked } from 'marked'
import { expect, it } from 'vitest'
import { reportFigure } from '../../../../testing/figures'
import { appendMobileMarkdown, parseMobileMarkdownDocument, parseMobileMarkdownIncremental } from './markdown-document'
import type { MobileMarkdownDocument } from './markdown-model'
import { MARKDOWN_SAMPLE, STRAY_BEGINNINGS } from './markdown-samples'

/*
 * What one more piece of an answer costs after 5 KB and after 100 KB, and what a whole text costs against `marked`, the
 * fastest parser in common use. Sizes take turns, so that a busy machine slows both.
 */

const SMALL = 5_000
const LARGE = 100_000
const PIECE = 12

const repeated = (text: string, length: number) => text.repeat(Math.ceil(length / text.length)).slice(0, length)
const CODE_LINES = MARKDOWN_SAMPLE.replaceAll('`', "'")
const texts = {
  'mixed prose': (length: number) => repeated(MARKDOWN_SAMPLE, length),
  'one code block': (length: number) => repeated(`\`\`\`ts\n${repeated(CODE_LINES, length)}`, length),
}

const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] as number

function timeOf(work: () => void): number {
  const start = performance.now()
  work()
  return (performance.now() - start) * 1000
}

/** How the next document is asked for. */
type Append = (document: MobileMarkdownDocument, whole: string, piece: string) => MobileMarkdownDocument
const ways: Record<string, Append> = {
  'addition given': (document, _, piece) => appendMobileMarkdown(document, piece),
  'whole text given': (document, whole) => parseMobileMarkdownIncremental(whole, document),
}

for (const [name, textOf] of Object.entries(texts)) {
  for (const [way, append] of Object.entries(ways)) {
    it(`${name}, ${way}`, () => {
      // The same words follow both lengths: the end of the small text is a whole number of samples before the large one's.
      const period = MARKDOWN_SAMPLE.length
      const sizes = [SMALL, SMALL + period * Math.round((LARGE - SMALL) / period)]
      const pushes = Math.floor(period / PIECE)
      const text = textOf((sizes[1] as number) + period)
      const starts = sizes.map((size) => parseMobileMarkdownIncremental(text.slice(0, size)))
      // Every text stands for itself in memory, as one that comes from elsewhere does.
      const pieces = sizes.map((size) =>
        Array.from({ length: pushes }, (_, push) => {
          const end = size + (push + 1) * PIECE
          return {
            whole: JSON.parse(JSON.stringify(text.slice(0, end))) as string,
            piece: text.slice(end - PIECE, end),
          }
        }),
      )
      const times: [number[], number[]] = [[], []]
      let documents: MobileMarkdownDocument[] = []
      for (let round = 0; round < 60; round++) {
        documents = starts.map((start, index) => {
          let document = start
          const time = timeOf(() => {
            for (const { whole, piece } of pieces[index] ?? []) document = append(document, whole, piece)
          })
          if (round >= 10) times[index as 0 | 1].push(time / pushes)
          return document
        })
      }
      const [small, large] = times.map(median) as [number, number]
      console.log(`append, ${name}, ${way}: ${small.toFixed(1)} µs after 5 KB, ${large.toFixed(1)} µs after 100 KB`)
      reportFigure({
        name: `markdown, ${name}: an append after 100 KB against one after 5 KB, ${way}`,
        value: large / small,
        unit: '×',
        goal: '≤ 2',
      })
      const streamed = documents[1] as MobileMarkdownDocument
      expect(streamed.blocks).toEqual(parseMobileMarkdownDocument(streamed.source, { sourceIsNormalized: true }).blocks)
    })
  }

  it(`${name}, parsed at once`, () => {
    const text = textOf(LARGE)
    const ours: number[] = []
    const theirs: number[] = []
    for (let round = 0; round < 60; round++) {
      const own = timeOf(() => parseMobileMarkdownDocument(text))
      const other = timeOf(() => marked.lexer(text))
      if (round >= 10) {
        ours.push(own)
        theirs.push(other)
      }
    }
    const [own, other] = [median(ours), median(theirs)]
    console.log(`100 KB at once, ${name}: ${(own / 1000).toFixed(2)} ms, marked ${(other / 1000).toFixed(2)} ms`)
    reportFigure({
      name: `markdown, ${name}: 100 KB at once against marked`,
      value: own / other,
      unit: '×',
      goal: '≤ 2',
    })
  })
}

it('hostile texts', () => {
  const slowest = STRAY_BEGINNINGS.map((piece) => {
    const text = repeated(piece, 4_000)
    const runs = Array.from({ length: 5 }, () => timeOf(() => parseMobileMarkdownDocument(text)))
    return median(runs) / 1000
  })
  const name = 'markdown: the slowest hostile text of 4,000 characters'
  reportFigure({ name, value: Math.max(...slowest), unit: 'ms', goal: '≤ 16.7' })
})
