/*
 * Translates between offsets in the projected text, where each piece counts with its full length,
 * and two other ways to name a point: a node with an offset in it, and the amounts of text and
 * pieces before it.
 */
import { type ComposerDocument, composerNodeProjectedText } from './composer-document'
import type { AtomRange } from './document-editing'

/** Offsets into the projected text. */
export interface ComposerSelection {
  start: number
  end: number
  atomRange?: AtomRange
}
/** A point, told by what stands before it. */
export interface SelectionPrefix {
  textLength: number
  atomCount: number
}
export interface CaretPosition {
  nodeIndex: number
  offset: number
}

export function composerCaretPosition({ nodes }: ComposerDocument, offset: number): CaretPosition {
  let left = Math.max(0, offset)
  for (const [nodeIndex, node] of nodes.entries()) {
    const { length } = composerNodeProjectedText(node)
    if (left < length || (node.type === 'text' && left === length)) return { nodeIndex, offset: left }
    left -= length
  }
  return { nodeIndex: nodes.length, offset: 0 }
}

/** Null for a point that the document doesn't have. */
export function composerSelectionOffset({ nodes }: ComposerDocument, prefix: SelectionPrefix): number | null {
  const texts = nodes.filter((node) => node.type === 'text')
  const atoms = nodes.filter((node) => node.type !== 'text')
  const textLength = texts.reduce((sum, node) => sum + composerNodeProjectedText(node).length, 0)
  if (prefix.atomCount > atoms.length || prefix.textLength > textLength) return null
  return atoms
    .slice(0, prefix.atomCount)
    .reduce((sum, node) => sum + composerNodeProjectedText(node).length, prefix.textLength)
}
