/*
 * Counts a word page by page, keeps one entry per passage in `places` and reports progress through
 * `tell` after each page with a hit. `find` fills the list and `step` walks round it, both moving
 * the page list along.
 */
import type { PDFDocumentProxy } from 'pdfjs-dist'
import type { PageList } from './page-list'

interface SearchNews {
  query: string
  found: number
  at: number
  isDone: boolean
}

/**
 * Passages don't overlap: "aaa" holds "aa" once. The word must not be empty, which `find` rules
 * out.
 */
const countOf = (text: string, word: string) => text.split(word).length - 1

/** Looks for a word on all pages, from the one in sight on, and shows the first place at once. */
export function createSearch(pdf: PDFDocumentProxy, list: PageList, tell: (news: SearchNews) => void) {
  const texts = new Map<number, string>()
  let run = 0
  let query = ''
  /** One entry for each passage: its page. */
  let places: number[] = []
  let at = 0
  let isDone = true

  async function textOf(number: number): Promise<string> {
    const known = texts.get(number)
    if (known !== undefined) return known
    const { items } = await (await pdf.getPage(number)).getTextContent()
    const text = items.map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : '')).join('')
    texts.set(number, text.toLowerCase())
    return text.toLowerCase()
  }
  const say = () => tell({ query, found: places.length, at: places.length > 0 ? at + 1 : 0, isDone })

  return {
    async find(wanted: string): Promise<void> {
      // A newer search raises `run`, and the older one stops after its next await without touching
      // the new results.
      const own = ++run
      query = wanted
      places = []
      at = 0
      isDone = wanted === ''
      list.markText(wanted)
      if (isDone) return say()
      const start = list.current()
      for (let step = 0; step < pdf.numPages; step++) {
        // Starting at page 3 of 5 the order is 3, 4, 5, 1, 2, and `places` keeps that order.
        const number = ((start - 1 + step) % pdf.numPages) + 1
        const count = countOf(await textOf(number), wanted.toLowerCase())
        if (own !== run) return
        if (count === 0) continue
        const isFirst = places.length === 0
        places.push(...Array<number>(count).fill(number))
        if (isFirst) list.show(number)
        say()
      }
      isDone = true
      say()
    },
    step(by: 1 | -1): void {
      if (places.length === 0) return
      // Adding the length keeps the remainder from going negative: from 0 back by one among 5
      // gives 4.
      at = (at + by + places.length) % places.length
      list.show(places[at] as number)
      say()
    },
  }
}
