/*
 * Checks that ids built for shared tasks and provider shares parse back into the same parts, that
 * neither parser takes the other's ids, and that malformed ids count as no scoped peer.
 */
import { expect, test } from 'vitest'
import {
  isScopedPeer,
  parseProviderSharePeer,
  parseSharedTaskPeer,
  providerShareGuestPeer,
  providerShareHostPeer,
  sharedTaskGuestPeer,
  sharedTaskHostPeer,
} from './scoped-peers'

test('an id of a shared task or provider share reads back as itself and as nothing else', () => {
  expect(parseSharedTaskPeer(sharedTaskHostPeer('t1', 'pc'))).toEqual({
    sharedTaskId: 't1',
    role: 'host',
    deviceId: 'pc',
  })
  expect(parseProviderSharePeer(providerShareGuestPeer('s1', 'm1', 'phone'))).toEqual({
    shareId: 's1',
    role: 'guest',
    memberId: 'm1',
    deviceId: 'phone',
  })
  expect(parseSharedTaskPeer(providerShareHostPeer('s1', 'pc'))).toBeNull()
  expect(parseProviderSharePeer(sharedTaskGuestPeer('t1', 'm1', 'pc'))).toBeNull()
})

/**
 * Pads to 129 characters, one more than the plain device id of 128 in the first case. Unfilled
 * texts are refused for that alone, as "no filling" shows, so without it the later cases would
 * prove nothing about the mistake they name.
 */
const fill = (text: string) => text.padEnd(129, '~')
test.each([
  ['a plain device id', 'd'.repeat(128)],
  ['no filling', '["t1","host",null,"pc"]'],
  ['one "~" too many', `${sharedTaskHostPeer('t1', 'pc')}~`],
  ['a blank in the text', fill('["t1", "host",null,"pc"]')],
  ['a host with a member', fill('["t1","host","m1","pc"]')],
  ['a guest without one', fill('["t1","guest",null,"pc"]')],
  ['an unknown role', fill('["t1","admin",null,"pc"]')],
  ['a device id that could be another form', fill('["t1","host",null,"share:x"]')],
  ['more than 2048 characters', `["t1","host",null,"pc"]${'~'.repeat(2100)}`],
])('%s is no scoped peer', (_, id) => {
  expect(isScopedPeer(id)).toBe(false)
})
