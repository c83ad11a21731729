/*
 * Checks both directions of the translation between scoped peer ids, which the app uses in `src`
 * and `dst`, and the wire form with a plain device id and a scope member beside it. Outbound
 * frames go through encodeScopedEnvelope and are compared as a whole, so a leftover value fails
 * the case. Inbound ones go through decodeScopedEnvelope, where a rejected frame gives null and
 * not an error.
 */
import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { expect, test } from 'vitest'
import {
  providerShareGuestPeer,
  providerShareHostPeer,
  sharedTaskGuestPeer,
  sharedTaskHostPeer,
} from '@/labels/computers/scoped-peers'
import { decodeScopedEnvelope, encodeScopedEnvelope } from './scoped-envelopes'

const all = { sharedTask: true, providerShare: true }
const none = { sharedTask: false, providerShare: false }
const frame = (fields: Partial<DeviceLinkEnvelope>): DeviceLinkEnvelope => ({ v: 1, kind: 'push', ...fields })
const host = { role: 'host' } as const
const guest = { role: 'guest', memberId: 'm1' } as const

test('a frame to a scoped peer leaves with a plain device id and the scope beside it', () => {
  // The frame goes in with `src: 'me'` and is expected without any `src`: encoding takes it out.
  expect(encodeScopedEnvelope(frame({ src: 'me', dst: providerShareHostPeer('s1', 'pc') }), all)).toEqual(
    frame({ dst: 'pc', providerShare: { shareId: 's1', target: host } }),
  )
  expect(encodeScopedEnvelope(frame({ dst: sharedTaskGuestPeer('t1', 'm1', 'phone') }), all)).toEqual(
    frame({ dst: 'phone', sharedTask: { sharedTaskId: 't1', target: guest } }),
  )
})

test('the answer of the other side carries scoped ids again', () => {
  const inbound = frame({ src: 'pc', dst: 'me', sharedTask: { sharedTaskId: 't1', target: guest, source: host } })
  expect(decodeScopedEnvelope(inbound, all)).toMatchObject({
    src: sharedTaskHostPeer('t1', 'pc'),
    dst: sharedTaskGuestPeer('t1', 'm1', 'me'),
  })
  // A relay-error has no source and names the device in its payload, so it is `payload.dst` that
  // becomes a scoped id, in the role of the target.
  const refusal = frame({
    kind: 'relay-error',
    payload: { code: 'DEVICE_OFFLINE', message: '', dst: 'phone' },
    providerShare: { shareId: 's1', target: guest },
  })
  expect(decodeScopedEnvelope(refusal, all)?.payload).toMatchObject({
    dst: providerShareGuestPeer('s1', 'm1', 'phone'),
  })
})

test.each([
  ['the relay does not route the scope', frame({ dst: sharedTaskHostPeer('t1', 'pc') }), none, 'VERSION_MISMATCH'],
  ['the kind is for the relay', frame({ kind: 'ping', dst: sharedTaskHostPeer('t1', 'pc') }), all, 'BAD_REQUEST'],
  ['a plain device', frame({ dst: 'pc', sharedTask: { sharedTaskId: 't1', target: host } }), all, 'BAD_REQUEST'],
])('refuses to send: %s', (_, envelope, support, code) => {
  expect(() => encodeScopedEnvelope(envelope, support)).toThrow(expect.objectContaining({ code }))
})

const shared = { sharedTaskId: 't1', target: guest, source: host }
test.each<[string, DeviceLinkEnvelope]>([
  ['both scopes', frame({ src: 'a', dst: 'b', sharedTask: shared, providerShare: { shareId: 's1', ...shared } })],
  ['no source', frame({ src: 'a', dst: 'b', sharedTask: { sharedTaskId: 't1', target: guest } })],
  ['an unknown member', frame({ src: 'a', dst: 'b', sharedTask: { ...shared, until: 1 } as never })],
  ['a source that poses as a scoped peer', frame({ src: sharedTaskHostPeer('t1', 'pc'), dst: 'b' })],
])('drops an inbound frame with %s', (_, envelope) => {
  // Both scopes are supported here, so null can only come from the content of the frame.
  expect(decodeScopedEnvelope(envelope, all)).toBeNull()
})
