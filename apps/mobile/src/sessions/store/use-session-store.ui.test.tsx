/*
 * Checks the hooks against the shared store itself: what a closed gate holds back, which results
 * stay the same objects, and that an open conversation gets new rows. Changes to the store go
 * through `act`, so React has drawn before the next expectation.
 */
import { act, render, renderHook } from '@testing-library/react'
import { afterEach, expect, test } from 'vitest'
import { useSessionMessages } from './messages/use-session-messages'
import { remoteSessionStore as store } from './remote-session-store'
import { session } from './store-fixtures'
import { RemoteSessionStoreSubscriptionGate } from './subscription-gate'
import { useRemoteSessionDetail, useRemoteSessionTitles, useRemoteSessionUsage } from './use-session-store'

afterEach(() => act(() => store.clear()))
/**
 * Ids come from the position, so a second call with as many titles renames the same sessions.
 */
const list = (...titles: string[]) =>
  act(() =>
    store.setDeviceSessions(
      'desk',
      'Desk',
      titles.map((title, at) => session(`s${at}`, { title })),
    ),
  )

const drawn: (string | undefined)[] = []
function Title({ sessionId }: { sessionId: string }) {
  drawn.push(useRemoteSessionDetail('desk', sessionId)?.title)
  return null
}

test('behind a closed gate a screen keeps what it read, and catches up when it is opened', () => {
  const screen = (enabled: boolean, sessionId = 's0') => (
    <RemoteSessionStoreSubscriptionGate enabled={enabled}>
      <Title sessionId={sessionId} />
    </RemoteSessionStoreSubscriptionGate>
  )
  list('One', 'Two')
  const { rerender } = render(screen(false))
  list('Uno', 'Dos')
  expect(drawn).toEqual(['One'])
  // Another session is another identity, so it is read through the closed gate once: 'Dos', its
  // title at that moment. The later 'Zwei' has to wait.
  rerender(screen(false, 's1'))
  list('Eins', 'Zwei')
  expect(drawn.at(-1)).toBe('Dos')
  // The gate opens in a layout effect after this draw, which still reads 'Dos'; the last entry
  // comes from the draw that follows.
  rerender(screen(true, 's1'))
  expect(drawn.at(-1)).toBe('Zwei')
})

test('titles and totals stay the same records while nothing about them changes', () => {
  list('One', ' ')
  // Made outside the callback of `renderHook`, so the array stays the same identity on each draw.
  const ids = ['s0', 's1', 'unknown']
  const { result } = renderHook(() => ({ titles: useRemoteSessionTitles(ids), usage: useRemoteSessionUsage('s0') }))
  const { titles, usage } = result.current
  expect(titles).toEqual({ s0: 'One' })
  act(() => store.applySessionPatch('desk', 's0', { preview: 'News' }))
  expect([result.current.titles === titles, result.current.usage === usage]).toEqual([true, true])
  act(() => store.applySessionPatch('desk', 's0', { totalCostUsd: 2 }))
  expect(result.current.usage).toMatchObject({ totalCostUsd: 2 })
})

test('an open conversation follows the rows of its session', () => {
  list('One')
  const { result, unmount } = renderHook(() => useSessionMessages('s0', 'desk'))
  act(() => store.appendMessage('s0', { role: 'user', clientId: 'c', content: 'Hi', createdAt: '2026-01-01' }))
  expect(result.current.map(({ content }) => content)).toEqual(['Hi'])
  unmount()
})
