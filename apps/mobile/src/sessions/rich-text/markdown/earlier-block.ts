import type { MobileMarkdownBlock, MobileMarkdownDocument, MobileMarkdownRange } from './markdown-model'

/** The block that started in this line when the text was shorter. */
export function earlierBlock(
  document: MobileMarkdownDocument | undefined,
  line: number,
): MobileMarkdownBlock | undefined {
  if (!document) return undefined
  const { ranges } = document
  let low = 0
  let high = ranges.length
  while (low < high) {
    const middle = (low + high) >> 1
    if ((ranges[middle] as MobileMarkdownRange).startLine < line) low = middle + 1
    else high = middle
  }
  return ranges[low]?.startLine === line ? document.blocks[low] : undefined
}
