/*
 * Cuts a list of nodes at a point and joins two lists again, in new arrays so that the given ones
 * stay as they are. A point counts the characters and the non-text nodes before it and names no
 * index, so it still holds after neighbouring texts have merged.
 */
import type { ComposerNode } from '../../document/composer-document'
import type { CaretPosition, SelectionPrefix } from '../../document/document-selection'

type Nodes = readonly ComposerNode[]

const prefixLength = (nodes: Nodes): SelectionPrefix => ({
  textLength: nodes.reduce((sum, node) => sum + (node.type === 'text' ? node.text.length : 0), 0),
  atomCount: nodes.filter((node) => node.type !== 'text').length,
})

/** A point of the page as one of the document: the text behind so many characters and pieces. */
export function caretAt(nodes: Nodes, { textLength, atomCount }: SelectionPrefix): CaretPosition {
  let text = textLength
  let atoms = atomCount
  // With a text `ab` and then a piece, two characters and no piece stop at index 0, offset 2; two
  // characters and one piece go on to index 2, the end.
  for (const [nodeIndex, node] of nodes.entries()) {
    if (node.type !== 'text') {
      if (atoms === 0) return { nodeIndex, offset: 0 }
      atoms -= 1
    } else if (text < node.text.length || (text === node.text.length && atoms === 0)) return { nodeIndex, offset: text }
    else text -= node.text.length
  }
  return { nodeIndex: nodes.length, offset: 0 }
}

export function cutNodes(nodes: Nodes, point: SelectionPrefix): { before: ComposerNode[]; after: ComposerNode[] } {
  const before: ComposerNode[] = []
  const after: ComposerNode[] = []
  let text = point.textLength
  let atoms = point.atomCount
  for (const node of nodes) {
    if (node.type !== 'text') {
      const side = atoms > 0 ? before : after
      side.push(node)
      atoms -= 1
      continue
    }
    if (text >= node.text.length) before.push(node)
    else if (text <= 0) after.push(node)
    else {
      // Both halves are built from the text alone, so a slash command cut in the middle becomes
      // plain text.
      before.push({ type: 'text', text: node.text.slice(0, text) })
      after.push({ type: 'text', text: node.text.slice(text) })
    }
    // Drops below zero once the cut is passed, which sends later texts to `after`.
    text -= node.text.length
  }
  return { before, after }
}

/** Two texts as one, with the caret between them; null for the end. */
export function joinNodes(before: Nodes, after: Nodes): { nodes: ComposerNode[]; caret: CaretPosition | null } {
  const nodes: ComposerNode[] = []
  for (const node of [...before, ...after]) {
    const last = nodes.at(-1)
    if (node.type === 'text' && last?.type === 'text' && !node.slashCommand && !last.slashCommand)
      nodes[nodes.length - 1] = { type: 'text', text: last.text + node.text }
    else nodes.push(node)
  }
  // Measured on `before` as it was, then looked up in the merged list.
  return { nodes, caret: after.length > 0 ? caretAt(nodes, prefixLength(before)) : null }
}
