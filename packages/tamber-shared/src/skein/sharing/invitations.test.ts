/*
 * Checks how sharing invitations are turned into links and tokens, and that reading is strict
 * about where they come from. One valid receipt is built into a web link and an app link; the
 * cases wrap or alter these and expect either the same receipt back or null. Refusals differ by
 * direction: building and encoding throw, parsing and decoding return null.
 */
import { expect, it } from 'vitest'
import { toBase64Url, utf8 } from '../encodings.ts'
import {
  buildSkeinSharingInvitation,
  decodeSkeinSharingInvitation,
  encodeSkeinSharingInvitation,
  parseSkeinSharingInvitation,
  type SkeinSharingInvitation,
} from './invitations.ts'

/**
 * The root key is 43 base64url characters, 258 bits for 32 bytes, so the last character has two
 * spare bits. A leaves them zero; b would set them, and a key of 43 times b is among the refused
 * ones below.
 */
const receipt: SkeinSharingInvitation = {
  ...{ v: 2, kind: 'shared-task', invitation: 'a'.repeat(43), networkId: 'private:home', resourceId: 't1' },
  ...{ hostDeviceId: 'desk', rootPublicKey: `${'b'.repeat(42)}A`, region: 'cn' },
}
const SERVER = 'https://home.example/relay'
/**
 * The extra slashes are dropped in building, as the cases expect SERVER without them.
 */
const LINK = buildSkeinSharingInvitation(receipt, `${SERVER}//`)
const TOKEN = encodeSkeinSharingInvitation(receipt)
const appLink = (place: string, query = `invitation=${TOKEN}&server=${encodeURIComponent(SERVER)}`) =>
  `rorazazev://${place}?${query}`
/**
 * Valid in itself, but of another kind than the shared-task that the cases ask for.
 */
const PROVIDER = buildSkeinSharingInvitation({ ...receipt, kind: 'provider-share' }, SERVER, 'zirarivo')

it.each([
  ['a link in a sentence', `Join me in “Moss”: ${LINK}.`, true],
  ['a link before a full-width stop', `来吧 ${LINK}。`, true],
  ['a link for another app', `${LINK}?app=rorazazev`, true],
  ['a link of the app', appLink('shared-task/join'), true],
  ['a short link of the app', appLink('shared-session'), true],
  ['a path where there is none', appLink('shared-session/'), false],
  ['a port', appLink('shared-task:1/join'), false],
  ['one more value', appLink('shared-task/join', `invitation=${TOKEN}&server=${SERVER}&server=${SERVER}`), false],
  ['two copies', `${LINK} ${LINK}`, false],
  ['an unknown app', `${LINK}?app=other`, false],
  ['more behind the app', `${LINK}?app=zephyn?x`, false],
  ['a query', LINK.replace('#', '?a=1#'), false],
  ['a user name', LINK.replace('https://', 'https://ada@'), false],
  ['a way on which others read along', LINK.replace('https:', 'http:'), false],
  ['an invitation to something else', PROVIDER, false],
  ['a path that belongs to something else', LINK.replace('shared-task', 'provider-share'), false],
  ['a very long text', `${LINK}${' '.repeat(8_193)}`, false],
])('an invitation is read from %s', (_name, text, isRead) => {
  // The second argument names the kind that is wanted.
  expect(parseSkeinSharingInvitation(text, 'shared-task')).toEqual(isRead ? { server: SERVER, receipt } : null)
})

it('stays on this machine with its port', () => {
  // Plain http is accepted for the machine's own loopback names, and the port survives the round
  // trip.
  for (const server of ['http://localhost:4780', 'http://[::1]:4780'])
    expect(parseSkeinSharingInvitation(buildSkeinSharingInvitation(receipt, server))?.server).toBe(server)
  // An address in the local network is not loopback, so it needs https like any other.
  expect(() => buildSkeinSharingInvitation(receipt, 'http://10.0.0.2')).toThrow('SECURE_SHARING_INVITATION_REQUIRED')
})

// Each case spoils one thing: an extra member, the version, a length one short, the key's last
// character, the region.
it.each([{ more: 1 }, { v: 1 }, { invitation: 'a'.repeat(42) }, { rootPublicKey: 'b'.repeat(43) }, { region: 'eu' }])(
  'is refused with %o',
  (change) => {
    const bad = { ...receipt, ...change } as unknown as SkeinSharingInvitation
    expect(() => encodeSkeinSharingInvitation(bad)).toThrow('INVALID_SKEIN_SHARING_INVITATION')
    // The encoder refuses to make such a token, so it is put together by hand to reach the
    // decoder's own checks.
    expect(decodeSkeinSharingInvitation(`sk2.${toBase64Url(utf8(JSON.stringify(bad)))}`)).toBeNull()
  },
)
