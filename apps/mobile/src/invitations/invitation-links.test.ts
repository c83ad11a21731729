/*
 * Checks that invitation links survive being built and read again, and that near misses are
 * refused. Shared tasks and lent providers use web pages with the token in the hash, and app links
 * with the token and server in the query. Invitations to a group carry either a token or a shorter
 * id.
 */
import { describe, expect, it } from 'vitest'
import {
  appLinkOfInvitationPage,
  buildProviderShareLink,
  buildSharedTaskInvitationLink,
  parseChatInvitationShareId,
  parseChatInvitationToken,
  parseProviderShareLink,
  parseSharedTaskInvitation,
  parseSharedTaskInvitationIntent,
  providerShareLinkRegion,
  sharedTaskAccountName,
} from './invitation-links'

/**
 * 5 × 8 + 3 = 43 characters, with both "_" and "-" among them. One more makes it invalid, as the
 * last table shows.
 */
const TOKEN = `${'aB3_-'.repeat(8)}xyz`
/**
 * Has a path of its own, which has to survive in front of the page's path.
 */
const SERVER = 'https://link.example/zephyn'
const LINK = `${SERVER}/shared-task/join#${TOKEN}`

describe('a link to a shared task', () => {
  it('is built for a service that strangers cannot read along with', () => {
    expect(buildSharedTaskInvitationLink(TOKEN, `${SERVER}//`)).toBe(LINK)
    // The app's name goes into the hash behind the token, not into a query; the default app is
    // left out.
    expect(buildSharedTaskInvitationLink(TOKEN, SERVER, 'zirarivo')).toBe(`${LINK}?app=zirarivo`)
    expect(buildSharedTaskInvitationLink(TOKEN, 'http://localhost:4780')).toContain('http://localhost:4780/shared')
    // Plain http is for loopback addresses only, and this one is merely on a private network.
    expect(() => buildSharedTaskInvitationLink(TOKEN, 'http://10.0.2.2:4780')).toThrow('Invalid shared task invitation')
  })

  // The length is checked before trimming, so 8,193 trailing spaces spoil a good link.
  // "different-server" is kept for links that are valid in all other respects.
  it.each([
    ['a bare invitation', `  ${TOKEN} `, 'ok'],
    ['a link in a sentence', `Komm dazu (${LINK}).`, 'ok'],
    ['a link before a full-width stop', `来吧 ${LINK}。`, 'ok'],
    ['a link written by hand', `${LINK.replace('link.example', 'LINK.example')}!`, 'ok'],
    ['two links', `${LINK} ${LINK}`, 'invalid'],
    ['a query', LINK.replace('#', '?a=1#'), 'invalid'],
    ['another app', `${LINK}?app=other`, 'invalid'],
    ['more behind the app', `${LINK}?app=zephyn?x`, 'invalid'],
    ['another service', LINK.replace('link.', 'other.'), 'different-server'],
    ['a very long text', `${LINK}${' '.repeat(8_193)}`, 'invalid'],
    ['nothing of the kind', 'hello', 'invalid'],
  ])('is found in %s', (_name, text, expected) => {
    const result = parseSharedTaskInvitation(text, `${SERVER}/`)
    expect(result.ok ? 'ok' : result.reason).toBe(expected)
  })

  // The two keys may come in either order, but each exactly once. The place has to match whole, so
  // a trailing slash or a port is refused.
  it.each([
    [`zephyn://shared-task/join?invitation=${TOKEN}&server=${encodeURIComponent(SERVER)}`, true],
    [`rorazazev://shared-session?server=${encodeURIComponent(SERVER)}&invitation=${TOKEN}`, true],
    [`zephyn://shared-session/?invitation=${TOKEN}&server=${encodeURIComponent(SERVER)}`, false],
    [`zephyn://shared-task:1/join?invitation=${TOKEN}&server=${encodeURIComponent(SERVER)}`, false],
    [`zephyn://shared-task/join?invitation=${TOKEN}&invitation=${TOKEN}&server=https://x.example`, false],
    [`zephyn://shared-task/join?invitation=${TOKEN}&server=http://x.example`, false],
    [LINK, false],
  ])('opens the app: %s', (link, opens) => {
    expect(parseSharedTaskInvitationIntent(link)).toEqual(opens ? { invitation: TOKEN, server: SERVER } : null)
  })
})

it('leads from the page of an invitation into the app', () => {
  const links = [LINK, buildProviderShareLink(TOKEN, SERVER, 'zirarivo')].map(appLinkOfInvitationPage)
  expect(links[0] && parseSharedTaskInvitationIntent(links[0])).toEqual({ invitation: TOKEN, server: SERVER })
  // The hint at the end of the web link becomes the scheme of the app link.
  expect(links[1]).toMatch(/^zirarivo:\/\/provider-share\/join\?/)
  expect(appLinkOfInvitationPage(`${SERVER}/shared-task/join`)).toBeNull()
})

it('names the guest as the others will read it', () => {
  expect(sharedTaskAccountName(undefined)).toBe('Zephyn')
  expect(sharedTaskAccountName('  Ada\n')).toBe('Ada')
  // The emoji takes two units, 31 + 2 = 33, one over the limit of 32. It is dropped whole instead
  // of being cut in half.
  expect(sharedTaskAccountName(`${'a'.repeat(31)}😀`)).toBe('a'.repeat(31))
})

it('finds a lent provider, and whose service lends it', () => {
  const target = parseProviderShareLink(`Here: ${buildProviderShareLink(TOKEN, SERVER, 'rorazazev')}!`)
  expect(target).toEqual({ invitation: TOKEN, server: SERVER })
  // A region without a server is passed over, and the trailing slash makes no difference.
  const servers = { global: undefined, cn: `${SERVER}/` }
  expect(target && providerShareLinkRegion(target, servers)).toBe('cn')
  expect(parseProviderShareLink(LINK)).toBeNull()
})

// Each row gives the text, its token and its share id. The scheme of a token link has to be in
// lower case. An id has exactly 32 characters and needs https or a loopback host; a full stop or a
// lone "?" behind it does no harm.
it.each([
  [TOKEN, TOKEN, null],
  [`rorazazev://chat-invite/${TOKEN}`, TOKEN, null],
  [`ZEPHYN://chat-invite/${TOKEN}`, null, null],
  [`${TOKEN}a`, null, null],
  [`See https://x.example/chat-invite/${TOKEN.slice(0, 32)}.`, null, TOKEN.slice(0, 32)],
  [`http://[::1]:4780/chat-invite/${TOKEN.slice(0, 32)}?`, null, TOKEN.slice(0, 32)],
  [`http://x.example/chat-invite/${TOKEN.slice(0, 32)}`, null, null],
  [`https://x.example/chat-invite/${TOKEN.slice(0, 33)}`, null, null],
])('reads the invitation to a group: %s', (text, token, shareId) => {
  expect(parseChatInvitationToken(text)).toBe(token)
  expect(parseChatInvitationShareId(text)).toBe(shareId)
})
