import { getMobileAuthOwner } from '@/auth/auth-owner'
import type { ClaimedAttachments } from '../../composer/attachments/claimed-attachments'
import { type ComposerDocument, emptyComposerDocument } from '../../composer/document/composer-document'
import { serializeComposerDocument } from '../../composer/document/serialized-composer-message'
import type { ComposerDraftHandoff } from '../../composer/drafts/composer-drafts'
import type { ChatReplyQuote } from '../../composer/quotes/chat-reply-quote'
import { createOutboxClientId } from '../../outbox/delivery/handoff-conditions'
import { noteLocalSend } from '../../outbox/pending/local-sends'
import { activateCurrentOutbox, mobileDurableOutbox } from '../../outbox/records/mobile-outbox'
import { buildOutboxItem } from '../../outbox/records/outbox-item'
import { removeOutboxFiles } from '../../outbox/records/retained-files'
import type { BackingResource } from '../../resource-sessions/use-resource-backed-session'
import type { RemoteSession } from '../../store/remote-session'

interface Message {
  /** Where the computer has to know the message before it comes. */
  clientId?: string
  deviceId: string
  session: RemoteSession
  /** What stands behind the conversation. */
  backing: BackingResource | null
  document: ComposerDocument
  attachments: ClaimedAttachments
  /** The earlier message that this one answers. */
  replyQuote?: ChatReplyQuote | null
  /** What the stored draft holds until the message is in the outbox, and what it holds then. */
  draftHandoff?: ComposerDraftHandoff
}

/** A message with copies of all that goes with it. End it with one of the two. */
export interface PreparedSend {
  /** The outbox owns the message from then on. Fails with everything back where it was. */
  send(): Promise<void>
  /** The attachments go back into the composer. */
  abandon(): Promise<void>
}

/** Fails, with everything back where it was, when something of the message can't be carried. */
export async function prepareSend(message: Message): Promise<PreparedSend> {
  const { deviceId, session, backing, document, attachments, replyQuote } = message
  const { draftHandoff = { before: document, after: emptyComposerDocument() } } = message
  const { clientId = createOutboxClientId() } = message
  const item = buildOutboxItem({
    clientId,
    sessionId: session.id,
    ...serializeComposerDocument(document),
    ...(replyQuote && { replyQuote }),
    permissionModeAtSend: String(session.permissionMode ?? 'ask'),
    readyAttachments: attachments.readyAttachments,
    readyPreviews: attachments.readyPreviews,
    claimedUploads: attachments.claimedUploads,
    attachmentOrder: attachments.attachmentOrder,
  })
  const place = { accountId: getMobileAuthOwner().accountKey, deviceId, item }
  const abandon = async () => {
    attachments.release()
    await removeOutboxFiles(place).catch(() => undefined)
  }
  const orAbandon = async <Result>(work: () => Promise<Result>): Promise<Result> => {
    try {
      return await work()
    } catch (error) {
      await abandon()
      throw error
    }
  }
  const uploads = await orAbandon(async () => {
    await activateCurrentOutbox()
    return attachments.retain(place)
  })
  const send = async () => {
    noteLocalSend(clientId)
    // The conversations in the threads of its messages are none that the resource leads to.
    const resourceRef = backing && !backing.threadRoot && !backing.isHistory ? backing.ref : undefined
    const record = { version: 1, ...place, uploads, state: 'queued', createdAt: Date.now(), draftHandoff } as const
    await mobileDurableOutbox.add({ ...record, ...(resourceRef && { resourceRef }) })
    attachments.commit()
  }
  return { send: () => orAbandon(send), abandon }
}

export async function sendToSession(message: Message): Promise<void> {
  await (await prepareSend(message)).send()
}
