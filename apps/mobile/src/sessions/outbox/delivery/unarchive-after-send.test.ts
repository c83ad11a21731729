import { beforeEach, expect, test } from 'vitest'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import { unarchiveSessionAfterSend } from './unarchive-after-send'

const archived = { id: 's', title: 'Beds', status: 'archived', createdAt: '2026-03-01T10:00:00.000Z' }
const show = (session: object) => store.setDeviceSessions('desk', 'Desk', [session as never])
const status = () => store.getSession('s')?.status

beforeEach(() => store.clear())

/** The changes that reached the computer, and how the session stands while it is asked. */
function host(answer: () => Promise<unknown>) {
  const asked: unknown[] = []
  const invoke = (async (_device: string, _channel: string, args: unknown[]) => {
    // The status is read before the answer is given, so each entry shows whether the store had
    // already changed while the request was under way.
    asked.push([...args, status()])
    return answer()
  }) as DeviceInvoke
  return { asked, invoke }
}

test('an archived session is active from the moment of the send, once', async () => {
  show(archived)
  const { asked, invoke } = host(async () => ({ status: 'active' }))
  // Both calls go through one queue for the session. The second runs after the first, finds the
  // session active and asks for nothing, so a single request is expected.
  await Promise.all([unarchiveSessionAfterSend('s', 'desk', invoke), unarchiveSessionAfterSend('s', 'desk', invoke)])
  expect([asked, status()]).toEqual([[['s', { status: 'active' }, 'active']], 'active'])
})

test('a refusal puts it back and disturbs nobody', async () => {
  show(archived)
  const { invoke } = host(() => Promise.reject(new Error('disk full')))
  await unarchiveSessionAfterSend('s', 'desk', invoke)
  expect(status()).toBe('archived')
})

test.each([
  ['is active', { status: 'active' }, 0],
  ['belongs to a bot', { source: 'bot' }, 0],
  ['works for a team', { brumeRole: 'worker' }, 0],
  ['only its computer knows', {}, 1],
])('a session that %s is asked for %j %i times', async (_, more, count) => {
  const { asked, invoke } = host(async () => ({ status: 'active' }))
  // The store was cleared and nothing is shown here, so the session can only come from this
  // reader.
  await unarchiveSessionAfterSend('s', 'desk', invoke, async () => ({ ...archived, ...more }) as never)
  expect(asked).toHaveLength(count)
})
