/*
 * Tests how the phone reads, changes and listens to the project order that a computer keeps. Calls
 * to the host are replaced by small functions, so the tests see the exact request and choose the
 * reply. The stamps last accepted are shared state of the module under test, which is why they are
 * cleared before each test.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { DeviceInvoke } from './device-link-types'
import {
  applyHostProjectOrder,
  applyRemoteProjectOrderPush,
  controllerKeysFromHost,
  fetchHostProjectOrder,
  resetRemoteProjectOrderPushFence,
  subscribeRemoteProjectOrderChanged,
} from './host-project-order'

beforeEach(() => resetRemoteProjectOrderPushFence())

test('only the order of this account counts, and never one older than the last', () => {
  // The `ownerStamp` key is left out when there is no stamp, because the code under test looks at
  // whether the key exists.
  const push = (ownerStamp?: unknown, controllerDataOwnerId: string | null = 'me') =>
    applyRemoteProjectOrderPush('pc', {}, { controllerDataOwnerId, ...(ownerStamp !== undefined && { ownerStamp }) })
  const stamp = (ownerGeneration: unknown, dataOwnerId = 'me') => ({ dataOwnerId, ownerGeneration })
  // A push without a stamp counts until the computer has sent one. After generation 5 the same
  // bare push is refused.
  expect([push(), push(stamp(5), null), push(stamp(5)), push()]).toEqual([true, false, true, false])
  // Against the remembered 5, generation 4 is older and 5 is equal, which still counts. A higher
  // number does not help another owner, nor does a number written as text.
  expect([push(stamp(4)), push(stamp(5)), push(stamp(9, 'you')), push(stamp('6'))]).toEqual([false, true, false, false])
  resetRemoteProjectOrderPushFence('pc')
  expect([push(), push(stamp(4))]).toEqual([true, true])
})

test('an order whose owner stands beside it can be changed by the user', () => {
  const heard = vi.fn()
  onTestFinished(subscribeRemoteProjectOrderChanged(heard))
  const ownerStamp = { dataOwnerId: 'me', ownerGeneration: 1 }
  applyRemoteProjectOrderPush('pc', { authoritative: true }, { controllerDataOwnerId: 'me', ownerStamp })
  expect(heard).toHaveBeenCalledWith('pc', expect.objectContaining({ ownerStamp }))
})

test('the host gets its own spelling back, and only its own projects', async () => {
  const invoke = vi.fn(async () => ({
    authoritative: true,
    projectOrder: 'custom',
    manualProjectOrder: ['local:C:\\Work\\'],
  }))
  const read = await fetchHostProjectOrder(invoke as unknown as DeviceInvoke, 'pc:1')
  if (read.kind !== 'ok') throw new Error(read.kind)
  const keys = controllerKeysFromHost('pc:1', read.snapshot)
  expect(keys).toEqual(['device:pc%3A1:c:/work'])
  // The laptop's key is dropped, the unknown path just loses its last slash, and the known one
  // returns as `C:\Work\`.
  await applyHostProjectOrder(invoke as unknown as DeviceInvoke, 'pc:1', {
    ownerStamp: { dataOwnerId: 'me', ownerGeneration: 2 },
    manualProjectOrder: ['device:laptop:/x', 'device:pc%3A1:/home/New/', ...keys],
    knownHostKeys: read.snapshot.manualProjectOrder,
    projectOrder: 'custom',
  })
  expect(invoke).toHaveBeenLastCalledWith('pc:1', 'sidebar-settings:apply-project-order', [
    {
      dataOwnerId: 'me',
      ownerGeneration: 2,
      manualProjectOrder: ['local:/home/New', 'local:C:\\Work\\'],
      projectOrder: 'custom',
    },
  ])
})

test.each([
  ['DEVICE_LINK_REMOTE_DISABLED', 'unavailable'],
  ['INVOKE_TIMEOUT', 'transient'],
])('%s reads as %s', async (code, kind) => {
  const invoke = (() => Promise.reject(Object.assign(new Error(), { code }))) as DeviceInvoke
  expect(await fetchHostProjectOrder(invoke, 'pc')).toEqual({ kind })
})
