import { useCallback, useEffect, useRef, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import type { ClaimedAttachments } from '../../composer/attachments/claimed-attachments'
import type { ComposerAttachments } from '../../composer/attachments/use-composer-attachments'
import type { ComposerDocument } from '../../composer/document/composer-document'
import type { ComposerDraftHandoff } from '../../composer/drafts/composer-drafts'
import type { SessionDraft } from '../../composer/drafts/session-draft'
import type { ChatReplyQuote } from '../../composer/quotes/chat-reply-quote'
import type { MessageDraft } from '../../conversation-view/bubble/message-draft'
import {
  buildMessageEditAttachments,
  commitMessageEditRewind,
  type MessageEditRollbackHint,
  messageEditErrorText,
  messageEditRollbackHint,
} from '../../outbox/editing/message-edit'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import type { PreparedSend } from '../sends/send-to-session'
import { settleSaidInputs } from '../sends/settle-said-inputs'
import type { SessionScreenState } from '../session-screen-context'
import type { ComposerEditing } from './use-composer-edit'

interface MessageEdit {
  clientId: string
  replyQuote?: ChatReplyQuote
  /** What sending it will undo on the computer; unknown until the computer has said. */
  rollback: MessageEditRollbackHint | null
  /** Whether the conversation may have gone back already, without the answer that says so. */
  takenBack: { isPossible: boolean }
}

interface MessageEditOptions {
  draft: SessionDraft
  editing: ComposerEditing
  attachments: Pick<ComposerAttachments, 'isUploading' | 'claim'>
  /** A message is on its way out of the composer. */
  isSending: () => boolean
  /** Other inputs wait on the phone or on the computer. */
  hasWaitingInputs: () => boolean
  prepare: (
    document: ComposerDocument,
    attachments: ClaimedAttachments,
    draftHandoff: ComposerDraftHandoff,
    replyQuote: ChatReplyQuote | undefined,
  ) => Promise<PreparedSend>
}

/** Changes the user's last message: the conversation goes back to before it, then it is sent anew. */
export function useMessageEdit(
  screen: Pick<SessionScreenState, 'place' | 'transport' | 'errorLine' | 'sync' | 'conversation'>,
  { draft, editing, attachments, isSending, hasWaitingInputs, prepare }: MessageEditOptions,
) {
  const { place, transport, errorLine, sync } = screen
  const { deviceId, sessionId } = place
  const { t } = useTranslation()
  const [edit, setEdit] = useState<MessageEdit | null>(null)
  const [isSubmitting, setSubmitting] = useState(false)
  /** The agent is to end what it does before the message can be taken back. */
  const [isStopping, setStopping] = useState(false)
  // A later step of an edit that is over must not touch the composer.
  const generation = useRef(0)

  const begin = (clientId: string, message: MessageDraft) => {
    if (edit?.clientId === clientId || isSending()) return
    const isOtherEditOpen = editing.isOpen() && !edit
    if (isOtherEditOpen || hasWaitingInputs()) return errorLine.set(t('session.messageEdit.queueNotEmpty'))
    if (attachments.isUploading) return errorLine.set(t('session.messageEdit.uploadsPending'))
    const current = ++generation.current
    errorLine.set(null)
    const takenBack = { isPossible: false }
    const { replyQuote } = message
    setEdit({ clientId, replyQuote, rollback: null, takenBack })
    editing.begin(message.document, buildMessageEditAttachments(message.attachments ?? [], `message-edit:${clientId}`))
    transport.rewindPreview(sessionId, clientId).then(
      (preview) => {
        const rollback = messageEditRollbackHint(preview) ?? null
        if (generation.current === current) setEdit({ clientId, replyQuote, rollback, takenBack })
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
    setStopping(false)
  }
  const replaceMessage = async (edit: MessageEdit, document: ComposerDocument): Promise<void> => {
    const current = generation.current
    const isCurrent = () => generation.current === current
    errorLine.set(null)
    const giveBack = editing.entrust()
    let message: PreparedSend | null = null
    try {
      // Whatever can go wrong on the phone does so before the conversation loses anything.
      message = await prepare(document, attachments.claim(), await draft.secure(document), edit.replyQuote)
      await settleSaidInputs(screen)
      const patch = await commitMessageEditRewind({
        rewindCommit: (commit) => transport.rewindCommit(sessionId, edit.clientId, commit),
        requestStop: () => {
          setStopping(true)
          return transport.input.stop(sessionId).catch(() => undefined)
        },
        ...(edit.rollback?.kind === 'conversation-only' && { allowFileRestore: false }),
        stillCurrent: isCurrent,
        takenBack: edit.takenBack,
      })
      if (patch) store.applySessionPatch(deviceId, sessionId, patch)
    } catch (error) {
      await message?.abandon()
      giveBack()
      if (isCurrent()) errorLine.set(messageEditErrorText(error) ?? humanizeRemoteError(error))
      else draft.putBack(document)
      return
    }
    if (!isCurrent()) {
      // The user has left: the message waits as a draft.
      await message.abandon()
      draft.putBack(document)
      store.invalidateSessionMessageWindow(sessionId)
      return
    }
    close()
    await message.send().catch((error) => {
      errorLine.set(humanizeRemoteError(error))
      draft.putBack(document)
    })
    void sync.request({ reason: 'rewind-commit', replaceMessages: true })
  }
  return { edit, isSubmitting, isStopping, begin, cancel: close, submit }
}
