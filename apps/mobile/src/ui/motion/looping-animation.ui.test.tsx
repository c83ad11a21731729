/*
 * Checks that a loop mounted in the background stands still and starts once the app becomes
 * active, without being mounted again.
 */
import { act, render, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { setAppState } from '@/platform/device/app-state.node'
import { useLoopingAnimation } from './looping-animation'

function Loop() {
  return <p>{useLoopingAnimation() ? 'running' : 'still'}</p>
}

test('an indicator that appeared while the app was away starts when the app returns', async () => {
  // Set before rendering, so that the component first reads the background state and must learn of
  // the return through its subscription.
  setAppState('background')
  render(<Loop />)
  // The system's answer about reduced motion comes later.
  await act(async () => {})
  expect(screen.getByText('still')).toBeTruthy()
  act(() => setAppState('active'))
  expect(screen.getByText('running')).toBeTruthy()
})
