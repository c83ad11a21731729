/*
 * Checks how often `followWhileOpen` starts its work while a replaced `subscribe` feeds it network
 * notices.
 */
import { expect, test, vi } from 'vitest'
import { networkState } from '@/platform/network/network-state'
import type { NetworkNotice } from '@/platform/network/network-state-types'
import { followWhileOpen } from './follow-while-open'

test('begins anew on another network, not when the same one is told again', async () => {
  let tell = (_notice: NetworkNotice) => {}
  vi.spyOn(networkState, 'subscribe').mockImplementation((listener) => {
    tell = listener
    return () => {}
  })
  const present = await networkState.read()
  const follow = vi.fn(() => () => {})
  const end = followWhileOpen(follow)
  // Lets the first network reading settle, so that the first notice is compared with it and starts
  // nothing new.
  await Promise.resolve()
  const begun = [present, { type: 'CELLULAR' }, { type: 'CELLULAR' }].map((notice) => {
    tell(notice)
    return follow.mock.calls.length
  })
  end()
  expect(begun).toEqual([1, 2, 2])
})
