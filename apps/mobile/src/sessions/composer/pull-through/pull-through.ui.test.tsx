/*
 * Checks the handover rule by itself, then the follower together with the real composer resize.
 * The second test writes events straight into the bridge, in place of a finger, and reads the
 * height during the drag and after it. Its steps build on each other, so their order and ids
 * matter.
 */
import { act, render, renderHook, waitFor } from '@testing-library/react'
import { expect, it, test, vi } from 'vitest'
import { useComposerResize } from '../resize/use-composer-resize'
import { PullThroughFollower, useComposerPullThroughBridge } from './pull-through-bridge'
import { shouldHandOffToComposer } from './pull-through-rules'

it.each([
  ['comes down into the composer', { previousY: 690, y: 705 }, true],
  ['is still above it', { previousY: 680, y: 690 }, false],
  ['comes back up across its edge', { previousY: 720, y: 705 }, false],
])('a finger that %s', (_, finger, isHandedOff) => {
  expect(shouldHandOffToComposer({ ...finger, composerTop: 700 })).toBe(isHandedOff)
})

test('a finger out of the messages pulls the composer down; a later one only with a number of its own', async () => {
  const putAway = vi.fn()
  const { result: shown } = renderHook(() => ({
    bridge: useComposerPullThroughBridge(),
    resize: useComposerResize({ scope: 'task', maxHeight: 300, toolsHeight: 42, isOpen: true, onSnapToAuto: putAway }),
  }))
  const { bridge, resize } = shown.current
  render(<PullThroughFollower bridge={bridge} drag={resize.drag} armed />)
  act(() => resize.setContentHeight(54))
  for (let line = 0; line < 4; line++) act(() => shown.current.resize.adjustByLine(1))
  expect([shown.current.resize.height, bridge.armed.get()]).toEqual([150, true])

  /** Each step is seen, as in a frame of its own. */
  const pull = async (id: number, active: boolean, y: number, successful = false) => {
    const event = { id, active, startY: 700, y, successful }
    await act(async () => {
      bridge.event.set(event)
      await new Promise((resolve) => setTimeout(resolve, 50))
    })
  }
  // The finger is 40 below `startY` (740 - 700), so the composer shrinks from 150 to 110 while the
  // drag lasts.
  await pull(1, true, 740)
  expect(resize.drag.height.get()).toBe(110)
  // Released without success, so the height from before the pull comes back.
  await pull(1, false, 740)
  expect(shown.current.resize.height).toBe(150)

  // Id 1 has been seen already, so this event starts nothing and the drag height stays at -1, its
  // value while no drag runs.
  await pull(1, true, 760)
  expect(resize.drag.height.get()).toBe(-1)
  // A new id is followed again, and the successful release keeps 150 - 40 = 110.
  await pull(2, true, 740)
  await pull(2, false, 740, true)
  await waitFor(() => expect(shown.current.resize.height).toBe(110))

  // A pull of 150 is more than the 110 that is left. `putAway` fires during the move, the release
  // must not fire it again, and the height settles at the content's 54.
  await pull(3, true, 850)
  expect(putAway).toHaveBeenCalledTimes(1)
  await pull(3, false, 850, true)
  expect(putAway).toHaveBeenCalledTimes(1)
  expect(shown.current.resize.height).toBe(54)
})
