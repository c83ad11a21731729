/*
 * Checks how relay offers and the join board are read from account records that may hold anything.
 * Each test mixes good entries with ones that fail for a single reason, such as a blank name, a
 * bad device id or a passed time, and compares what is left. The offers are also written and read
 * again, to see the own one replaced.
 */
import { expect, test } from 'vitest'
import { parseRelayAccountJoinBoard, parseRelayAccountOffers, withRelayAccountOffer } from './relay-account-offers.ts'
import { buildRelayJoinLink } from './relay-join-link.ts'

const KEY = 'A'.repeat(43)
const ID = '5f0c1b7e-2d7a-4c53-9a41-0e6b7d1f2a10'
const NOW = 1_000_000
const offer = {
  ownerDeviceName: 'Desk',
  relayId: ID,
  name: 'Home',
  baseUrl: 'https://relay.example/',
  ownerPublicKey: KEY,
  kind: 'server' as const,
}

test('offers that do not hold are left out, and the own one is replaced', () => {
  const offers = Object.fromEntries(
    Array.from({ length: 40 }, (_, at) => [`pc-${at}`, { ...offer, updatedAt: at + 1 }]),
  )
  const broken = { ...offer, updatedAt: 1, name: ' ' }
  const record = { v: 1, offers: { broken, 'bad id': offers['pc-0'], ...offers } }
  const read = parseRelayAccountOffers(record)
  // Only the first 32 members are looked at, and `broken` and `bad id` use up two of those places.
  // That leaves `pc-0` to `pc-29`.
  expect(read).toHaveLength(30)
  expect(read[0]).toEqual({ ownerDeviceId: 'pc-0', ...offer, baseUrl: 'https://relay.example', updatedAt: 1 })
  const written = withRelayAccountOffer(record, 'pc-0', { ...offer, kind: 'shared', sharedBy: ' ' }, 99)
  expect(Object.keys(written.offers).at(-1)).toBe('pc-0')
  // The blank `sharedBy` does not cost the offer its place; it is read as null.
  expect(parseRelayAccountOffers(written).at(-1)).toMatchObject({ kind: 'shared', sharedBy: null, updatedAt: 99 })
  expect(parseRelayAccountOffers({ v: 1, offers: [offer] })).toEqual([])
})

test('the board holds only what can still be answered', () => {
  const request = {
    requestId: ID,
    deviceName: 'Phone',
    platform: 'android',
    relayId: ID,
    ownerDeviceId: 'pc',
    publicKey: KEY,
  }
  const invite = { requestId: ID, relayId: ID, expiresAt: NOW + 1 }
  const link = buildRelayJoinLink({ app: 'zephyn', code: 'c'.repeat(16), pairSecret: KEY, ...offer })
  const board = parseRelayAccountJoinBoard(
    {
      v: 1,
      requests: { fresh: { ...request, createdAt: NOW - 599_999 }, old: { ...request, createdAt: NOW - 600_000 } },
      invites: {
        seen: { ...invite, pending: true },
        answered: { ...invite, pending: true, link },
        refused: { ...invite, error: 'RELAY_UNAVAILABLE', link },
        broken: { ...invite, pending: true, link: 'x' },
        late: { ...invite, expiresAt: NOW, pending: true },
      },
    },
    NOW,
  )
  // An answer outranks `pending`, and an error outranks a link. `broken` vanishes, because a link
  // that does not parse is no answer, yet its presence rules out waiting.
  expect(board).toEqual({
    requests: { fresh: { ...request, deviceId: 'fresh', createdAt: NOW - 599_999 } },
    invites: {
      seen: { ...invite, pending: true },
      answered: { ...invite, link },
      refused: { ...invite, error: 'RELAY_UNAVAILABLE' },
    },
  })
})
