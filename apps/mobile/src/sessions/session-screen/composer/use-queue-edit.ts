import { useCallback, useEffect, useRef, useState } from 'react'
import type { OpenRecord } from 'tamber-shared/records'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { errorCode } from '@/lib/coded-error'
import { retry } from '@/lib/retry'
import type { ComposerAttachments } from '../../composer/attachments/use-composer-attachments'
import { type ComposerDocument, composerDocumentsEqual } from '../../composer/document/composer-document'
import type { SessionDraft } from '../../composer/drafts/session-draft'
import {
  createQueueEditTextState,
  type QueueEditTextState,
  queuedMessageHasEncodedQuotes,
  queuedMessageReplyQuote,
  resolveQueueEditTextSubmission,
} from '../../composer/queue/queued-message-content'
import type { QueuedRemoteMessage } from '../../composer/queue/queued-remote-message'
import { buildQueuedTextMessage } from '../../composer/queue/queued-text-message'
import type { MobileAttachment } from '../../outbox/attachments/attachment-record'
import { isPassingDeliveryError } from '../../outbox/delivery/delivery-errors'
import {
  acquireQueueEditLock,
  commitQueueEdit,
  type QueueEditLock,
  releaseQueueEditLockAfter,
} from '../../outbox/queue/queue-edit-lock'
import type { SourceInvoke } from '../../outbox/references/session-reference-types'
import { prepareMobileQueuedSessionReferences } from '../../outbox/references/session-references'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import { useSessionInputProjection } from '../../store/use-session-store'
import type { SessionScreenState } from '../session-screen-context'
import type { ComposerEditing } from './use-composer-edit'

interface QueueEdit {
  message: QueuedRemoteMessage
  files: readonly MobileAttachment[]
  text: QueueEditTextState
  lock: QueueEditLock
  /** The computer has said that it holds the input back. */
  isHeld: boolean
}

interface QueueEditOptions {
  draft: SessionDraft
  editing: ComposerEditing
  attachments: Pick<ComposerAttachments, 'attachments' | 'count' | 'isUploading' | 'claim'>
  /** A message is on its way out of the composer. */
  isSending: () => boolean
  /** Reads the tasks that a message links to, wherever they are. */
  invoke: SourceInvoke
}

/** Some seconds in all: long enough for a connection that was just lost. */
const SAVE_ATTEMPTS = 5

const idsOf = (files: readonly MobileAttachment[]) =>
  files
    .map(({ id }) => id)
    .sort()
    .join('\n')

/** Changes an input that still waits in the computer's queue. */
export function useQueueEdit(
  { place, transport, session, errorLine }: Pick<SessionScreenState, 'place' | 'transport' | 'session' | 'errorLine'>,
  { draft, editing, attachments, isSending, invoke }: QueueEditOptions,
) {
  const { sessionId, deviceId } = place
  const { t } = useTranslation()
  const projection = useSessionInputProjection(sessionId)
  const [edit, setEdit] = useState<QueueEdit | null>(null)
  const open = useRef<QueueEdit | null>(null)
  const saving = useRef<Promise<unknown> | null>(null)

  /** The computer leaves the input alone meanwhile. */
  const lock = useCallback(
    (clientId: string, previous?: QueueEditLock) =>
      acquireQueueEditLock(previous, clientId, async (id, isLocked) => {
        const epoch = store.captureInputProjectionAuthorityEpoch(sessionId)
        const queue = await transport.input.setEditLock(sessionId, id, isLocked)
        // Else the row counts as held, and ignores the user, until something else makes the computer tell.
        if (!isLocked && Array.isArray(queue?.pendingQueue)) store.setInputProjectionIfCurrent(sessionId, queue, epoch)
      }),
    [transport, sessionId],
  )
  const close = useCallback(() => {
    const ended = open.current
    open.current = null
    if (ended) void releaseQueueEditLockAfter(ended.lock, saving.current ?? undefined).catch(() => undefined)
    return ended !== null
  }, [])
  const finish = useCallback(() => {
    if (!close()) return
    setEdit(null)
    editing.end()
  }, [close, editing])
  useEffect(() => finish, [finish])

  const beginNow = (message: QueuedRemoteMessage) => {
    const { clientId } = message
    const before = open.current
    if (before?.message.clientId === clientId) return
    if (saving.current) return errorLine.set(t('session.screen.savingPreviousQueueEdit'))
    if (isSending() || (editing.isOpen() && !before)) return
    if (attachments.isUploading) return errorLine.set(t('session.screen.attachmentsUploadingBeforeEdit'))
    const files = (message.files ?? []) as MobileAttachment[]
    const text = createQueueEditTextState(message)
    open.current = { message, files, text, lock: lock(clientId, before?.lock), isHeld: false }
    setEdit(open.current)
    errorLine.set(null)
    editing.begin(text.document, files)
  }
  // The rows of the conversation hold it: a new one would draw them again.
  const latestBegin = useRef(beginNow)
  latestBegin.current = beginNow
  const begin = useCallback((message: QueuedRemoteMessage) => latestBegin.current(message), [])

  useEffect(() => {
    const current = open.current
    const isRead = projection.continuationInFlightProjectionCapability !== 'unknown'
    if (!current || saving.current || !isRead) return
    const { clientId } = current.message
    if (projection.pendingQueue.some((queued) => queued.clientId === clientId)) {
      const isHeld = projection.queueEditLocks.includes(clientId)
      // A lock ends with the link that took it.
      if (current.isHeld && !isHeld) current.lock = lock(clientId)
      current.isHeld = isHeld
      return
    }
    // The agent has begun with it, or somebody took it out: what was changed is kept for another message.
    const isChanged = !composerDocumentsEqual(draft.current(), current.text.document)
    finish()
    if (isChanged) errorLine.set(t('composer.edit.queueGone'))
  }, [projection, lock, finish, draft, errorLine, t])

  /** Refused, the edit stays open with all that was written. */
  const commit = async (document: ComposerDocument): Promise<void> => {
    const current = open.current
    if (!current || !session || saving.current) return
    if (attachments.count > attachments.attachments.length)
      return errorLine.set(t('session.messageEdit.uploadsPending'))
    const { message, files, text } = current
    const { clientId } = message
    const submission = resolveQueueEditTextSubmission(text, document)
    const claimed = attachments.claim()
    const prepared = buildQueuedTextMessage(session, submission.text, new Date(), clientId, {
      ...submission,
      attachments: claimed.readyAttachments,
      replyQuote: queuedMessageReplyQuote(message) ?? undefined,
    })
    let isWritten = false
    const write = async (call: () => Promise<unknown>) => {
      const epoch = store.captureInputProjectionAuthorityEpoch(sessionId)
      store.setInputProjectionIfCurrent(sessionId, await call(), epoch)
      isWritten = true
      return true
    }
    const isTextAlone =
      submission.text.trim() !== '' &&
      idsOf(claimed.readyAttachments) === idsOf(files) &&
      queuedMessageHasEncodedQuotes(message) === submission.quotesEncoded
    const save = async () => {
      // Out of reach when the edit began, the computer may hear of it now.
      await current.lock.ready.catch(() => {
        current.lock = lock(clientId)
      })
      return commitQueueEdit(current.lock, async () => {
        // What the message links to goes along anew: the computer keeps nothing of the old one.
        const linked = await prepareMobileQueuedSessionReferences(
          { ...prepared, sessionRefs: message.sessionRefs as OpenRecord[] },
          invoke,
          store.getSessionDeviceId,
          deviceId,
        )
        try {
          return await write(() => transport.input.updateContent(sessionId, clientId, linked))
        } catch (error) {
          // An older computer can only change the text.
          if (errorCode(error) !== 'CHANNEL_NOT_ALLOWED' || !isTextAlone) throw error
          return write(() => transport.input.updateText(sessionId, clientId, prepared.text))
        }
      })
    }
    errorLine.set(null)
    const giveBack = editing.entrust()
    // That the lock could not be given back changes nothing about the text.
    saving.current = retry(save, {
      attempts: SAVE_ATTEMPTS,
      delayMs: (attempt) => 500 * 2 ** attempt,
      shouldRetry: (error) => !isWritten && isPassingDeliveryError(error),
    }).catch((error) => {
      if (!isWritten) throw error
    })
    try {
      await saving.current
      claimed.commit()
      finish()
    } catch (error) {
      claimed.release()
      // The screen has gone meanwhile.
      if (open.current === current) giveBack()
      else draft.putBack(document)
      const isUnsupported = errorCode(error) === 'CHANNEL_NOT_ALLOWED'
      errorLine.set(isUnsupported ? t('session.screen.editQueueUnsupported') : humanizeRemoteError(error))
    } finally {
      saving.current = null
    }
  }
  return { edit, begin, finish, commit }
}
