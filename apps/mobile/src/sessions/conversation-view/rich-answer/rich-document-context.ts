import { createContext, type ReactNode, useContext } from 'react'
import type { TextStyle } from 'react-native'
import type { RichDocumentSnapshot, RichNode } from '../../rich-text/rich-answers/rich-answer-nodes'
import type { RichPalette } from '../../rich-text/rich-answers/rich-answer-style'
import type { RichValue, RichValues } from '../../rich-text/rich-answers/rich-answer-values'

/** The interactive answer around a node. */
export interface RichDocument {
  snapshot: RichDocumentSnapshot
  /** As defaults, choices and computations have it now. */
  values: RichValues
  palette: RichPalette
  width: number
  complete: boolean
  stateKey: string
  choose(values: Iterable<readonly [string, RichValue]>): void
  /** Draws a part that stands inside another one, in the text style of that one. */
  renderNode(id: string, inherited: TextStyle): ReactNode
}
export const RichDocumentContext = createContext<RichDocument | null>(null)

export function useRichDocument(): RichDocument {
  const document = useContext(RichDocumentContext)
  if (!document) throw new Error('A part of a rich answer needs the answer around it')
  return document
}

export interface RichNodeProps {
  node: RichNode
}
