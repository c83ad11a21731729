/*
 * Checks with fake timers that followEventLines returns promptly when it is aborted during the
 * pause after a failed connection.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { followEventLines } from './event-lines.web'

afterEach(() => void vi.useRealTimers())

test('whoever stops listening between two attempts makes room at once', async () => {
  vi.useFakeTimers()
  const listening = new AbortController()
  const offline = { open: () => Promise.reject(new Error('offline')), take: async () => undefined }
  const following = followEventLines(offline, listening.signal)
  await vi.advanceTimersByTimeAsync(500)
  listening.abort()
  // The first pause lasts 1000 ms, so at 600 ms only the abort can have ended it.
  const later = vi.advanceTimersByTimeAsync(100).then(() => 'still waits')
  expect(await Promise.race([following, later])).toBe('over')
})
