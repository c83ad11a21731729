/*
 * Binds the durable outbox to this phone: its key-value store, the signed-in owner, the composer
 * drafts and the uploaded files. One shared ledger is created when the module loads, and the
 * functions here read from it or bring it to the current account. Since sign-in can change during
 * any await, they capture the owner first and test that same owner again before acting on a
 * result. The rest cleans up after a record and turns it into the item that a pending row shows.
 */
import { getMobileAuthOwner, isMobileAuthOwnerCurrent, type MobileAuthOwner } from '@/auth/auth-owner'
import { CodedError } from '@/lib/coded-error'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { reconcileCommittedComposerDraft } from '../../composer/drafts/mobile-composer-drafts'
import { migrateLegacySessionMessageCache } from '../../history-view/disk/session-message-cache'
import { discardMobileUploadedAttachment, type MediaRequest } from '../attachments/attachment-objects'
import type { MobileAttachment } from '../attachments/attachment-record'
import { createDurableOutbox, type DraftReconciler } from './durable-outbox'
import { type OutboxItem, outboxItemAttachments } from './outbox-item'
import { isDurableOutboxSettled, type OutboxRecord } from './outbox-record'
import { durableOutboxUploadUri, removeOutboxFiles } from './retained-files'
import { withStoreFullRecovery } from './store-full-recovery'

const ownerChanged = () => new CodedError('OUTBOX_OWNER_CHANGED')

/**
 * The owner is captured before the first await. The callback throws in two cases: the ledger was
 * activated anew, or the sign-in changed while the ledger still stands on the old account. Either
 * one alone would miss the other.
 */
const reconcileDraft: DraftReconciler = async (record, check) => {
  const owner = getMobileAuthOwner()
  if (!record.draftHandoff) return
  const { scope = record.item.sessionId } = record.draftHandoff
  await reconcileCommittedComposerDraft(scope, record.draftHandoff, () => {
    check()
    if (owner.accountKey !== record.accountId || !isMobileAuthOwnerCurrent(owner)) throw ownerChanged()
  })
}

/** All that this phone has accepted and not yet delivered. */
export const mobileDurableOutbox = createDurableOutbox(
  withStoreFullRecovery(keyValueStore, migrateLegacySessionMessageCache),
  reconcileDraft,
)

/**
 * The snapshot keeps the former account's records until the next activation, so the account is
 * compared here too. Settled records await nothing but cleaning up and are left out.
 */
export function getCurrentMobileOutboxRecords(): OutboxRecord[] {
  const { accountKey } = getMobileAuthOwner()
  return mobileDurableOutbox
    .getSnapshot()
    .filter((record) => record.accountId === accountKey && !isDurableOutboxSettled(record))
}

export interface OutboxUploadAccess {
  owner: MobileAuthOwner
  getToken: () => Promise<string | null>
  request?: MediaRequest
}

/** Deletes uploads from the object storage, as long as they belong to who is signed in. */
export function discardOutboxUploads(
  record: OutboxRecord,
  { owner, getToken, request }: OutboxUploadAccess,
  attachments: readonly MobileAttachment[] = outboxItemAttachments(record.item),
): void {
  if (record.accountId !== owner.accountKey) return
  // Asked before and after fetching the token, because the account may change while `getToken` is
  // pending. Null is returned then, so that another account's token is not used for this record's
  // objects.
  const getOwnToken = async () => {
    const token = isMobileAuthOwnerCurrent(owner) ? await getToken() : null
    return isMobileAuthOwnerCurrent(owner) ? token : null
  }
  for (const attachment of attachments) discardMobileUploadedAttachment(attachment, { getToken: getOwnToken, request })
}

export async function cleanupOutboxResources(
  record: OutboxRecord,
  access: OutboxUploadAccess,
  discardsUploads: boolean,
): Promise<void> {
  // The uploads are discarded even when removing the local files fails; that error still reaches
  // the caller.
  try {
    await removeOutboxFiles(record)
  } finally {
    if (discardsUploads) discardOutboxUploads(record, access)
  }
}

/** Brings the ledger to the account that is signed in; the returned check throws once that has changed. */
export async function activateCurrentOutbox(): Promise<() => void> {
  const owner = getMobileAuthOwner()
  const check = () => {
    if (!owner.accountKey || !isMobileAuthOwnerCurrent(owner)) throw ownerChanged()
  }
  // The first check stops an absent or outdated owner from activating the ledger, the second
  // catches a change during loading. The caller gets the same check, bound to this owner, for its
  // own later awaits.
  check()
  await mobileDurableOutbox.activate(owner.accountKey)
  check()
  return check
}

export async function reconcileMobileOutboxDrafts(sessionId: string): Promise<void> {
  // Without an account this ends quietly, where `activateCurrentOutbox` would throw.
  if (!getMobileAuthOwner().accountKey) return
  await activateCurrentOutbox()
  await mobileDurableOutbox.reconcileDrafts(sessionId)
}

/**
 * Narrows the five stored states to the three phases of an item. The phase inside the stored item
 * is overridden by this one, so the record's state decides what is shown.
 */
const PHASES = {
  queued: 'uploading',
  sending: 'dispatching',
  confirming: 'dispatching',
  'host-owned': 'dispatching',
  failed: 'failed',
} as const

/** The item as a pending row shows it, with the pictures that the phone has kept. */
export function durableOutboxDisplayItem(record: OutboxRecord): OutboxItem {
  const { item, uploads, state, error, failedUploadSlot } = record
  return {
    ...item,
    phase: PHASES[state],
    enqueueError: error ?? null,
    ...(failedUploadSlot !== undefined && { failedUploadSlot }),
    slotMeta: item.slotMeta.map((meta, slot) => {
      // Matched by slot number, since `uploads` need not have an entry for each slot; without a
      // retained copy the slot keeps its stored preview.
      const kept = uploads.find((entry) => entry.slot === slot)
      return kept ? { ...meta, previewUri: durableOutboxUploadUri(record, kept) } : meta
    }),
  }
}
