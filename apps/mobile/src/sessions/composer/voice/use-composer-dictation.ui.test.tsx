/*
 * Runs the composer's dictation hook on a hand-made draft and checks where the caret stands after
 * each change. The mocked useDictation keeps the field that the hook hands over, and the test
 * calls that field's target itself, so no speech engine takes part. Text and caret are two
 * variables that the fake draft and the helpers share, and `shown` prints them as one string with
 * a bar at the caret.
 */
import { renderHook } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type { DictationField } from '@/voice/dictation'
import {
  type ComposerDocument,
  composerDocumentProjectedText,
  textComposerDocument,
} from '../document/composer-document'
import type { SessionDraft } from '../drafts/session-draft'
import { useComposerDictation } from './use-composer-dictation'

/**
 * The mock is lifted above the imports, so the object that it writes to has to be lifted too.
 */
const spoken = vi.hoisted(() => ({ field: null as unknown }))
vi.mock('@/voice/use-dictation', () => ({
  useDictation(field: unknown) {
    spoken.field = field
  },
}))

/** A field as the user sees it: a text with a caret. */
function openField(text: string) {
  let document = textComposerDocument(text)
  let caret = text.length
  const draft = {
    current: () => document,
    take(next: ComposerDocument) {
      document = next
    },
    source: { subscribe: () => () => undefined },
    field: {
      current: {
        getSelection: () => ({ start: caret, end: caret, atomRange: { start: 0, end: 0 } }),
        applyDictation(_next: ComposerDocument, offset: number) {
          caret = offset
        },
      },
    },
  }
  renderHook(() => useComposerDictation({ scope: 'task', deviceId: 'desk', draft: draft as unknown as SessionDraft }))
  const { target, selection } = spoken.field as DictationField
  selection()
  return {
    // Replaces a range of the present text: with 'Hi water', hear(3, 8, 'water the') sends 'Hi
    // water the' and proposes the caret at 12.
    hear(start: number, end: number, words: string) {
      const before = composerDocumentProjectedText(document)
      const after = before.slice(0, start) + words + before.slice(end)
      const at = start + words.length
      target.onDraftChanged(after, { start: at, end: at }, { start, end, text: words })
    },
    type(at: number, letter: string) {
      const before = composerDocumentProjectedText(document)
      document = textComposerDocument(before.slice(0, at) + letter + before.slice(at))
      caret = at + letter.length
    },
    moveTo(at: number) {
      caret = at
    },
    shown: () => {
      const now = composerDocumentProjectedText(document)
      return `${now.slice(0, caret)}|${now.slice(caret)}`
    },
  }
}

test('the caret follows the words until the user takes it, and then keeps its place among them', () => {
  const field = openField('Hi ')
  field.hear(3, 3, 'water')
  field.hear(3, 8, 'water the')
  expect(field.shown()).toBe('Hi water the|')
  field.type(12, '!')
  field.hear(3, 12, 'Water th')
  field.hear(3, 11, 'Water the roses')
  expect(field.shown()).toBe('Hi Water the roses!|')
  // Offset 9 lies before 'the'; the longer sentence then replaces 3 to 18, and the caret stays at
  // 9, now behind 'Please'.
  field.moveTo(9)
  field.hear(3, 18, 'Please water all roses')
  expect(field.shown()).toBe('Hi Please| water all roses!')
})
