/*
 * Runs real keys and signatures through pairs of authenticators, with a clock that the tests move
 * by hand. `createDevice` makes a device that can be started more than once with the same key,
 * `send` carries a frame as text like a relay would, and `meet` brings two devices through a first
 * handshake. On that base the tests try single frames, a restart and a changed list of
 * certificates. The last one checks the base64url text that keys and signatures depend on.
 */
import { expect, test } from 'vitest'
import { relayCrypto } from '../../../sandbox/src/self-hosted/relay-crypto.ts'
import { decodeBase64Url, encodeBase64Url } from '../base64url.ts'
import type { DeviceLinkEnvelope } from '../envelope.ts'
import { createRelaySigningKey, issueRelayDeviceCert, parseRelayDeviceCert } from './relay-certificates.ts'
import { RelayFrameAuthenticator } from './relay-frame-authenticator.ts'

const owner = createRelaySigningKey(relayCrypto)
/**
 * Shared by the authenticators of all tests, which read it at each call. A test that moves it
 * leaves it moved for the ones after it.
 */
let now = 1_750_000_000_000

function createDevice(deviceId: string) {
  const key = createRelaySigningKey(relayCrypto)
  const fields = { relayId: 'relay', deviceId, publicKey: key.publicKey, role: 'member' as const, issuedAt: 1 }
  const cert = issueRelayDeviceCert(relayCrypto, owner.seed, fields)
  const unknown: string[] = []
  // Each call is a new boot of the same device: the key and certificate stay, while the boot id,
  // counter and known peers start over.
  const start = () =>
    new RelayFrameAuthenticator({
      crypto: relayCrypto,
      relayId: 'relay',
      deviceId,
      seed: key.seed,
      ownerPublicKey: owner.publicKey,
      now: () => now,
      onUnknownSigner: (id) => void unknown.push(id),
    })
  return { deviceId, cert, unknown, start }
}
type Device = ReturnType<typeof createDevice>

/** The frame as it arrives: through text, with the sender that the relay names. */
function send(from: RelayFrameAuthenticator, src: Device, dst: Device, payload: unknown, id?: string) {
  const envelope = { v: 1, kind: 'push', ...(id && { id }), dst: dst.deviceId, payload } as DeviceLinkEnvelope
  // `sign` puts in the sender itself, so `src` is added only afterwards. The trip through text
  // matters: the receiver must get the same digest from a payload that was parsed and is written
  // out again.
  return JSON.parse(JSON.stringify({ ...envelope, src: src.deviceId, auth: from.sign(envelope) })) as DeviceLinkEnvelope
}
const handshake = (type: string) => ({ channel: 'device-link:relay-auth', payload: { type } })

/** A phone and a computer that know each other's boot. */
function meet() {
  const devices = [createDevice('phone'), createDevice('desk')] as const
  const [phone, desk] = devices
  const certs = devices.map(({ cert }) => cert)
  const atPhone = phone.start()
  const atDesk = desk.start()
  for (const one of [atPhone, atDesk]) one.setCertificates(certs)
  expect(atDesk.verify(send(atPhone, phone, desk, handshake('request'), 'h1'))).toBe('ok')
  expect(atPhone.verify(send(atDesk, desk, phone, handshake('response'), 'h1'))).toBe('ok')
  // The request names no boot of its receiver, so the desk has seen no proof yet that the phone
  // knows its present one. The response names the phone's boot, which makes the desk `ready` on
  // the phone's side.
  expect([atPhone.peerChallenge('desk'), atDesk.peerChallenge('phone')]).toEqual(['ready', 'needed'])
  return { phone, desk, certs, atPhone, atDesk }
}

test('a frame passes once, whole, in time and only to the device it was written for', () => {
  const { phone, desk, atPhone, atDesk } = meet()
  // Values whose text could differ after a round trip: number-like keys that move to the front,
  // characters beyond ASCII, a negative zero and a large exponent.
  const frame = send(atPhone, phone, desk, { b: 1, 10: 'ü\u2028', a: { text: '' }, 2: [1e21, -0, 0.1] })
  const changed = JSON.parse(JSON.stringify(frame).replace('"text":""', '"text":"x"'))
  // The refusals from here on leave the counter alone, so the untouched frame can still pass at
  // the end.
  expect(atDesk.verify(changed)).toBe('bad-signature')
  expect(atDesk.verify({ ...frame, dst: 'phone' })).toBe('wrong-target')
  // The mere presence of `sharedTask` is enough, even with undefined as its value.
  expect(atDesk.verify({ ...frame, sharedTask: undefined })).toBe('unsigned')
  expect(atDesk.verify({ ...frame, src: 'stranger' })).toBe('unknown-signer')
  expect(desk.unknown).toEqual(['stranger'])
  // One millisecond beyond the allowed 600,000. After the step back the age is exactly the limit,
  // which still passes.
  now += 600_001
  expect(atDesk.verify(frame)).toBe('stale')
  now -= 1
  expect(atDesk.verify(frame)).toBe('ok')
  expect(atDesk.verify(frame)).toBe('replayed')
})

test('a restarted device runs the handshake again before it is believed', () => {
  const { phone, desk, certs, atPhone, atDesk } = meet()
  expect(atDesk.verify(send(atPhone, phone, desk, 1))).toBe('ok')
  const restarted = desk.start()
  restarted.setCertificates(certs)
  // The phone still names the desk's former boot in its frame.
  expect(restarted.verify(send(atPhone, phone, desk, 2))).toBe('wrong-session')
  // The restarted desk knows no boot of the phone and names none. The phone takes that as a sign
  // of a new start and forgets the old boot, hence `needed` on the next line.
  expect(atPhone.verify(send(restarted, desk, phone, 3))).toBe('wrong-session')
  expect(atPhone.peerChallenge('desk')).toBe('needed')
  expect(atPhone.verify(send(restarted, desk, phone, handshake('request'), 'h2'))).toBe('ok')
  expect(restarted.verify(send(atPhone, phone, desk, handshake('response'), 'h2'))).toBe('ok')
  expect(atPhone.verify(send(restarted, desk, phone, 4))).toBe('ok')
  expect(atPhone.peerChallenge('desk')).toBe('ready')
})

test('only certificates of the owner count, and a new key ends the old trust', () => {
  const { desk, atPhone, certs } = meet()
  const thief = createRelaySigningKey(relayCrypto)
  const forged = issueRelayDeviceCert(relayCrypto, thief.seed, { ...desk.cert, publicKey: thief.publicKey })
  // The third is signed by somebody other than the owner, the fourth names a relay that the
  // signature does not cover. The refused entries do not push out the good one for the same
  // device.
  expect(atPhone.setCertificates([...certs, forged, { ...desk.cert, relayId: 'other' }])).toEqual({
    accepted: 2,
    rejected: 2,
  })
  expect(atPhone.peerChallenge('desk')).toBe('ready')
  atPhone.setCertificates([createDevice('desk').cert])
  // The desk has a new key, so its handshake no longer counts. The phone is missing from the new
  // list, and a list replaces the last one whole.
  expect([atPhone.peerChallenge('desk'), atPhone.peerChallenge('phone')]).toEqual(['needed', 'unknown'])
  expect(parseRelayDeviceCert({ ...desk.cert, role: 'admin' })).toBeNull()
  expect(parseRelayDeviceCert({ ...desk.cert, issuedAt: 1.5 })).toBeNull()
})

test('one text for each key', () => {
  // Lengths from 0 to 39 go through each remainder of three bytes, where the end of the text
  // differs.
  for (let length = 0; length < 40; length++) {
    const bytes = relayCrypto.randomBytes(length)
    expect(encodeBase64Url(bytes)).toBe(Buffer.from(bytes).toString('base64url'))
    expect(decodeBase64Url(encodeBase64Url(bytes))).toEqual(new Uint8Array(bytes))
  }
  // In order: a length that no bytes give, padding, bits set beyond the last byte, a character of
  // the other base64 alphabet, and stray bits again at the length of a key.
  for (const text of ['AAAAA', 'AA==', 'AB', 'A+', `${'A'.repeat(42)}B`]) expect(decodeBase64Url(text)).toBeNull()
})
