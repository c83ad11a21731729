/*
 * Times the Markdown parser and reports the results as figures with a goal beside each. The main
 * cases grow a short and a long document by the same small pieces and compare the cost of one
 * append, for prose and for a single code block, and through both ways of asking for the next
 * document. Further cases set a whole parse against `marked`, resume with an equal but separate
 * string, and look for the slowest of many awkward repeated beginnings. The one assertion in here
 * checks the grown blocks against a parse at once.
 */
import { marked } from 'marked'
import { expect, it } from 'vitest'
import { growText } from '@/lib/grown-text'
import { median, reportFigure } from '../../../../testing/figures'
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
/** So many rounds until a busy machine, too, has compiled what it runs. */
const WARM_UP = 200
const ROUNDS = 50

/**
 * Repeats once more than fits and cuts the rest: a sample of 1,500 characters is taken 4 times for
 * 5,000 and loses the last 1,000.
 */
const repeated = (text: string, length: number) => text.repeat(Math.ceil(length / text.length)).slice(0, length)
/**
 * Without backticks no line of the sample can close the fence, so the text stays one open code
 * block at each length.
 */
const CODE_LINES = MARKDOWN_SAMPLE.replaceAll('`', "'")
const texts = {
  'mixed prose': (length: number) => repeated(MARKDOWN_SAMPLE, length),
  'one code block': (length: number) => repeated(`\`\`\`ts\n${repeated(CODE_LINES, length)}`, length),
}

/**
 * In microseconds: `performance.now()` counts milliseconds.
 */
function timeOf(work: () => void): number {
  const start = performance.now()
  work()
  return (performance.now() - start) * 1000
}

/** How the next document is asked for: with the piece, or with the text that the conversation has put it to. */
type Append = (document: MobileMarkdownDocument, whole: string, piece: string) => MobileMarkdownDocument
/**
 * The first way is told what was added; the second has to find it by comparing the whole text with
 * the one before.
 */
const ways: Record<string, Append> = {
  'addition given': (document, _, piece) => appendMobileMarkdown(document, piece),
  'as the conversation grows it': (document, whole) => parseMobileMarkdownIncremental(whole, document),
}

for (const [name, textOf] of Object.entries(texts)) {
  for (const [way, append] of Object.entries(ways)) {
    it(`${name}, ${way}`, () => {
      // The same words follow both lengths: the end of the small text is a whole number of samples before the large one's.
      const period = MARKDOWN_SAMPLE.length
      // With a period of 3,000 the distance of 95,000 is rounded to 32 periods, so the large size
      // becomes 101,000 and is cut at the same place in the sample.
      const sizes = [SMALL, SMALL + period * Math.round((LARGE - SMALL) / period)]
      // Rounded down, so the pieces stay within the one period that `text` has beyond the large
      // size.
      const pushes = Math.floor(period / PIECE)
      const text = textOf((sizes[1] as number) + period)
      const beginnings = sizes.map((size) => text.slice(0, size))
      // Built once, outside the timing. Each round goes on from these again, so the texts do not
      // get longer from round to round.
      const starts = beginnings.map((beginning) => parseMobileMarkdownIncremental(beginning))
      const pieces = sizes.map((size) =>
        Array.from({ length: pushes }, (_, push) => text.slice(size + push * PIECE, size + (push + 1) * PIECE)),
      )
      const times: [number[], number[]] = [[], []]
      let documents: MobileMarkdownDocument[] = []
      for (let round = 0; round < WARM_UP + ROUNDS; round++) {
        documents = starts.map((start, index) => {
          let document = start
          let whole = beginnings[index] as string
          const time = timeOf(() => {
            for (const piece of pieces[index] ?? []) {
              // Joining the strings is part of the measured time, in both ways alike.
              whole = growText(whole, piece)
              document = append(document, whole, piece)
            }
          })
          // One figure per round, the mean cost of a single piece; the rounds before are thrown
          // away.
          if (round >= WARM_UP) times[index as 0 | 1].push(time / pushes)
          return document
        })
      }
      const [small, large] = times.map(median) as [number, number]
      console.log(`append, ${name}, ${way}: ${small.toFixed(1)} µs after 5 KB, ${large.toFixed(1)} µs after 100 KB`)
      // The figure is a ratio: 30 µs against 24 µs gives 1.25, and a value near 1 means that the
      // length before hardly matters.
      reportFigure({
        name: `markdown, ${name}: an append after 100 KB against one after 5 KB, ${way}`,
        value: large / small,
        unit: '×',
        goal: '≤ 2',
      })
      const streamed = documents[1] as MobileMarkdownDocument
      // `source` has its formulas and line ends rewritten already, so they must not be normalized
      // a second time.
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
      // The first 10 of the 60 rounds only warm up both parsers.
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

it('a whole text from elsewhere, as after a lost connection', () => {
  const text = texts['mixed prose'](LARGE + PIECE)
  const start = parseMobileMarkdownIncremental(text.slice(0, LARGE))
  const runs = Array.from({ length: 200 }, () => {
    // Makes a new string with the same characters, so that the comparison cannot end early because
    // both are one object. This happens before the clock starts.
    const whole = JSON.parse(JSON.stringify(text)) as string
    return timeOf(() => parseMobileMarkdownIncremental(whole, start))
  })
  console.log(`a text of 100 KB that has to be compared with the one before: ${median(runs).toFixed(1)} µs`)
})

it('hostile texts', () => {
  const slowest = STRAY_BEGINNINGS.map((piece) => {
    const text = repeated(piece, 4_000)
    const runs = Array.from({ length: 5 }, () => timeOf(() => parseMobileMarkdownDocument(text)))
    return median(runs) / 1000
  })
  const name = 'markdown: the slowest hostile text of 4,000 characters'
  // The worst piece counts, not the average, and each enters with the median of its 5 runs.
  reportFigure({ name, value: Math.max(...slowest), unit: 'ms', goal: '≤ 16.7' })
})
