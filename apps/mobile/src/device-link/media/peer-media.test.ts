/*
 * Checks the budget and lifetime of staged files, and what file diagnostics may put in a log. The
 * staging state belongs to the module, so it is cleared after each test, along with the fake
 * clock.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { errorText, mediaExtOf } from './file-read-diagnostics'
import { canStagePeerMedia, clearPeerMedia, peerMediaUri, recordPeerMedia, releasePeerMedia } from './peer-media'

const GB = 1_073_741_824
afterEach(() => {
  clearPeerMedia()
  vi.useRealTimers()
})

test('staged files share one budget and go by themselves', async () => {
  vi.useFakeTimers()
  const dispose = vi.fn()
  const stage = (size: number, uri: string) => recordPeerMedia({ size }, uri, dispose)
  expect([2 * GB + 1, -1, 1.5].map((size) => stage(size, 'x'))).toEqual([false, false, false])
  // 2 GB + 1 GB + 1 GB fill the budget of 4_294_967_296 bytes exactly, so even one more byte is
  // refused.
  expect([stage(2 * GB, 'a'), stage(GB, 'b'), stage(GB, 'c'), stage(1, 'd')]).toEqual([true, true, true, false])
  releasePeerMedia('c')
  // The second release finds no entry; otherwise the size of c would be subtracted twice.
  releasePeerMedia('c')
  const result = { size: 1 }
  expect(recordPeerMedia(result, 'd', dispose)).toBe(true)
  expect(peerMediaUri(result)).toBe('d')
  await vi.advanceTimersByTimeAsync(300_000)
  // One call comes from releasing c, three from the timers of a, b and d.
  expect(dispose).toHaveBeenCalledTimes(4)
  // Needed is twice the size plus the reserve: 2_147_483_648 + 268_435_456 = 2_415_919_104.
  expect([canStagePeerMedia(GB, 2_415_919_103), canStagePeerMedia(GB, 2_415_919_104)]).toEqual([false, true])
})

test('logs name kinds of files, never the files', () => {
  expect(mediaExtOf('zqt-file://open?path=%2Fhome%2Fada%2Fa.tar.PNG&x=1')).toBe('png')
  expect(['a.123456789', 'zqt-file://open?path=%ZZ'].map(mediaExtOf)).toEqual(['', ''])
  const message = 'GET https://oss.example/a?sig=1 failed for file:///data/a b at /home/ada/diary.txt'
  expect(errorText(new Error(message))).toBe('GET [redacted-url] failed for [redacted-url] b at [redacted-path]')
  expect(errorText(new Error('no C:\\Users\\ada\\x y'))).toBe('no [redacted-path]')
  expect([errorText(null), errorText(new Error('x '.repeat(300))).length]).toEqual(['', 300])
})
