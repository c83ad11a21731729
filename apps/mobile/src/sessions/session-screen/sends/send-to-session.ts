import { getMobileAuthOwner } from '@/auth/auth-owner'
import type { ClaimedAttachments } from '../../composer/attachments/claimed-attachments'
import { type ComposerDocument, emptyComposerDocument } from '../../composer/document/composer-document'
import { serializeComposerDocument } from '../../composer/document/serialized-composer-message'
import { createOutboxClientId } from '../../outbox/delivery/handoff-conditions'
import { noteLocalSend } from '../../outbox/pending/local-sends'
import { activateCurrentOutbox, mobileDurableOutbox } from '../../outbox/records/mobile-outbox'
import { buildOutboxItem } from '../../outbox/records/outbox-item'
import type { RemoteSession } from '../../store/remote-session'

interface Message {
  deviceId: string
  session: RemoteSession
  document: ComposerDocument
  attachments: ClaimedAttachments
}

/** Hands a message to the outbox, which owns it from then on. Fails with everything back where it was. */
export async function sendToSession({ deviceId, session, document, attachments }: Message): Promise<void> {
  const clientId = createOutboxClientId()
  const item = buildOutboxItem({
    clientId,
    sessionId: session.id,
    ...serializeComposerDocument(document),
    permissionModeAtSend: String(session.permissionMode ?? 'ask'),
    readyAttachments: attachments.readyAttachments,
    readyPreviews: attachments.readyPreviews,
    claimedUploads: attachments.claimedUploads,
  })
  try {
    await activateCurrentOutbox()
    const place = { accountId: getMobileAuthOwner().accountKey, deviceId, item }
    const uploads = await attachments.retain(place)
    noteLocalSend(clientId)
    await mobileDurableOutbox.add({
      version: 1,
      ...place,
      uploads,
      state: 'queued',
      createdAt: Date.now(),
      draftHandoff: { before: document, after: emptyComposerDocument() },
    })
    attachments.commit()
  } catch (error) {
    attachments.release()
    throw error
  }
}
