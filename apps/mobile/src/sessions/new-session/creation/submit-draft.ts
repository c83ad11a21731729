import { getMobileAuthOwner } from '@/auth/auth-owner'
import { CodedError } from '@/lib/coded-error'
import { randomUuid } from '@/platform/device/crypto'
import type { ClaimedAttachments } from '../../composer/attachments/claimed-attachments'
import { type ComposerDocument, emptyComposerDocument } from '../../composer/document/composer-document'
import { serializeComposerDocument } from '../../composer/document/serialized-composer-message'
import { createOutboxClientId } from '../../outbox/delivery/handoff-conditions'
import { noteLocalSend } from '../../outbox/pending/local-sends'
import type { DurableOutbox, OutboxPatch } from '../../outbox/records/durable-outbox'
import { mobileDurableOutbox } from '../../outbox/records/mobile-outbox'
import { buildOutboxItem } from '../../outbox/records/outbox-item'
import { isDurableCreationDraft, outboxStorageKey } from '../../outbox/records/outbox-record'
import { type NewSessionDraft, sameWorkplace } from '../draft/new-session-draft'
import type { WorktreePlan } from '../worktrees/worktree-rules'
import { type CreationRecord, changeCreation, claimCreationDraft, givenUpCreation } from './creation-records'

export interface NewSessionOrder {
  deviceId: string
  deviceName: string
  draft: NewSessionDraft
  planMode: boolean
  worktree?: WorktreePlan
  /** The composer in which it was written. */
  scope: string
  document: ComposerDocument
  attachments: ClaimedAttachments
  /** The failed creation that this was made of. */
  recovering: CreationRecord | null
}

/** A session that was asked for serves again only for exactly what it was asked for. */
function sessionIdFor({ recovering, deviceId, draft, worktree }: NewSessionOrder): {
  sessionId: string
  askedAt?: number
} {
  const { deviceId: before, creation, item } = recovering ?? {}
  const isSame = creation && before === deviceId && sameWorkplace(creation.draft, draft)
  const isSpent = creation?.sessionGone || creation?.abandoned
  if (!item || !isSame || isSpent || worktree || creation.worktree) return { sessionId: randomUuid() }
  return { sessionId: item.sessionId, ...(creation.askedAt !== undefined && { askedAt: creation.askedAt }) }
}

/** Its session may have been found meanwhile: then the text is on its way there, and must not go out again. */
function stillADraft(record: CreationRecord): OutboxPatch {
  if (!isDurableCreationDraft(record)) throw new CodedError('OUTBOX_STALE_WRITE')
  return { suspended: true }
}

/** Puts the first message of a new task on the disk, with all that was chosen. Fails with everything where it was. */
export async function persistNewSessionCreationDraft(
  order: NewSessionOrder,
  outbox: DurableOutbox = mobileDurableOutbox,
): Promise<CreationRecord> {
  const { deviceId, deviceName, draft, planMode, worktree, scope, document, attachments, recovering } = order
  const clientId = createOutboxClientId()
  // Until the old one is let go, nobody else settles it, nor the new one.
  const releases = recovering ? [claimCreationDraft(outbox, recovering)] : []
  try {
    const stored = recovering && (await changeCreation(outbox, recovering, stillADraft))
    const { sessionId, ...asked } = sessionIdFor({ ...order, recovering: stored })
    const item = buildOutboxItem({
      ...{ clientId, sessionId, ...serializeComposerDocument(document) },
      permissionModeAtSend: draft.permissionMode,
      ...(planMode && { planModeAtSend: true }),
      readyAttachments: attachments.readyAttachments,
      readyPreviews: attachments.readyPreviews,
      claimedUploads: attachments.claimedUploads,
      attachmentOrder: attachments.attachmentOrder,
    })
    const { accountKey: accountId } = getMobileAuthOwner()
    await outbox.activate(accountId)
    const place = { accountId, deviceId, item }
    const uploads = await attachments.retain(place)
    noteLocalSend(clientId)
    releases.push(claimCreationDraft(outbox, place))
    const record = (await outbox.add({
      version: 1,
      ...place,
      uploads,
      ...(attachments.lieElsewhere(deviceId) && { refreshUploads: true }),
      state: 'queued',
      createdAt: Date.now(),
      creation: {
        draft: { ...draft, firstMessage: item.text },
        ...{ deviceName, ...asked },
        ...(worktree && { worktree }),
        ...(recovering && { replaces: outboxStorageKey(recovering) }),
      },
      draftHandoff: { scope, before: document, after: emptyComposerDocument() },
    })) as CreationRecord
    attachments.commit()
    // Should this fail, the successor names it, and it is let go later.
    if (recovering)
      await changeCreation(outbox, recovering, (old) => givenUpCreation(old, record)).catch(() => undefined)
    return record
  } catch (error) {
    attachments.release()
    throw error
  } finally {
    for (const release of releases) release()
  }
}
