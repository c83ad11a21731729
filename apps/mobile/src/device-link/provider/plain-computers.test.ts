/*
 * Joins a test network with an extra computer, Attic, and checks that it can be opened and queried
 * when onlyEncrypted is false, and that openLink rejects when that option is left out.
 */
import { expect, test, vi } from 'vitest'
import { joinNetwork } from './testing/join-network'

const LONG = { timeout: 15_000 }

test('a computer that knows only the relay stays in reach beside the network', async () => {
  const { runtime, devices, computer } = await joinNetwork({ onlyEncrypted: false, oldComputers: ['Attic'] })
  const { getPresenceAvailability, openLink, invoke } = runtime.operations
  const attic = devices.find(({ name }) => name === 'Attic')?.deviceId as string
  // Presence arrives some time after joining, so the link is opened only once it is there.
  await vi.waitFor(() => expect(getPresenceAvailability(attic)).toBe(true), LONG)
  for (const each of [attic, computer]) {
    await openLink(each)
    expect(await invoke<object[]>(each, 'local-db:sessions:list', [50, 'all'])).not.toEqual([])
  }
})

test('where all must be encrypted it is out of reach', async () => {
  const { runtime, devices } = await joinNetwork({ oldComputers: ['Attic'] })
  const attic = devices.find(({ name }) => name === 'Attic')?.deviceId ?? ''
  await expect(runtime.operations.openLink(attic)).rejects.toThrow()
})
