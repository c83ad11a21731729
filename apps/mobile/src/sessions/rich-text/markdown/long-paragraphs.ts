import { parseMobileMarkdownInlines } from './markdown-inlines'
import type { MobileMarkdownBlock, MobileMarkdownInline } from './markdown-model'

/** From this length on, a growing paragraph keeps the inlines of its settled beginning. */
export const LONG_PARAGRAPH_LENGTH = 1024

interface SettledPrefix {
  source: string
  safeOffset: number
  /** The inlines of the source up to there. */
  stable: MobileMarkdownInline[]
}

const prefixes = new WeakMap<MobileMarkdownBlock, SettledPrefix>()

/** Words, blanks, and words in "**" or backticks: nothing that text further on could give another meaning. */
const SETTLED =
  /[\p{L}\p{N},，。;；、=+-]+|(\s+)|\*\*(?=\S)[\p{L}\p{N},，。;；、=+ -]*[\p{L}\p{N},，。;；、=+-]\*\*(?!\*)|`[\p{L}\p{N},，。;；、=+ -]+`(?!`)/uy

/** The inlines of a long paragraph, the length of what was taken over, and the function that remembers them for its block. */
export function parseLongParagraph(
  source: string,
  previous: MobileMarkdownBlock | undefined,
): { inlines: MobileMarkdownInline[]; reusedLength: number; keepFor: (block: MobileMarkdownBlock) => void } {
  const known = previous && prefixes.get(previous)
  const old = known && source.startsWith(known.source) ? known : undefined
  const from = old?.safeOffset ?? 0
  let safeOffset = from
  SETTLED.lastIndex = from
  for (let token = SETTLED.exec(source); token; token = SETTLED.exec(source)) {
    if (token[1] !== undefined) safeOffset = SETTLED.lastIndex
  }
  const grown = safeOffset > from ? parseMobileMarkdownInlines(source.slice(from, safeOffset)) : []
  const stable = joinInlines(old?.stable ?? [], grown)
  const rest = parseMobileMarkdownInlines(source.slice(safeOffset))
  return {
    inlines: joinInlines(stable, rest),
    reusedLength: from,
    keepFor: (block) => void prefixes.set(block, { source, safeOffset, stable }),
  }
}

function joinInlines(first: MobileMarkdownInline[], second: MobileMarkdownInline[]): MobileMarkdownInline[] {
  const last = first.at(-1)
  const next = second[0]
  if (last?.type !== 'text' || next?.type !== 'text' || last.marks || next.marks) return [...first, ...second]
  return [...first.slice(0, -1), { type: 'text', text: last.text + next.text }, ...second.slice(1)]
}
