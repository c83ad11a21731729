/*
 * Runs the invitation model against a fake account and a hand-driven clock, without the sheet. The
 * tests cover a repeated acceptance, expiry during the preview and the errors for unusable links.
 * After each step that waits for the account, settle lets the pending promises finish before the
 * status is read.
 */
import { expect, test, vi } from 'vitest'
import { CodedError } from '@/lib/coded-error'
import { ManualClock, settle } from '@/lib/manual-clock'
import { ChatInviteModel } from './chat-invite-model'

const LINK = `zephyn://chat-invite/${'a'.repeat(43)}`
const PREVIEW = { groupId: 'g', name: 'Balcony', joined: false, expiresAt: null }

function invitation(validMs?: number) {
  const clock = new ManualClock()
  // Without validMs the spread adds nothing, and the invitation keeps its null expiry, which means
  // no end.
  const preview = validMs && { expiresAt: clock.now() + validMs }
  const acceptInvite = vi.fn(async (_token: string, _operationId: string) => ({ groupId: 'g' }))
  const previewInvite = vi.fn(async () => ({ ...PREVIEW, ...preview }))
  const onClose = vi.fn()
  const account = { enabled: true, current: () => true, client: { acceptInvite, previewInvite } }
  const options = { account, resolveShare: async () => '', onTarget: () => undefined, onClose, clock }
  const model = new ChatInviteModel(options as never)
  return { model, clock, acceptInvite, previewInvite, onClose }
}

test('after a lost answer the same acceptance is sent again', async () => {
  const { model, acceptInvite, onClose } = invitation()
  acceptInvite.mockRejectedValueOnce(new Error('offline'))
  model.show(LINK)
  await settle()
  model.accept()
  await settle()
  expect(model.status.get()).toMatchObject({ phase: 'error', error: 'uncertain', preview: { name: 'Balcony' } })
  model.retry()
  await settle()
  // Two calls but one distinct operation id: the retry repeats the first acceptance instead of
  // starting another.
  expect(new Set(acceptInvite.mock.calls.map(([, operationId]) => operationId)).size).toBe(1)
  expect([acceptInvite.mock.calls.length, onClose.mock.calls.length, model.takeJoined()]).toEqual([2, 1, 'g'])
})

test('an invitation runs out while it is being read', async () => {
  const { model, clock } = invitation(60_000)
  model.show(LINK)
  await settle()
  expect(model.status.get().phase).toBe('preview')
  await clock.advance(60_000)
  // The moment of expiry itself already counts as expired, and the preview is gone from the
  // status.
  expect(model.status.get()).toEqual({ phase: 'error', error: 'expired' })
})

test('says what is wrong with a link', async () => {
  const { model, previewInvite } = invitation()
  previewInvite.mockRejectedValueOnce(new CodedError('INVITATION_UNAVAILABLE'))
  model.show(LINK)
  await settle()
  expect(model.status.get().error).toBe('invalid')
  model.edit()
  model.setInput('not a link')
  model.read()
  // No settle is needed here, because a format error is set before the first await.
  expect(model.status.get().error).toBe('format')
})
