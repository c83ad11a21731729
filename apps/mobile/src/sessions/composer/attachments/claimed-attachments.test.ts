/*
 * Tests what a claim hands over while a marked picture is still uploading, and for a file that
 * lies on one computer. The intake is a bare object with the few methods that are called, but the
 * contents are a real store, so release shows its effect there. The first test goes on through
 * buildOutboxItem, where the order becomes visible.
 */
import { expect, test, vi } from 'vitest'
import { createStore } from '@/lib/store'
import type { MobileAttachment } from '../../outbox/attachments/attachment-record'
import { buildOutboxItem } from '../../outbox/records/outbox-item'
import type { ComposerAttachmentIntake } from './attachment-intake'
import { claimAttachments } from './claimed-attachments'
import type { ComposerContents } from './composer-contents'

test('a picture that was marked goes out once, in its place, although the marked one is still on its way', () => {
  const attachments = ['a', 'b'].map((id) => ({ id, name: id, category: 'image' }) as MobileAttachment)
  const contents = createStore<ComposerContents>({ attachments, previews: {} })
  const discardUploaded = vi.fn()
  const uploads = [
    { localId: 'new', name: 'new', end() {} },
    { localId: 'marked', name: 'a, marked', replacesAttachmentId: 'a', end() {} },
  ]
  const intake = { claimPendingUploads: () => uploads, discardUploaded } as never as ComposerAttachmentIntake
  const claim = () => claimAttachments(intake, contents, () => undefined)
  // Claiming empties the store, so without this release the second claim would find no
  // attachments.
  claim().release()
  expect(contents.get().attachments).toEqual(attachments)

  const { commit, readyAttachments, claimedUploads, attachmentOrder } = claim()
  const message = { clientId: 'm', sessionId: 's', text: '', permissionModeAtSend: 'ask' }
  const { slotMeta } = buildOutboxItem({ ...message, readyAttachments, claimedUploads, attachmentOrder })
  // Only b is ready, in slot 0, and the uploads take slots 1 and 2. Since a maps to slot 2, the
  // order is 2, 0, 1.
  expect(slotMeta.map(({ name }) => name)).toEqual(['a, marked', 'b', 'new'])
  commit()
  expect(discardUploaded.mock.calls).toEqual([[attachments[0]]])
})

test('a file that went straight to one computer is missing on another', () => {
  const attachments = [{ id: 'a', name: 'a', path: 'zephyn-peer-attach://a' } as MobileAttachment]
  const intake = { claimPendingUploads: () => [], getUploadedSource: () => ({ deviceId: 'mac' }) }
  const claimed = claimAttachments(
    intake as never,
    createStore<ComposerContents>({ attachments, previews: {} }),
    () => undefined,
  )
  expect(['mac', 'pc'].map(claimed.lieElsewhere)).toEqual([false, true])
})
