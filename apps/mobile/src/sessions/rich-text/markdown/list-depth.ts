import type { MobileMarkdownBlock, MobileMarkdownListItem } from './markdown-model'

const MAX_DEPTH = 5
/** A blank more or less before a marker means nothing. */
const STEP = 2

const indents = new WeakMap<MobileMarkdownBlock, number>()

/** Puts an item below the last one that is written further left. `blockAt` gives the blocks before it. */
export function placeListItem(
  item: MobileMarkdownListItem,
  indent: number,
  index: number,
  blockAt: (index: number) => MobileMarkdownBlock | undefined,
): void {
  indents.set(item, indent)
  if (indent < STEP) return
  for (let at = index - 1; at >= 0; at--) {
    const block = blockAt(at)
    if (!block || block.type === 'heading') return
    if (block.type !== 'list_item') continue
    const difference = indent - (indents.get(block) ?? 0)
    if (difference <= -STEP) continue
    const depth = (block.depth ?? 0) + (difference >= STEP ? 1 : 0)
    if (depth > 0) item.depth = Math.min(MAX_DEPTH, depth)
    return
  }
}
