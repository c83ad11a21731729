/*
 * Checks, with fake timers and room for two texts, that writes share one delay, the oldest is
 * dropped and clearing also cancels what still waits.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createKeptTexts } from './kept-texts'

afterEach(() => void vi.useRealTimers())

test('many texts at once wait no longer than one, the last are kept, and none comes back once all are cleared', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const kept = createKeptTexts('test.keptTexts', 2)
  const readAll = () => Promise.all(['a', 'b', 'c'].map(kept.read))
  const writeAll = () => {
    for (const key of ['a', 'b', 'c']) kept.write(key, () => `text of ${key}`)
  }
  writeAll()
  await vi.advanceTimersByTimeAsync(500)
  await expect.poll(readAll).toEqual([null, 'text of b', 'text of c'])
  writeAll()
  await kept.clear()
  await vi.advanceTimersByTimeAsync(500)
  // The second timer still fires, but clear has emptied the waiting texts, so it stores nothing.
  expect(await readAll()).toEqual([null, null, null])
})
