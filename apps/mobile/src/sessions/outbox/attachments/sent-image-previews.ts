/*
 * Remembers the pictures of sent inputs, so that an arriving message can show the same local
 * picture as its pending row. Entries are written from attachments or from an outbox item, and
 * looked up by attachment id or by likeness. The caller's map is changed in place, and its
 * insertion order serves as age: writing an entry again or releasing its protection makes it the
 * newest, and pruning deletes from the front.
 */
import { outboxSlotImageKey } from '../pending/outbox-display-item'
import { type OutboxItem, outboxItemAttachments } from '../records/outbox-item'
import type { MobileAttachment } from './attachment-record'

/** A picture as it was shown while it was sent, so that the message that arrives shows the very same one. */
export interface SentMessageImagePreview {
  attachmentId: string
  name: string
  /** The reference of which `uri` is the picture. */
  sourceRef: string
  /** The reference by which the message names it now. */
  currentSourceRef: string
  sha256?: string
  uri: string | null
  galleryImageKey?: string
}
/** Of each input its pictures; the oldest entry first. Held by the session's screen. */
export type SentImagePreviews = Map<string, SentMessageImagePreview[]>

/**
 * Counts inputs without protection, over all sessions in the map.
 */
const KEPT_INPUTS = 64
const NOBODY: ReadonlySet<string> = new Set()
/**
 * JSON keeps the two ids apart whatever characters they contain.
 */
const keyOf = (sessionId: string, clientId: string) => JSON.stringify([sessionId, clientId])

export function rememberSentMessageImagePreviews(
  previews: SentImagePreviews,
  sessionId: string,
  clientId: string,
  attachments: readonly MobileAttachment[],
  localUriOf: (attachment: MobileAttachment) => string | null | undefined,
  galleryKeyOf?: (attachment: MobileAttachment) => string | undefined,
  protectedClientIds: ReadonlySet<string> = NOBODY,
): void {
  const key = keyOf(sessionId, clientId)
  // Read before the entry is deleted below, since pictures and gallery keys are carried over from
  // it.
  const before = previews.get(key) ?? []
  const remembered = attachments
    .filter(({ category }) => category === 'image')
    .map((attachment): SentMessageImagePreview => {
      const earlier = before.find(({ attachmentId }) => attachmentId === attachment.id)
      const local = localUriOf(attachment)
      const reference = attachment.url ?? attachment.path
      const galleryImageKey = galleryKeyOf?.(attachment) ?? earlier?.galleryImageKey
      // `sourceRef` must stay with the picture in `uri`. Sent first under reference A with a local
      // picture, then under B without one, the preview keeps A and the old `uri`, while
      // `currentSourceRef` becomes B.
      return {
        attachmentId: attachment.id,
        name: attachment.originalName ?? attachment.name,
        sourceRef: !local && earlier?.uri ? earlier.sourceRef : reference,
        currentSourceRef: reference,
        ...(attachment.sha256 && { sha256: attachment.sha256 }),
        uri: local ?? earlier?.uri ?? null,
        ...(galleryImageKey && { galleryImageKey }),
      }
    })
  // Setting an existing key would leave it in its old place in the map; deleting first moves it to
  // the end. An input that has no images left is thereby forgotten.
  previews.delete(key)
  if (remembered.length === 0) return
  previews.set(key, remembered)
  pruneSentMessageImagePreviews(previews, sessionId, protectedClientIds)
}

export function rememberOutboxImagePreviews(
  previews: SentImagePreviews,
  sessionId: string,
  item: OutboxItem,
  protectedClientIds?: ReadonlySet<string>,
): void {
  // `slotMeta` is read by slot number, which can differ from the position among the attachments
  // because slots may be empty.
  const slotOf = ({ id }: MobileAttachment) => item.attachmentSlots.findIndex((attachment) => attachment?.id === id)
  rememberSentMessageImagePreviews(
    previews,
    sessionId,
    item.clientId,
    outboxItemAttachments(item),
    (attachment) => item.slotMeta[slotOf(attachment)]?.previewUri,
    (attachment) => outboxSlotImageKey(item.clientId, slotOf(attachment)),
    protectedClientIds,
  )
}

export function getSentMessageImagePreview(
  previews: SentImagePreviews,
  sessionId: string,
  clientId: string,
  image: { index: number; name: string; attachmentId?: string; sha256?: string; reference?: string },
): SentMessageImagePreview | null {
  const known = previews.get(keyOf(sessionId, clientId)) ?? []
  const { attachmentId, sha256, reference } = image
  // A given id decides alone. If it is unknown, no similar picture is offered instead.
  if (attachmentId) return known.find((preview) => preview.attachmentId === attachmentId) ?? null
  // The name is not enough: the digest or the current reference must match too.
  const fitting = known.filter(
    (preview) =>
      preview.name === image.name &&
      ((sha256 && preview.sha256 === sha256) || (preview.currentSourceRef || preview.sourceRef) === reference),
  )
  const there = known[image.index]
  // Of several that fit, such as one photo attached twice, the one at the same position wins. If
  // that position does not fit, a sole match is taken and an ambiguous one gives null.
  if (there && fitting.includes(there)) return there
  return fitting.length === 1 ? (fitting[0] ?? null) : null
}

/** Those of protected inputs stay; of the others the newest. */
export function pruneSentMessageImagePreviews(
  previews: SentImagePreviews,
  sessionId: string,
  protectedClientIds: ReadonlySet<string> = NOBODY,
  previouslyProtected: ReadonlySet<string> = protectedClientIds,
): void {
  // Inputs that just lost their protection move to the end, so they are not the first to be
  // pruned. With the default argument nothing was released and nothing moves.
  for (const clientId of previouslyProtected) {
    const key = keyOf(sessionId, clientId)
    const released = protectedClientIds.has(clientId) ? undefined : previews.get(key)
    if (!released) continue
    previews.delete(key)
    previews.set(key, released)
  }
  const kept = new Set([...protectedClientIds].map((clientId) => keyOf(sessionId, clientId)))
  const free = [...previews.keys()].filter((key) => !kept.has(key))
  // With 70 free entries the first 6 go; with 64 or fewer the slice is empty.
  for (const key of free.slice(0, Math.max(0, free.length - KEPT_INPUTS))) previews.delete(key)
}
