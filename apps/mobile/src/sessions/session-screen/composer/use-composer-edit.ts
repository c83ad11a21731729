import { useMemo, useRef } from 'react'
import type { ComposerContents } from '../../composer/attachments/composer-contents'
import type { ComposerAttachments } from '../../composer/attachments/use-composer-attachments'
import {
  type ComposerDocument,
  composerDocumentHasContent,
  composerDocumentsEqual,
} from '../../composer/document/composer-document'
import type { SessionDraft } from '../../composer/drafts/session-draft'
import type { MobileAttachment } from '../../outbox/attachments/attachment-record'
import { getSentAttachmentThumbUri } from '../../outbox/attachments/sent-attachment-thumbs'

/** The phone keeps a small picture of each that it has sent. */
const previewsOf = (sent: readonly MobileAttachment[]): Record<string, string> =>
  Object.fromEntries(
    sent.flatMap(({ id, url, path }) => {
      const thumb = getSentAttachmentThumbUri(url || path)
      return thumb ? [[id, thumb]] : []
    }),
  )

/** Lets an older message stand in the composer for a while; what was being written comes back afterwards. */
export function useComposerEdit(draft: SessionDraft, attachments: Pick<ComposerAttachments, 'clear' | 'swap'>) {
  /** The attachments of the draft. */
  const aside = useRef<ComposerContents | null>(null)
  /** The older message as it came; null while a send takes care of what has become of it. */
  const original = useRef<ComposerDocument | null>(null)
  const files = useRef(attachments)
  files.current = attachments
  return useMemo(() => {
    /** Nobody types a text to lose it: what was changed goes behind the draft. */
    const keepChanges = () => {
      const written = draft.current()
      const isChanged = original.current !== null && !composerDocumentsEqual(written, original.current)
      if (isChanged && composerDocumentHasContent(written)) draft.append(written)
    }
    return {
      isOpen: () => aside.current !== null,
      /** The edit is being sent: until the returned function is called, its end keeps no changes. */
      entrust(): () => void {
        const document = original.current
        original.current = null
        return () => {
          original.current = document
        }
      },
      begin(document: ComposerDocument, own: readonly MobileAttachment[]): void {
        // Of two messages in a row, the first one's place is given up.
        if (aside.current) {
          keepChanges()
          files.current.clear()
        }
        const borrowed = new Set(own.map(({ id }) => id))
        const contents = files.current.swap({ attachments: own, previews: previewsOf(own), borrowed })
        aside.current ??= contents
        original.current = document
        draft.lend(document)
      },
      end(): void {
        const contents = aside.current
        if (!contents) return
        keepChanges()
        aside.current = null
        files.current.clear()
        files.current.swap(contents)
        draft.reclaim()
      },
    }
  }, [draft])
}
export type ComposerEditing = ReturnType<typeof useComposerEdit>
