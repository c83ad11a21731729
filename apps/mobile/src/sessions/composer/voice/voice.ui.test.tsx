/*
 * Checks two hooks of the voice button through what they return: the draft writer over changes of
 * task, and the recording timer over simulated seconds. The first test collects what gets through
 * in a list, the second reads label and width after each step.
 */
import { act, renderHook } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import { emptyComposerDocument } from '../document/composer-document'
import { useComposerVoiceDraftWriter } from './use-voice-draft-writer'
import { useMobileVoiceRecordingTimer } from './use-voice-timing'

// The second test installs fake timers, which would otherwise outlive it.
afterEach(() => {
  vi.useRealTimers()
})

test('a late dictation is written into no other composer, nor into its own after the user came back', () => {
  const written: string[] = []
  const { result, rerender, unmount } = renderHook(
    ({ id }) => useComposerVoiceDraftWriter(id, ({ draft }) => written.push(`${id}: ${draft}`)),
    { initialProps: { id: 'a' } },
  )
  const say = (write: typeof result.current, draft: string) =>
    write({ draft, initialDocument: emptyComposerDocument(), initialSelection: { start: 0, end: 0 } })
  const first = result.current
  say(first, 'hello')
  rerender({ id: 'b' })
  say(first, 'late')
  // The id is 'a' again but the visit is a new one, so the writer kept from the first visit stays
  // cut off.
  rerender({ id: 'a' })
  say(first, 'much too late')
  say(result.current, 'again')
  unmount()
  say(result.current, 'gone')
  expect(written).toEqual(['a: hello', 'a: again'])
})

test('the time stops with the voice, widens the pill at ten minutes and starts anew', () => {
  vi.useFakeTimers()
  const { result, rerender } = renderHook(useMobileVoiceRecordingTimer, {
    initialProps: { expanded: true, counting: true },
  })
  const after = (seconds: number) => act(() => vi.advanceTimersByTime(seconds * 1_000))
  // 599 seconds give '9:59', four characters and the narrow pill; one more gives '10:00', five
  // characters and the wide one.
  after(599)
  expect(result.current).toEqual({ label: '9:59', pillWidth: 72 })
  after(1)
  rerender({ expanded: true, counting: false })
  after(5)
  expect(result.current).toEqual({ label: '10:00', pillWidth: 80 })
  rerender({ expanded: false, counting: false })
  expect(result.current).toEqual({ label: null, pillWidth: 34 })
  rerender({ expanded: true, counting: true })
  expect(result.current.label).toBe('0:00')
})
