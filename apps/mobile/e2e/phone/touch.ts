/*
 * Finds the touched view by walking the tree from front to back, children before their parent.
 */
import { type Frame, isScrollView, isText, type ViewNode } from './view-tree'

/** What a finger at this place touches: the view drawn last that takes touches there. */
export function viewAt(
  views: readonly ViewNode[],
  x: number,
  y: number,
  frameOf: (node: ViewNode) => Frame,
): ViewNode | null {
  const drawnAfter = (node: ViewNode) => Number(node.props.zIndex ?? 0)
  // The sort is stable, so among siblings with equal zIndex the later one stays in front.
  const lastFirst = views.toReversed().sort((a, b) => drawnAfter(b) - drawnAfter(a))
  for (const node of lastFirst) {
    const { pointerEvents, display, overflow } = node.props
    if (pointerEvents === 'none' || display === 'none') continue
    const { left, top, width, height } = frameOf(node)
    const isInside = x >= left && x < left + width && y >= top && y < top + height
    // Only clipping views are skipped here; children of others may stick out and still be touched.
    if (!isInside && (isScrollView(node) || overflow === 'hidden')) continue
    const child = pointerEvents === 'box-only' || isText(node) ? null : viewAt(node.children, x, y, frameOf)
    if (child) return child
    if (isInside && pointerEvents !== 'box-none') return node
  }
  return null
}
