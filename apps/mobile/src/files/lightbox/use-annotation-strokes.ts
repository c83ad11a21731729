/*
 * Keeps drawn and undone strokes as two stacks; undo and redo move the last stroke between them.
 */
import { useState } from 'react'
import { type AnnotationStroke, annotationStrokesEqual } from './annotation-strokes'

/** The marks on one picture, with a way back and forth. */
export function useAnnotationStrokes(initial: readonly AnnotationStroke[]) {
  // The argument fills the state on the first render only; later it serves for comparison, so
  // another picture's strokes must come in through reset.
  const [{ strokes, undone }, setState] = useState({ strokes: initial, undone: [] as readonly AnnotationStroke[] })
  return {
    strokes,
    isChanged: !annotationStrokesEqual(strokes, initial),
    // A new stroke empties the redo stack, since the undone ones no longer follow from what is
    // drawn.
    add: (stroke: AnnotationStroke) => setState((state) => ({ strokes: [...state.strokes, stroke], undone: [] })),
    reset: (next: readonly AnnotationStroke[]) => setState({ strokes: next, undone: [] }),
    undo:
      strokes.length > 0
        ? () =>
            setState((state) => ({
              strokes: state.strokes.slice(0, -1),
              undone: [...state.undone, ...state.strokes.slice(-1)],
            }))
        : undefined,
    redo:
      undone.length > 0
        ? () =>
            setState((state) => ({
              strokes: [...state.strokes, ...state.undone.slice(-1)],
              undone: state.undone.slice(0, -1),
            }))
        : undefined,
  }
}
