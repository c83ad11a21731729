/*
 * Pins down how media keys are built and read, which STUN host is chosen, and that byte encodings
 * accept a single form. The media-key cases start from one set of valid fields and change one
 * thing, so a null result points at the rule that was broken.
 */
import { expect, test } from 'vitest'
import { decodeUtf8, fromBase64Url, toBase64Url } from './encodings.ts'
import { buildSkeinMediaKey, isSkeinMediaReference, parseSkeinMediaKey } from './media-keys.ts'
import { isSkeinStunHost, skeinStunServer } from './stun.ts'

const UUID = '0123abcd-0123-4567-89ab-0123456789ab'
const fields = { slot: UUID, networkId: 'private:r1', id: UUID, headerSha256: 'a'.repeat(64), contentType: 'image/png' }

test('a media key reads back as it was built, also from somebody else’s task', () => {
  const plain = buildSkeinMediaKey(fields)
  expect(plain).toMatch(/image%2Fpng$/)
  for (const change of [{}, { grantId: UUID }, { sharedTask: { sharedTaskId: 't1', deviceId: 'pad' } }]) {
    // With no change the grant and the task stay absent, since toEqual compares against fields
    // that lack them.
    const key = buildSkeinMediaKey({ ...fields, ...change })
    expect(parseSkeinMediaKey(key)).toEqual({ ...fields, ...change })
    expect(isSkeinMediaReference(key)).toBe(true)
  }
  expect(isSkeinMediaReference('zephyn/device-link/shared-task/t1/pad/photo.png')).toBe(false)
})

// Each damage is applied to a valid key, except the last, which is written out whole: its hex 20
// decodes to a blank, which lies outside the printable range that unwrap accepts.
test.each([
  ['upper case', (key: string) => key.replace('a'.repeat(64), 'A'.repeat(64))],
  ['no subtype', (key: string) => key.replace('image%2Fpng', 'image')],
  ['a broken escape', (key: string) => key.replace('%3A', '%3')],
  ['a short grant', (key: string) => key.replace('/-/', `/${UUID.slice(1)}/`)],
  ['a blank inside a task’s key', () => 'zephyn/device-link/shared-task/t1/pad/sk3-20'],
])('no media key: %s', (_case, damage) => expect(parseSkeinMediaKey(damage(buildSkeinMediaKey(fields)))).toBeNull())

test('builds no key that its reader refuses', () => {
  const sharedTask = { sharedTaskId: '.t', deviceId: 'pad' }
  expect(() => buildSkeinMediaKey({ ...fields, sharedTask })).toThrow('INVALID_MEDIA_SCOPE')
  // The blank is escaped as %20 and so passes the overall pattern; the check on the decoded
  // network id refuses it.
  expect(() => buildSkeinMediaKey({ ...fields, networkId: 'a b' })).toThrow('INVALID_MEDIA_KEY')
})

test('names the STUN server that a service tells, else the service’s own host', () => {
  // A leading zero, a missing part and 256 are refused, while a private address and a plain name
  // pass.
  expect(['01.2.3.4', '1.2.3', '256.1.1.1', '10.0.0.1', 'a.example'].map(isSkeinStunHost)).toEqual([
    ...[false, false, false, true, true],
  ])
  const ask = (advert: object) => skeinStunServer('https://home.example/x', advert)
  expect(ask({ udpPort: 3478, stunHost: 'stun.example' })).toBe('stun.example:3478')
  // An unusable host falls back to the service's own with the port kept, but port 0 means no STUN
  // server at all.
  expect([ask({ udpPort: 3478, stunHost: '1.2.3' }), ask({ udpPort: 0 })]).toEqual(['home.example:3478', null])
})

test('texts and keys have one form', () => {
  // In turn an overlong zero, a lone surrogate (U+D800) and a code point past U+10FFFF.
  for (const bytes of [
    [0xc0, 0x80],
    [0xed, 0xa0, 0x80],
    [0xf4, 0x90, 0x80, 0x80],
  ])
    expect(() => decodeUtf8(new Uint8Array(bytes))).toThrow('INVALID_UTF8')
  // These bytes encode to -_8, which covers both characters in which base64url differs from plain
  // base64.
  expect(fromBase64Url(toBase64Url(new Uint8Array([251, 255])))).toEqual(new Uint8Array([251, 255]))
  expect(() => fromBase64Url('+/+/')).toThrow('INVALID_BASE64URL')
})
