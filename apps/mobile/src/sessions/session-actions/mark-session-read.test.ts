/*
 * Marks a session as read against a fake computer and looks at the channels that got through. One
 * test changes the session just before sending, the other lets the computer refuse.
 */
import { beforeEach, expect, test } from 'vitest'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { CodedError } from '@/lib/coded-error'
import { remoteSessionStore as store } from '../store/remote-session-store'
import { markSessionRead } from './mark-session-read'

const now = '2026-03-01T10:00:00.000Z'
const session = { id: 's', title: 'Beds', status: 'active' as const, updatedAt: now, createdAt: now, source: null }

/**
 * The refusal hits only channels that start with 'notification:', and a refused or withdrawn call
 * is not recorded in sent.
 */
function host(refusal?: Error, before: () => void = () => {}) {
  const sent: string[] = []
  const invoke = (async (
    _device: string,
    channel: string,
    _args: unknown[] = [],
    options?: { preSend?: () => void },
  ) => {
    // The change comes before preSend, so that hook is the last chance to stop a request whose
    // session has moved on.
    before()
    options?.preSend?.()
    if (refusal && channel.startsWith('notification:')) throw refusal
    sent.push(channel)
    return channel.endsWith('index-runs') ? { runs: [] } : []
  }) as DeviceInvoke
  return { sent, invoke }
}
beforeEach(() => {
  store.clear()
  store.setDeviceSessions('desk', 'Desk', [session as never])
})

test('a receipt is not sent for a task that has gone on since', async () => {
  const seen = host()
  await markSessionRead(session, 'desk', seen.invoke)
  expect(seen.sent).toContain('notification:clear-session-attention')
  // The session starts running while the request is on its way, which makes the receipt outdated.
  const late = host(undefined, () => store.setSessionRunning('s', true))
  await markSessionRead(session, 'desk', late.invoke)
  expect(late.sent).not.toContain('notification:clear-session-attention')
})

test('an older computer without marks is no failure, any other refusal is', async () => {
  // This code alone is forgiven; the plain Error below has to reach the caller.
  const older = host(new CodedError('CHANNEL_NOT_ALLOWED', '[CHANNEL_NOT_ALLOWED] no'))
  await markSessionRead(session, 'desk', older.invoke)
  await expect(markSessionRead(session, 'desk', host(new Error('disk full')).invoke)).rejects.toThrow('disk full')
})
