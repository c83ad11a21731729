import type { ShareTextBlock } from '../layout/shapes'
import { textWidthEm } from '../layout/text-flow'

/** Blocks that are drawn as one text: each but the first begins where the one before it ended. */
export type JoinedText = [ShareTextBlock, ...ShareTextBlock[]]

const endOf = (block: ShareTextBlock) => block.x + textWidthEm(block.lines[0] ?? '', block) * block.fontSize

/** The widths that break the lines are wider than the letters: placed by them, words would stand apart. */
export function joinTextBlocks(blocks: readonly ShareTextBlock[]): JoinedText[] {
  const joined: JoinedText[] = []
  for (const block of blocks) {
    const text = joined.at(-1)
    const last = text?.at(-1)
    const follows =
      last?.lines.length === 1 &&
      block.lines.length === 1 &&
      last.y === block.y &&
      last.fontSize === block.fontSize &&
      Math.abs(endOf(last) - block.x) < 0.01
    if (text && follows) text.push(block)
    else joined.push([block])
  }
  return joined
}
