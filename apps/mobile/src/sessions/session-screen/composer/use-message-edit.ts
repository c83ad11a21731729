import { useCallback, useEffect, useRef, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import type { ClaimedAttachments } from '../../composer/attachments/claimed-attachments'
import type { ComposerAttachments } from '../../composer/attachments/use-composer-attachments'
import type { ComposerDocument } from '../../composer/document/composer-document'
import type { SessionDraft } from '../../composer/drafts/session-draft'
import type { MessageDraft } from '../../conversation-view/bubble/message-draft'
import {
  buildMessageEditAttachments,
  commitMessageEditRewind,
  type MessageEditRollbackHint,
  messageEditErrorText,
  messageEditRollbackHint,
} from '../../outbox/editing/message-edit'
import { humanizeRemoteError } from '../../presentation/errors/remote-error-copy'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import { settleSaidInputs } from '../sends/settle-said-inputs'
import type { SessionScreenState } from '../session-screen-context'
import type { ComposerEditing } from './use-composer-edit'

interface MessageEdit {
  clientId: string
  /** What sending it will undo on the computer; unknown until the computer has said. */
  rollback: MessageEditRollbackHint | null
}

interface MessageEditOptions {
  draft: SessionDraft
  editing: ComposerEditing
  attachments: Pick<ComposerAttachments, 'isUploading' | 'claim'>
  /** A message is on its way out of the composer. */
  isSending: () => boolean
  /** Other inputs wait on the phone or on the computer. */
  hasWaitingInputs: () => boolean
  /** Resolves to false when the message is not sent; its attachments are back in the composer then. */
  send: (document: ComposerDocument, attachments: ClaimedAttachments) => Promise<boolean>
}

/** Changes the user's last message: the conversation goes back to before it, then it is sent anew. */
export function useMessageEdit(
  screen: Pick<SessionScreenState, 'place' | 'transport' | 'errorLine' | 'sync' | 'conversation'>,
  { draft, editing, attachments, isSending, hasWaitingInputs, send }: MessageEditOptions,
) {
  const { place, transport, errorLine, sync } = screen
  const { deviceId, sessionId } = place
  const { t } = useTranslation()
  const [edit, setEdit] = useState<MessageEdit | null>(null)
  const [isSubmitting, setSubmitting] = useState(false)
  // A later step of an edit that is over must not touch the composer.
  const generation = useRef(0)

  const begin = (clientId: string, message: MessageDraft) => {
    if (edit?.clientId === clientId || isSending()) return
    const isOtherEditOpen = editing.isOpen() && !edit
    if (isOtherEditOpen || hasWaitingInputs()) return errorLine.set(t('session.messageEdit.queueNotEmpty'))
    if (attachments.isUploading) return errorLine.set(t('session.messageEdit.uploadsPending'))
    const current = ++generation.current
    errorLine.set(null)
    setEdit({ clientId, rollback: null })
    editing.begin(message.document, buildMessageEditAttachments(message.attachments ?? [], `message-edit:${clientId}`))
    transport.rewindPreview(sessionId, clientId).then(
      (preview) => {
        const rollback = messageEditRollbackHint(preview) ?? null
        if (generation.current === current) setEdit({ clientId, rollback })
      },
      () => undefined,
    )
  }
  const close = useCallback(() => {
    generation.current += 1
    setEdit(null)
    editing.end()
  }, [editing])
  useEffect(() => close, [close])

  const submit = async (document: ComposerDocument): Promise<void> => {
    if (!edit || isSubmitting) return
    if (hasWaitingInputs()) return errorLine.set(t('session.messageEdit.queueNotEmpty'))
    setSubmitting(true)
    await replaceMessage(edit, document)
    setSubmitting(false)
  }
  const replaceMessage = async (edit: MessageEdit, document: ComposerDocument): Promise<void> => {
    const current = generation.current
    const isCurrent = () => generation.current === current
    errorLine.set(null)
    const claimed = attachments.claim()
    try {
      await settleSaidInputs(screen)
      const patch = await commitMessageEditRewind({
        rewindCommit: (commit) => transport.rewindCommit(sessionId, edit.clientId, commit),
        requestStop: () => transport.input.stop(sessionId).catch(() => undefined),
        ...(edit.rollback?.kind === 'conversation-only' && { allowFileRestore: false }),
        stillCurrent: isCurrent,
      })
      store.applySessionPatch(deviceId, sessionId, patch)
    } catch (error) {
      claimed.release()
      if (isCurrent()) errorLine.set(messageEditErrorText(error) ?? humanizeRemoteError(error))
      else draft.putBack(document)
      return
    }
    if (!isCurrent()) {
      // The user has left: the message waits as a draft.
      claimed.release()
      draft.putBack(document)
      store.invalidateSessionMessageWindow(sessionId)
      return
    }
    close()
    if (!(await send(document, claimed))) draft.putBack(document)
    void sync.request({ reason: 'rewind-commit', replaceMessages: true })
  }
  return { edit, isSubmitting, begin, cancel: close, submit }
}
