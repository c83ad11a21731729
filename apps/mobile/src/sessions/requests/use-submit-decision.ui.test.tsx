/*
 * Checks that `useSubmitDecision` clears the error text through `onError(null)` when its component
 * unmounts, and not already when it mounts. No decision is sent, so an empty transport is enough.
 */
import { renderHook } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { useSubmitDecision } from './use-submit-decision'

vi.mock('@/device-link/provider/use-host-transport', () => ({ useMobileTamberTransport: () => ({}) }))

test('what went wrong with a request leaves with its card', () => {
  const onError = vi.fn()
  const item = { request: { kind: 'permission', requestId: 'r' } }
  const { unmount } = renderHook(() => useSubmitDecision({ deviceId: 'd', sessionId: 's', item, onError }))
  expect(onError).not.toHaveBeenCalled()
  unmount()
  expect(onError).toHaveBeenCalledWith(null)
})
