import { renderHook, waitFor } from '@testing-library/react'
import type { ReactNode } from 'react'
import { expect, test } from 'vitest'
import { DeviceLinkContext } from '@/device-link/provider/device-link-context'
import { createStore } from '@/lib/store'
import { useTaskTagsEditor } from './use-task-tags-editor'

test('without a connection the tags are not waited for', async () => {
  const operations = {
    getConnectionState: () => ({ status: 'stopped', connectionEpoch: 0 }),
    getPresenceAvailability: () => null,
    invoke: async (_device: string, _channel: string, _args: unknown[], options: { preSend(): void }) =>
      options.preSend(),
  }
  const wrapper = ({ children }: { children: ReactNode }) => (
    <DeviceLinkContext.Provider value={{ state: createStore({}), operations } as never}>
      {children}
    </DeviceLinkContext.Provider>
  )
  const { result } = renderHook(() => useTaskTagsEditor({ id: 's' } as never, 'pc', false), { wrapper })
  await waitFor(() => expect(result.current.state.get()).toMatchObject({ isLoaded: false, error: 'offline' }))
})
