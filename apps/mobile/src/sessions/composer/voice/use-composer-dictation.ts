import { useMemo, useRef } from 'react'
import type { DictationField } from '@/voice/dictation'
import { followReplacement } from '@/voice/run/voice-placing'
import { type DictationControl, useDictation } from '@/voice/use-dictation'
import { type ComposerDocument, composerDocumentProjectedText } from '../document/composer-document'
import { reconcileComposerVoiceDraft } from '../document/document-editing'
import type { ComposerSelection } from '../document/document-selection'
import type { SessionDraft } from '../drafts/session-draft'
import { useComposerVoiceDraftWriter } from './use-voice-draft-writer'

interface ComposerDictationProps {
  /** The composer's name. */
  scope: string
  deviceId: string
  draft: SessionDraft
  /** The message that is being answered. */
  replyToMessage?: () => string
}

/** Puts what is said into a composer, where the user may write, mention and move the caret meanwhile. */
export function useComposerDictation({
  scope,
  deviceId,
  draft,
  replyToMessage,
}: ComposerDictationProps): DictationControl {
  const begun = useRef<{ document: ComposerDocument; selection: ComposerSelection } | null>(null)
  /** Where the caret was left last. Once the user has moved it or typed, it is theirs for this dictation. */
  const caret = useRef<{ at: number; isTheirs: boolean } | null>(null)
  const write = useComposerVoiceDraftWriter(scope, (update) => {
    const before = draft.current()
    const text = composerDocumentProjectedText(before)
    const { replacement } = update
    const document = reconcileComposerVoiceDraft(before, update)
    const next = composerDocumentProjectedText(document)
    const now = draft.field.current?.getSelection(text)
    // Without an atom range the field does not know its own selection yet.
    const left = caret.current
    const at = now?.atomRange ? now.start : left?.at
    const isTheirs = left !== null && (left.isTheirs || at !== left.at)
    const place = isTheirs && replacement ? followReplacement(at ?? 0, replacement) : update.insertionEnd
    caret.current = { at: Math.min(place ?? next.length, next.length), isTheirs }
    draft.take(document)
    draft.field.current?.applyDictation(document, caret.current.at)
  })
  const field = useMemo(
    (): Pick<DictationField, 'target' | 'selection'> => ({
      selection() {
        const document = draft.current()
        const text = composerDocumentProjectedText(document)
        const selection = draft.field.current?.getSelection(text) ?? { start: text.length, end: text.length }
        begun.current = { document, selection }
        caret.current = null
        return selection
      },
      target: {
        readCurrentDraft: () => composerDocumentProjectedText(draft.current()),
        subscribe: draft.source.subscribe,
        onDraftChanged(text, { end }, replacement) {
          const { document: initialDocument = draft.current(), selection: initialSelection = { start: 0, end: 0 } } =
            begun.current ?? {}
          const isFirst = begun.current !== null && draft.current() === initialDocument
          write({ draft: text, initialDocument, initialSelection, insertionEnd: end, ...(!isFirst && { replacement }) })
        },
      },
    }),
    [draft, write],
  )
  return useDictation({ deviceId, replyToMessage, ...field })
}
