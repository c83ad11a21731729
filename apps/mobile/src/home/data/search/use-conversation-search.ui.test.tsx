/*
 * Mounts the search hook against a faked device link and fake timers, so that the time between
 * typing and asking is stepped through by hand. openSearch logs the queries that reach the link
 * and hands out a function that mounts the hook; mounts from the same openSearch share the link
 * and the retained state. The tests read status, hits and query off the rendered hook.
 */
import { act, renderHook } from '@testing-library/react'
import type { ReactNode } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type DeviceLink, DeviceLinkContext } from '@/device-link/provider/device-link-context'
import { HomeViewSession } from '../home-view-session'
import { useConversationSearch } from './use-conversation-search'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A search on one computer, and what that was asked for. */
function openSearch() {
  const asked: string[] = []
  const invoke = async (_: string, __: string, [request]: { query: string }[]) => {
    asked.push(request?.query ?? '')
    return { results: [{ session: { id: 's', title: 'Fix it', status: 'active' }, matchKind: 'title', rankScore: 1 }] }
  }
  const link = { operations: { invoke } } as unknown as DeviceLink
  const wrapper = ({ children }: { children: ReactNode }) => (
    <DeviceLinkContext.Provider value={link}>{children}</DeviceLinkContext.Provider>
  )
  // Made once, outside show: a second mount gets this same object, which is how the words outlive
  // an unmount.
  const retainedState = new HomeViewSession()
  const show = () =>
    renderHook(
      (deviceName: string) => {
        const origins = [{ deviceId: 'pc', deviceName, reachable: true, workingDirs: null }]
        return useConversationSearch({ origins, enabled: true, retainedState })
      },
      { wrapper, initialProps: 'Desk' },
    )
  return { asked, show }
}

test('typing starts one search, its answer shows, and the words are there when the screen comes back', async () => {
  const { asked, show } = openSearch()
  const { result, unmount } = show()
  for (const query of ['f', 'fi', 'fix']) {
    act(() => result.current.setQuery(query))
    await act(() => vi.advanceTimersByTimeAsync(100))
  }
  expect(result.current.status).toBe('searching')
  // 350 ms after the last letter in all. "f" and "fi" had just 100 ms each before the next letter
  // came, too little to be asked.
  await act(() => vi.advanceTimersByTimeAsync(250))
  expect(asked).toEqual(['fix'])
  expect([result.current.status, result.current.results[0]?.title]).toEqual(['ready', 'Fix it'])
  unmount()
  expect(show().result.current.query).toBe('fix')
})

test('hits stay while the same search begins anew, and go with another filter', async () => {
  const { result, rerender } = openSearch().show()
  const titles = () => [result.current.status, ...result.current.results.map(({ title }) => title)]
  act(() => result.current.setQuery('fix'))
  await act(() => vi.advanceTimersByTimeAsync(250))
  // The name is part of the origins, so a new one starts the search again. No time passes before
  // the check, so the hits seen there are still the earlier ones.
  rerender('Desk, renamed')
  expect(titles()).toEqual(['searching', 'Fix it'])
  act(() => result.current.setStatusFilter('archived'))
  expect(titles()).toEqual(['searching'])
})
