import { useMemo, useRef } from 'react'
import type { ComposerContents } from '../../composer/attachments/composer-contents'
import type { ComposerAttachments } from '../../composer/attachments/use-composer-attachments'
import type { ComposerDocument } from '../../composer/document/composer-document'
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
  const files = useRef(attachments)
  files.current = attachments
  return useMemo(
    () => ({
      isOpen: () => aside.current !== null,
      begin(document: ComposerDocument, own: readonly MobileAttachment[]): void {
        // Of two messages in a row, the first one's place is given up.
        if (aside.current) files.current.clear()
        const borrowed = new Set(own.map(({ id }) => id))
        const contents = files.current.swap({ attachments: own, previews: previewsOf(own), borrowed })
        aside.current ??= contents
        draft.lend(document)
      },
      end(): void {
        const contents = aside.current
        if (!contents) return
        aside.current = null
        files.current.clear()
        files.current.swap(contents)
        draft.reclaim()
      },
    }),
    [draft],
  )
}
export type ComposerEditing = ReturnType<typeof useComposerEdit>
