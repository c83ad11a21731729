/*
 * Runs useHomeList against the real session store: each test fills the store, renders the hook,
 * sends changes through the store and reads the resulting rows. Covered are the preview text, the
 * order by priority and the reuse of unchanged rows.
 */
import { act, renderHook } from '@testing-library/react'
import { afterEach, expect, test } from 'vitest'
import { remoteSessionStore as store } from '@/sessions/store/remote-session-store'
import { row } from '@/sessions/store/store-fixtures'
import { normalizeHomeViewPreferences } from '../preferences/home-view-preferences'
import { useHomeList } from './use-home-list'

// The store is shared by the whole module, so sessions left in it would show up in the next test.
afterEach(() => act(() => store.clear()))
const TIME = '2026-03-01T12:00:00.000Z'
/**
 * A fixed time keeps ages out of the comparison of rows.
 */
const now = Date.parse(TIME)
const preferences = normalizeHomeViewPreferences({ groupByProject: false, sortBy: 'priority' })

test('a task shows what the phone has heard of it where its computer lists no words', () => {
  const task = { id: 'a', title: 'a', status: 'active' as const, createdAt: TIME, updatedAt: TIME }
  act(() => store.setDeviceSessions('desk', 'Desk', [task]))
  const { result } = renderHook(() => useHomeList({ preferences, selectedDeviceId: null, now }))
  act(() => store.applySessionActivity('desk', { sessionId: 'a', phase: 'running' }))
  act(() => {
    // The session itself carries no preview, so the text can only come from this message.
    store.setMessages('a', [row(1, { sessionId: 'a', content: 'The fern is fine.' })])
    store.applySessionActivity('desk', { sessionId: 'a', phase: 'completed' })
  })
  const [shown] = result.current.sections.flatMap(({ data }) => data)
  expect(shown?.kind === 'session' && shown.item.messagePreview).toBe('The fern is fine.')
})

test('the list follows what tasks do, and keeps the rows of all others', () => {
  const task = (id: string) => ({ id, title: id, status: 'active' as const, createdAt: TIME, updatedAt: TIME })
  act(() => store.setDeviceSessions('desk', 'Desk', ['a', 'b', 'c'].map(task)))
  const { result } = renderHook(() => useHomeList({ preferences, selectedDeviceId: null, now }))
  const rows = () => result.current.sections.flatMap(({ data }) => data)
  const before = rows()
  expect(before.map(({ key }) => key)).toEqual(['chat:a', 'chat:b', 'chat:c'])
  act(() => store.applyRemotePush('desk', 'local-db:sessions:patched', { sessionId: 'b', patch: { title: 'New' } }))
  // Compared by reference: only the renamed task may get a new row object, or unchanged rows would
  // render again.
  expect(rows().map((row, at) => row === before[at])).toEqual([true, false, true])
  act(() => store.applySessionActivity('desk', { sessionId: 'c', phase: 'needs-interaction', attention: true }))
  // All three have the same times, so it is the attention alone that lifts c to the top.
  expect(rows().map(({ key }) => key)).toEqual(['chat:c', 'chat:a', 'chat:b'])
})
