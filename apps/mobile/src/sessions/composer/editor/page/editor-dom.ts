import type { ComposerNode } from '../../document/composer-document'
import type { CaretPosition, SelectionPrefix } from '../../document/document-selection'

/** Gives the caret a place beside a piece where no text stands. */
const GAP = '\u200b'
export const withoutGaps = (text: string) => (text.includes(GAP) ? text.replaceAll(GAP, '') : text)

type Piece = HTMLElement & { composerNode?: ComposerNode }
const isPiece = (node: Node | null): node is Piece => node instanceof HTMLElement && 'composerNode' in node
const isTail = (node: Node | null) => node instanceof HTMLElement && node.dataset.tail !== undefined

/** A slash command is edited as one piece, yet counts as text. */
const isSolid = (node: ComposerNode) => node.type !== 'text' || node.slashCommand !== undefined

function labelOf(node: ComposerNode): string {
  switch (node.type) {
    case 'text':
      return node.text
    case 'pasted-text':
      return node.display
    case 'mention':
      return node.kind === 'dir' ? `${node.label}/` : node.label
    case 'session-link':
      return node.label
    case 'quote':
      return `“${node.quote.text.replace(/\s+/g, ' ').trim().slice(0, 80)}”`
  }
}

function drawPiece(node: ComposerNode): Piece {
  const piece: Piece = document.createElement('span')
  piece.composerNode = node
  piece.contentEditable = 'false'
  piece.className = `piece ${node.type}`
  piece.textContent = labelOf(node)
  return piece
}

/** The document as the page shows it. Whatever comes from outside enters as text. */
export function drawNodes(root: HTMLElement, nodes: readonly ComposerNode[]): void {
  const parts: Node[] = []
  const gap = () => parts.push(document.createTextNode(GAP))
  for (const [at, node] of nodes.entries()) {
    if (!isSolid(node)) {
      parts.push(document.createTextNode(labelOf(node)))
      continue
    }
    const before = nodes[at - 1]
    if (!before || isSolid(before)) gap()
    parts.push(drawPiece(node))
    if (!nodes[at + 1]) gap()
  }
  root.replaceChildren(...parts, drawTail())
}

/** Without it a line break at the end could not be seen. */
function drawTail(): HTMLElement {
  const tail = document.createElement('br')
  tail.dataset.tail = ''
  return tail
}

export function keepTail(root: HTMLElement): void {
  if (!isTail(root.lastChild)) root.append(drawTail())
}

/** The document, read back from what the user made of it. */
export function readNodes(root: HTMLElement): ComposerNode[] {
  const nodes: ComposerNode[] = []
  const addText = (text: string) => {
    const last = nodes.at(-1)
    if (!text) return
    if (last?.type === 'text' && !last.slashCommand) nodes[nodes.length - 1] = { type: 'text', text: last.text + text }
    else nodes.push({ type: 'text', text })
  }
  const visit = (parent: Node) => {
    for (const child of parent.childNodes) {
      if (child.nodeType === Node.TEXT_NODE) addText(withoutGaps(child.nodeValue ?? ''))
      else if (isPiece(child)) nodes.push(child.composerNode as ComposerNode)
      else if (child instanceof HTMLBRElement) addText(isTail(child) ? '' : '\n')
      else {
        // A keyboard that knows nothing of this page makes paragraphs.
        if (nodes.length > 0 && child instanceof HTMLDivElement) addText('\n')
        visit(child)
      }
    }
  }
  visit(root)
  return nodes
}

/** What stands before a point of the page, in characters and pieces. */
export function prefixOf(root: HTMLElement, container: Node, offset: number): SelectionPrefix {
  let textLength = 0
  let atomCount = 0
  let isFound = false
  const count = (node: Node): void => {
    if (isFound) return
    if (node === container && node.nodeType === Node.TEXT_NODE) {
      textLength += withoutGaps((node.nodeValue ?? '').slice(0, offset)).length
      isFound = true
      return
    }
    if (isPiece(node)) {
      if (node.contains(container)) isFound = true
      else if (node.composerNode?.type === 'text') textLength += node.composerNode.text.length
      else atomCount += 1
      return
    }
    if (node.nodeType === Node.TEXT_NODE) textLength += withoutGaps(node.nodeValue ?? '').length
    else if (node instanceof HTMLBRElement && !isTail(node)) textLength += 1
    for (const [at, child] of [...node.childNodes].entries()) {
      if (node === container && at === offset) {
        isFound = true
        return
      }
      count(child)
      if (isFound) return
    }
    if (node === container) isFound = true
  }
  count(root)
  return { textLength, atomCount }
}

/** The point of the page where a caret of the document stands. */
function pointOf(root: HTMLElement, nodes: readonly ComposerNode[], caret: CaretPosition | null): [Node, number] {
  const children = [...root.childNodes].filter(
    (child) => isPiece(child) || (child.nodeType === Node.TEXT_NODE && child.nodeValue !== GAP),
  )
  const { nodeIndex = nodes.length, offset = 0 } = caret ?? {}
  const target = children[nodeIndex]
  const endOf = (node: Node): [Node, number] => [node, node.nodeValue?.length ?? 0]
  if (!target) {
    const last = isTail(root.lastChild) ? root.lastChild?.previousSibling : root.lastChild
    return last?.nodeType === Node.TEXT_NODE ? endOf(last) : [root, 0]
  }
  if (!isPiece(target)) return [target, Math.min(offset, target.nodeValue?.length ?? 0)]
  // In front of a piece, or behind it when the offset leads past it.
  const beside = offset > 0 ? target.nextSibling : target.previousSibling
  if (beside?.nodeType === Node.TEXT_NODE) return offset > 0 ? [beside, 0] : endOf(beside)
  return [root, [...root.childNodes].indexOf(target) + (offset > 0 ? 1 : 0)]
}

export function placeCaret(root: HTMLElement, nodes: readonly ComposerNode[], caret: CaretPosition | null): void {
  getSelection()?.collapse(...pointOf(root, nodes, caret))
}

/** The piece that a step from the caret would run into; null where there is text. */
export function pieceBeside(root: HTMLElement, direction: 'before' | 'after'): Piece | null {
  const selection = getSelection()
  const { anchorNode, anchorOffset = 0 } = selection ?? {}
  if (!selection?.isCollapsed || !anchorNode || !root.contains(anchorNode)) return null
  const sibling = (node: Node | null | undefined) =>
    direction === 'before' ? node?.previousSibling : node?.nextSibling
  let next: Node | null | undefined
  if (anchorNode.nodeType === Node.TEXT_NODE) {
    const text = anchorNode.nodeValue ?? ''
    const between = direction === 'before' ? text.slice(0, anchorOffset) : text.slice(anchorOffset)
    if (withoutGaps(between) !== '') return null
    next = sibling(anchorNode)
  } else next = anchorNode.childNodes[direction === 'before' ? anchorOffset - 1 : anchorOffset]
  while (next?.nodeType === Node.TEXT_NODE && withoutGaps(next.nodeValue ?? '') === '') next = sibling(next)
  return isPiece(next ?? null) ? (next as Piece) : null
}

export const nodeOfPiece = (piece: Piece): ComposerNode => piece.composerNode as ComposerNode
