/*
 * Prepares the app to run against a world of its own, in an order that matters: clock, device id,
 * world, network, computer and at last the signed-in session. What it resolves to has the form of
 * a module whose default component just renders its children.
 */
import type { ReactNode } from 'react'
import { BUILD_AUTH_REGION, MOBILE_VISUAL_MOCK_REALDATA_URL } from '@/auth/build-config'
import { DEVICE_ID_KEY } from '@/auth/device-id'
import { setSecureItem } from '@/auth/secure-storage'
import { writePersistedAuthSession } from '@/auth/session/persisted-session'
import { visualMockApiFetch } from './device-services'
import { beginMockTime } from './mock-time'
import { stayInside } from './network-inside'
import { loadVisualRealDataSnapshot } from './real-data'

const PHONE = 'visual-mock-phone'

/** Everything below it meets one signed-in account whose computers and services live in the app itself. */
export async function openMockWorld(): Promise<{ default: (props: { children: ReactNode }) => ReactNode }> {
  beginMockTime()
  await setSecureItem(DEVICE_ID_KEY, PHONE)
  // Imported only here, so that modules first loaded by it start under the mock clock.
  const { createWorldInside } = await import('./world-inside')
  // Has to come before stayInside, after which a fetch of this address would be answered by
  // visualMockApiFetch and not by the network.
  const world = createWorldInside(PHONE, await loadVisualRealDataSnapshot(MOBILE_VISUAL_MOCK_REALDATA_URL))
  stayInside({
    answer: (path, request) => visualMockApiFetch(world, path, request),
    connect: (receive) => world.relay.connect(world.phoneId, receive),
  })
  world.computer.start()
  await writePersistedAuthSession('visual-mock', BUILD_AUTH_REGION)
  return { default: ({ children }) => children }
}
