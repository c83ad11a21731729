/*
 * Turns the unsent first message of a new session back into something editable, and records what
 * becomes of it. Messages waiting behind it can be folded into its record, so that the composer is
 * filled from one record: the words through its document, the files through the composer's
 * contents and sources. Keeping changed choices and giving the text up both look the stored record
 * up again, and do nothing unless it is still a draft.
 */
import { keptForOwner } from '@/auth/auth-owner'
import { composerContents } from '../../composer/attachments/composer-contents'
import { type ComposerDocument, emptyComposerDocument } from '../../composer/document/composer-document'
import {
  composerDocumentFromSerializedMessage,
  serializeComposerDocument,
} from '../../composer/document/serialized-composer-message'
import { mergeAttachmentsWithinLimit } from '../../outbox/attachments/attachment-record'
import { mobileDurableOutbox as outbox } from '../../outbox/records/mobile-outbox'
import {
  isDurableCreationDraft,
  isDurableOutboxSettled,
  isDurableOutboxUnsent,
  outboxStorageKey,
  type RetainedUpload,
} from '../../outbox/records/outbox-record'
import { recoverOutboxItemsToComposerDraft } from '../../outbox/records/outbox-recovery'
import { durableOutboxUploadUri, retainOutboxFile } from '../../outbox/records/retained-files'
import type { NewSessionDraft } from '../draft/new-session-draft'
import type { WorktreePlan } from '../worktrees/worktree-rules'
import { type CreationRecord, changeCreation, findStored, givenUpCreation, isCreation } from './creation-records'

/** What was sent behind the first message, while its session was awaited, comes back with it. */
export async function mergeNewSessionEditFollowUps(record: CreationRecord): Promise<CreationRecord> {
  const { deviceId, item } = record
  const followUps = outbox
    .getSnapshot()
    .filter(
      (other) =>
        other.deviceId === deviceId &&
        other.item.sessionId === item.sessionId &&
        !other.creation &&
        !isDurableOutboxSettled(other) &&
        isDurableOutboxUnsent(other),
    )
  if (followUps.length === 0) return record
  const items = [item, ...followUps.map((other) => other.item)]
  const uploads: RetainedUpload[] = [...record.uploads]
  // Slot numbers count from zero within each message, so a follow-up's uploads move up by the
  // slots before them. With 2 slots in the first message and 1 in the next, that one's slot 0
  // becomes 2, and slot 1 of a third message becomes 4. This matches the order in which
  // `attachmentSlots` is joined below.
  let slots = item.attachmentSlots.length
  for (const other of followUps) {
    for (const entry of other.uploads) {
      const source = { ...entry, uri: durableOutboxUploadUri(other, entry) }
      uploads.push(await retainOutboxFile(record, slots + entry.slot, source))
    }
    slots += other.item.attachmentSlots.length
  }
  const { document } = recoverOutboxItemsToComposerDraft(items)
  // Spreading `item` first keeps the identity of the first message, while its text and slots give
  // way to the joined ones.
  const merged = {
    ...item,
    ...serializeComposerDocument(document),
    attachmentSlots: items.flatMap(({ attachmentSlots }) => attachmentSlots),
    slotMeta: items.flatMap(({ slotMeta }) => slotMeta),
    ...{ slotByLocalId: {}, waitingIds: [], failedIds: [] },
  }
  // The joined message is written before the follow-ups are marked as done. If this write throws,
  // they stay as they were; a failure to mark one of them is swallowed and does not stop the rest.
  const written = await outbox.update(record, { item: merged, uploads }, followUps)
  for (const other of followUps)
    await outbox.update(other, { state: 'host-owned', cleanupOutcome: 'accepted' }).catch(() => undefined)
  return written as CreationRecord
}

export const documentOfCreation = ({ item }: CreationRecord): ComposerDocument =>
  item.text ? composerDocumentFromSerializedMessage(item.text, item) : emptyComposerDocument()

/** A composer keeps its files while the app runs: brought back once more, they would stand there twice, or again. */
const filledFrom = keptForOwner(() => new Set<string>())

/** Brings the attachments back into the composer; gives those that were never uploaded, as files. */
export function fillComposer(record: CreationRecord, scope: string) {
  const key = outboxStorageKey(record)
  // A second call for the same record also gives no files to upload, not just no attachments.
  if (filledFrom().has(key)) return []
  filledFrom().add(key)
  const { contents, sources } = composerContents(scope)
  const { attachmentSlots } = record.item
  const previews: Record<string, string> = {}
  for (const entry of record.uploads) {
    const attachment = attachmentSlots[entry.slot]
    // An empty slot means that the file was never uploaded. It gets no preview or source here and
    // is handed to the caller at the end instead.
    if (!attachment) continue
    const uri = durableOutboxUploadUri(record, entry)
    if (entry.kind === 'image') previews[attachment.id] = uri
    if (!sources.has(attachment.id))
      sources.set(attachment.id, { ...entry, uri, localId: attachment.id, deviceId: record.deviceId })
  }
  const back = attachmentSlots.filter((attachment) => attachment !== null)
  // What the composer holds now is merged in, not replaced; for an attachment known to both, its
  // current preview wins.
  contents.set((held) => ({
    ...held,
    attachments: mergeAttachmentsWithinLimit(back, held.attachments).merged,
    previews: { ...previews, ...held.previews },
  }))
  return record.uploads
    .filter(({ slot }) => !attachmentSlots[slot])
    .map((entry) => ({ ...entry, uri: durableOutboxUploadUri(record, entry) }))
}

export interface DraftChoices {
  device: { deviceId: string; name: string } | undefined
  draft: NewSessionDraft
  worktree: WorktreePlan | undefined
}

/** Keeps what was changed about a text that waits to be sent again. Its words are kept by the composer itself. */
export async function persistNewSessionDraftEdit(
  record: CreationRecord,
  { device, draft, worktree }: DraftChoices,
): Promise<void> {
  const stored = findStored(outbox, record)
  if (!stored || !isDurableCreationDraft(stored)) return
  // The change builds on the record as it is at the time of writing. The first message is taken
  // from there, so the one in the passed draft is ignored, and the choices originally sent stay
  // beside `edited`.
  await outbox.editCreationDraft(stored, (now) => {
    if (!isCreation(now)) return now
    const { firstMessage } = now.creation.draft
    // It serves a session that was asked for only as long as nothing about it changes.
    return { ...now, creation: { ...now.creation, edited: { device, draft: { ...draft, firstMessage }, worktree } } }
  })
}

/** Nothing is left of the text: it does not come back. */
export async function forgetCreationDraft(record: CreationRecord): Promise<void> {
  const stored = findStored(outbox, record)
  if (stored && isCreation(stored) && isDurableCreationDraft(stored))
    await changeCreation(outbox, record, (now) => givenUpCreation(now))
}
