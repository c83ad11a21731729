/*
 * Tests the editor hook against a made-up device link, with the computer out of reach or coming
 * back. The link's answers are fixed, so what decides each result is the connection status and the
 * presence flag.
 */
import { act, renderHook, waitFor } from '@testing-library/react'
import type { ReactNode } from 'react'
import { expect, test } from 'vitest'
import { DeviceLinkContext } from '@/device-link/provider/device-link-context'
import { createStore } from '@/lib/store'
import { useTaskTagsEditor } from './use-task-tags-editor'

/**
 * The computer starts out absent, whatever the status says.
 */
function openTags(status: string) {
  const state = createStore({})
  let isPresent = false
  const operations = {
    getConnectionState: () => ({ status, connectionEpoch: 0 }),
    getPresenceAvailability: () => isPresent,
    invoke: async (_device: string, _channel: string, _args: unknown[], options: { preSend(): void }) => {
      // Runs the editor's own check first, so an absent computer fails before an answer is given.
      options.preSend()
      return { tags: [], sessions: [] }
    },
  }
  const wrapper = ({ children }: { children: ReactNode }) => (
    <DeviceLinkContext.Provider value={{ state, operations } as never}>{children}</DeviceLinkContext.Provider>
  )
  const { result } = renderHook(() => useTaskTagsEditor({ id: 's' } as never, 'pc', false), { wrapper })
  const comeBack = () =>
    act(async () => {
      isPresent = true
      // The presence flag is a plain variable that React can't see, so the store is set too to
      // make the hook look again.
      state.set({})
    })
  return { read: () => result.current.state.get(), comeBack }
}

test('without a connection the tags are not waited for', async () => {
  const { read } = openTags('stopped')
  await waitFor(() => expect(read()).toMatchObject({ isLoaded: false, error: 'offline' }))
})

test('a computer that comes back is asked for its tags', async () => {
  const { read, comeBack } = openTags('online')
  // The link is online here and only presence is missing, which is enough for the offline error.
  await waitFor(() => expect(read().error).toBe('offline'))
  await comeBack()
  await waitFor(() => expect(read()).toMatchObject({ isLoaded: true, error: null }))
})
