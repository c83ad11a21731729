/*
 * Joins the parts of a task's composer: draft, attachments, queue edit, message edit, rewind,
 * commands and the sending of new messages. One send serves them: it reads the document from the
 * field, and submit gives it to an open queue edit, else to an open message edit, else to the
 * commands, and only what none of these takes becomes a new message. The parts share one draft,
 * and the two edits also share the attachments and the sending flag. While a send runs, the stored
 * draft is held and further sends are ignored.
 */
import { useLocalSearchParams } from 'expo-router'
import { useEffect, useRef, useState } from 'react'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { incomingShareDestination } from '@/incoming-shares/share-batches'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { useStore } from '@/lib/use-store'
import { playHaptic } from '@/ui/play-haptic'
import type { ClaimedAttachments } from '../../composer/attachments/claimed-attachments'
import { useComposerAttachments } from '../../composer/attachments/use-composer-attachments'
import { useIncomingShareComposer } from '../../composer/attachments/use-incoming-share'
import { type ComposerDocument, composerDocumentHasContent } from '../../composer/document/composer-document'
import { useComposerDraft } from '../../composer/drafts/use-composer-draft'
import {
  clearSentCompanionReplyQuote,
  getPendingCompanionReplyQuote,
  replyQuoteKey,
} from '../../composer/quotes/pending-reply-quotes'
import { createOutboxClientId } from '../../outbox/delivery/handoff-conditions'
import { getCurrentMobileOutboxRecords } from '../../outbox/records/mobile-outbox'
import { isDurableOutboxHandedOff } from '../../outbox/records/outbox-record'
import type { RemoteSession } from '../../store/remote-session'
import { remoteSessionStore } from '../../store/remote-session-store'
import { useSessionCommands } from '../commands/use-session-commands'
import { useSessionRebalance } from '../rebalance/use-session-rebalance'
import { prepareSend, sendToSession } from '../sends/send-to-session'
import type { SessionScreenState } from '../session-screen-context'
import { useComposerEdit } from './use-composer-edit'
import { useMessageEdit } from './use-message-edit'
import { useQueueEdit } from './use-queue-edit'
import { useRewind } from './use-rewind'

/** All that the composer of a task can hold: a new message, one that waits, or the last one anew. */
export function useSessionComposer(screen: SessionScreenState) {
  const { place, session, errorLine } = screen
  const { deviceId, sessionId } = place
  const { t } = useTranslation()
  const { invoke } = useDeviceLinkOperations()
  const draft = useComposerDraft(sessionId, errorLine.set)
  const attachments = useComposerAttachments({ scope: sessionId, deviceId })
  const editing = useComposerEdit(draft, attachments)
  useIncomingShareComposer({
    destinations: [
      incomingShareDestination(deviceId, sessionId),
      incomingShareDestination(deviceId, sessionId, screen.backing?.ref),
    ],
    ...{ ready: session !== null, draft, attachments, onError: errorLine.set },
  })
  const [isSending, setSending] = useState(false)
  // The ref is the guard: it changes at once, while the isSending state keeps its old value until
  // the next render. A second tap before that render is thus turned away, and the queue edit reads
  // the same ref through its isSending option.
  const sending = useRef(false)

  // A screen that has put something into this composer leads the user there.
  const { focusComposerRequestKey } = useLocalSearchParams<{ focusComposerRequestKey?: string }>()
  const answered = useRef<string>(undefined)
  useEffect(() => {
    if (!focusComposerRequestKey || answered.current === focusComposerRequestKey) return
    const frame = requestAnimationFrame(() => {
      // Marked only when the frame has run: if the effect is cleaned up earlier, the frame is
      // cancelled and the next run tries the same key again. Once marked, a key does not take the
      // focus a second time.
      answered.current = focusComposerRequestKey
      draft.field.current?.focus()
    })
    return () => cancelAnimationFrame(frame)
  }, [focusComposerRequestKey, draft])
  useEffect(
    () => () => {
      editing.end()
      void draft.flush()
    },
    [draft, editing],
  )

  const sendNew = async (
    clientId: string,
    document: ComposerDocument,
    claimed: ClaimedAttachments,
  ): Promise<boolean> => {
    const quoteKey = replyQuoteKey(deviceId, sessionId)
    // Read before the send and passed along when clearing, so that the quote named there is the
    // one that went out. After a failure this method leaves it pending for the next attempt.
    const replyQuote = getPendingCompanionReplyQuote(quoteKey)
    // The cast holds because send returns early without a session, and sendNew is reached only
    // through send.
    const message = {
      clientId,
      deviceId,
      session: session as RemoteSession,
      backing: screen.backing,
      document,
      attachments: claimed,
      replyQuote,
    }
    try {
      await sendToSession(message)
      if (replyQuote) clearSentCompanionReplyQuote(quoteKey, replyQuote)
      errorLine.set(null)
      return true
    } catch (error) {
      errorLine.set(humanizeRemoteError(error))
      return false
    }
  }
  // Looks on both sides of the handoff: at what the computer's queue still holds, and at this
  // session's records in the phone's outbox that are not handed off yet.
  const hasWaitingInputs = () =>
    remoteSessionStore.getInputProjection(sessionId).pendingQueue.length > 0 ||
    getCurrentMobileOutboxRecords().some(
      (record) => record.item.sessionId === sessionId && !isDurableOutboxHandedOff(record),
    )

  const composer = { draft, editing, attachments, isSending: () => sending.current }
  const queueEdit = useQueueEdit(screen, { ...composer, invoke })
  const messageEdit = useMessageEdit(screen, {
    ...{ ...composer, hasWaitingInputs },
    prepare: (document, attachments, draftHandoff, replyQuote) => {
      const written = { document, attachments, draftHandoff, replyQuote }
      return prepareSend({ deviceId, session: session as RemoteSession, backing: screen.backing, ...written })
    },
  })
  const rewind = useRewind(screen, { draft, endMessageEdit: () => messageEdit.edit && messageEdit.cancel() })
  const runCommand = useSessionCommands(screen, draft)
  const offerRebalance = useSessionRebalance(screen)

  const submit = async (document: ComposerDocument) => {
    if (queueEdit.edit) return queueEdit.commit(document)
    if (messageEdit.edit) return messageEdit.submit(document)
    if (await runCommand(document)) return
    // While the user is asked, the message stays where it was written.
    const clientId = createOutboxClientId()
    await offerRebalance(clientId)
    draft.clearSent()
    // A failed send comes back as false with the error line already set, so all that is left is to
    // return the text to the draft.
    if (!(await sendNew(clientId, document, attachments.claim()))) draft.putBack(document)
  }
  const send = async () => {
    if (sending.current || !session || screen.isHeld.get()) return
    sending.current = true
    setSending(true)
    // The stored draft goes only once the outbox has the message.
    const resume = draft.hold()
    try {
      const document = await (draft.field.current?.flushDocument() ?? draft.current())
      // Attachments alone are enough to send. With neither content nor attachments it ends here
      // without a haptic, and the finally block still lifts the hold and the flag.
      if (!composerDocumentHasContent(document) && attachments.count === 0) return
      playHaptic('commit')
      await submit(document)
    } catch {
      // A failed sendNew reports its own error, so what arrives here comes from elsewhere, such as
      // a failed flush of the field.
      errorLine.set(t('session.screen.inputSyncFailed'))
    } finally {
      resume()
      sending.current = false
      setSending(false)
    }
  }
  const isEditing = Boolean(queueEdit.edit ?? messageEdit.edit)
  return { draft, attachments, queueEdit, messageEdit, rewind, send, isSending, isEditing }
}
export type SessionComposerState = ReturnType<typeof useSessionComposer>

/** Whether there is anything to send. */
export function useHasDraft({ draft, attachments }: SessionComposerState): boolean {
  const { source } = draft
  const hasText = useStore({ get: source.getSnapshot, subscribe: source.subscribe }, ({ document }) =>
    composerDocumentHasContent(document),
  )
  // The same test as in send, so an attachment without text also counts as something to send.
  return hasText || attachments.count > 0
}
