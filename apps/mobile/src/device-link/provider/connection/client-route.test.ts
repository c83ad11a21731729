/*
 * Checks when a client route refuses to hand out a token or a socket: encryption is required, a
 * newer attempt has overtaken it, or the account has changed. The peer-network modules are mocked
 * over one mutable object, which tests alter and afterEach restores.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createDeferred } from '@/lib/deferred'
import type { DeviceLinkSocket } from '../../client/client-types'
import { createClientRoute } from './client-route'

/**
 * Hoisted because vi.mock factories are moved above ordinary constants and could not reach one.
 */
const skein = vi.hoisted(() => ({
  isActive: true,
  requiresEncryption: false,
  open: (): Promise<unknown> => Promise.resolve(null),
}))
vi.mock('../../skein/skein-runtime', () => ({
  // Looks up open at each call, so a test can swap it between two attempts.
  openMobileSkeinSocket: () => skein.open(),
  // Loading the identity fails throughout, so the token test also shows that this failure is
  // swallowed.
  loadExistingMobileSkeinModeIdentity: () => Promise.reject(new Error('unreadable')),
}))
vi.mock('../../skein/skein-preferences', () => ({
  isMobileSkeinActive: () => skein.isActive,
  mobileSkeinRequiresEncryption: () => skein.requiresEncryption,
  waitForMobileSkeinPreferences: async () => {},
}))

const socket = () => ({ close: vi.fn() }) as unknown as DeviceLinkSocket
const openRelaySocket = vi.fn(socket)
const world = { isCurrent: true }
const create = (deviceId: string | null = 'phone') =>
  createClientRoute({
    isCurrent: () => world.isCurrent,
    deviceId,
    deviceName: 'Phone',
    getAccessToken: async () => 'token',
    openRelaySocket,
  })
const open = (route = create()) => route.openMainSocket('wss://relay', { authorization: 'Bearer x' })

afterEach(() => {
  vi.clearAllMocks()
  Object.assign(skein, { isActive: true, requiresEncryption: false, open: async () => null })
  world.isCurrent = true
})

test('where only encrypted traffic is allowed, no relay socket stands in for the peer network', async () => {
  skein.requiresEncryption = true
  await expect(open()).rejects.toMatchObject({ code: 'SKEIN_ENCRYPTED_IDENTITY_REQUIRED' })
  // Without a device id the attempt fails sooner, before a peer-network socket is asked for.
  await expect(open(create(null))).rejects.toMatchObject({ code: 'SKEIN_DEVICE_ID_REQUIRED' })
  expect(openRelaySocket).not.toHaveBeenCalled()
})

test('a peer-network socket that comes after a newer attempt is closed', async () => {
  const first = socket()
  const second = socket()
  const opening = createDeferred<unknown>()
  skein.open = () => opening.promise
  const route = create()
  // Runs up to its first await at once, so it already holds the deferred promise when open is
  // replaced on the next line.
  const late = open(route)
  skein.open = async () => second
  expect(await open(route)).toBe(second)
  opening.resolve(first)
  await expect(late).rejects.toMatchObject({ code: 'SKEIN_OWNER_CHANGED' })
  expect(first.close).toHaveBeenCalled()
})

test('neither token nor socket for an account that is no longer signed in', async () => {
  skein.isActive = false
  const route = create()
  expect(await route.getServiceToken()).toBe('token')
  // The account changes while this call still waits for the route, so the check after the wait
  // must catch it.
  const waiting = route.getServiceToken()
  world.isCurrent = false
  expect(await waiting).toBeNull()
  await expect(open(route)).rejects.toMatchObject({ code: 'SKEIN_OWNER_CHANGED' })
  expect(openRelaySocket).not.toHaveBeenCalled()
})
