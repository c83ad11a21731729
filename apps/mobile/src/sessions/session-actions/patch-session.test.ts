/*
 * Tests how session patches behave when answers come late, fail or are called off. A fake computer
 * records each call and leaves it open, so a test decides the order in which answers and failures
 * arrive. The real store is used and refilled before each test, and expectations read what it
 * shows.
 */
import type { SessionPatch } from 'tamber-shared/records'
import { beforeEach, expect, test, vi } from 'vitest'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { remoteSessionStore as store } from '../store/remote-session-store'
import { patchSession } from './patch-session'

/**
 * A timer runs after the promise callbacks already queued, which gives a patch time to reach the
 * fake computer.
 */
const turn = () => new Promise((resolve) => setTimeout(resolve, 0))
const now = '2026-03-01T10:00:00.000Z'
const session = { id: 's', title: 'Beds', status: 'active', pinnedAt: null, updatedAt: now, createdAt: now }

/** A computer that answers when it is told to. */
function host() {
  const calls: { patch: SessionPatch; answer: (result?: unknown) => void; fail: (error: Error) => void }[] = []
  const invoke = ((_device: string, _channel: string, args: unknown[] = [], options?: { preSend?: () => void }) => {
    // Runs first, as a throw here keeps the call out of the record.
    options?.preSend?.()
    return new Promise<never>((answer, fail) =>
      calls.push({ patch: args[1] as SessionPatch, answer: (result) => answer(result as never), fail }),
    )
  }) as DeviceInvoke
  return { calls, invoke }
}
const shown = () => store.getSession('s')
const row = () => shown() as never

beforeEach(() => {
  store.clear()
  store.setDeviceSessions('desk', 'Desk', [session as never])
})

test('a late failure of the first title does not take the second away', async () => {
  const { calls, invoke } = host()
  // The handler is attached at once, so the early failure does not count as an unhandled
  // rejection.
  const first = patchSession({ session: row(), patch: { title: 'One' }, invoke }).catch((error) => error.message)
  await turn()
  const second = patchSession({ session: row(), patch: { title: 'Two' }, invoke })
  calls[0]?.fail(new Error('no'))
  expect(await first).toBe('no')
  await turn()
  calls[1]?.answer({ title: 'Two', updatedAt: now })
  await second
  expect(shown()?.title).toBe('Two')
})

test('pin and unpin in quick succession never flip back', async () => {
  const { calls, invoke } = host()
  const pin = patchSession({ session: row(), patch: { pinnedAt: now }, invoke })
  await turn()
  const unpin = patchSession({ session: row(), patch: { pinnedAt: null }, invoke })
  expect(shown()?.pinnedAt).toBeNull()
  // This answer has a later time than the row, yet it belongs to the older change and must not
  // bring the pin back.
  calls[0]?.answer({ pinnedAt: now, updatedAt: '2026-03-01T10:00:05.000Z' })
  await pin
  expect(shown()?.pinnedAt).toBeNull()
  await turn()
  calls[1]?.answer({ pinnedAt: null })
  await unpin
  expect(shown()?.pinnedAt).toBeNull()
})

test('a refused archive comes back, one of a session that is gone does not', async () => {
  const { calls, invoke } = host()
  const onGone = vi.fn()
  const refused = patchSession({ session: row(), patch: { status: 'archived', pinnedAt: null }, invoke, onGone })
  await turn()
  expect(shown()).toBeUndefined()
  // A plain failure restores the row, while the NOT_FOUND marker further down removes it for good.
  calls[0]?.fail(new Error('disk full'))
  await expect(refused).rejects.toThrow('disk full')
  expect(shown()?.status).toBe('active')
  expect(onGone).not.toHaveBeenCalled()
  const gone = patchSession({ session: row(), patch: { status: 'archived' }, invoke, onGone })
  await turn()
  calls[1]?.fail(new Error('[NOT_FOUND] no such session'))
  await gone
  expect(shown()).toBeUndefined()
  expect(onGone).toHaveBeenCalledOnce()
})

test('an archive that the user calls off leaves the session in the lists', async () => {
  const { calls, invoke } = host()
  let decide = (_: boolean) => {}
  // The question stays open until the test decides, so the row can be checked while it is out of
  // the lists.
  const preflight = () => new Promise<boolean>((resolve) => (decide = resolve))
  const archive = patchSession({ session: row(), patch: { status: 'archived' }, invoke, preflight })
  await turn()
  const listed = () => store.getHomeSessions().map(({ id }) => id)
  expect(listed()).toEqual([])
  decide(false)
  await archive
  // The row is listed again and the computer has received no call.
  expect([listed(), calls.length]).toEqual([['s'], 0])
})

test('a pin that fails is gone again, also where the computer never spoke of pins', async () => {
  // Here the row lacks the key altogether, so putting back the old value means writing null; an
  // undefined value could leave the pin standing.
  const { pinnedAt: _, ...unpinned } = session
  store.setDeviceSessions('desk', 'Desk', [unpinned as never])
  const { calls, invoke } = host()
  const pin = patchSession({ session: row(), patch: { pinnedAt: now }, invoke })
  await turn()
  calls[0]?.fail(new Error('disk full'))
  await expect(pin).rejects.toThrow('disk full')
  // Both a missing pin and a null one count as unpinned.
  expect(shown()?.pinnedAt ?? null).toBeNull()
})
