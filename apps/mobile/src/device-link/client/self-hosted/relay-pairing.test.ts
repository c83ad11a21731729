/*
 * Runs the pairing client and the join link helpers against scripted answers and a clock moved by
 * hand, so nothing here needs a network or real waiting. `relayThat` takes the place of fetch and
 * keeps the URLs it was asked for; the tests then look at error codes, poll counts and parsed
 * links. Where the poll loop pauses, the clock must be advanced before the result is awaited, or
 * the wait would not end.
 */
import { buildRelayJoinLink, normalizeRelayBaseUrl, parseRelayJoinLink } from 'tamber-shared/own-relay/relay-join-link'
import { expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { mobileRelayAuthCrypto } from './relay-auth-crypto'
import {
  isRelayLinkForOtherAccount,
  relayAccountTag,
  submitRelayPairRequest,
  waitForRelayApproval,
} from './relay-pairing'
import type { RelayFetch } from './relay-requests'

const KEY = 'A'.repeat(43)
const CODE = 'c'.repeat(16)
const SHORT = 'a'.repeat(32)
const ID = '5f0c1b7e-2d7a-4c53-9a41-0e6b7d1f2a10'
const link = { app: 'zephyn', baseUrl: 'https://relay.example/home', ownerPublicKey: KEY, pairSecret: KEY }

test('a join link says what it was built from, however it was opened', () => {
  const full = { ...link, code: CODE, skeinCode: SHORT, tenantCode: SHORT, ownerAccountTag: 'h'.repeat(22) }
  // The parser's result has no `app`, so it is dropped from what is expected.
  const { app: _, ...parsed } = full
  const text = buildRelayJoinLink({ ...full, ownerName: ' Ada & co ' })
  expect(parseRelayJoinLink(text)).toEqual({ ...parsed, ownerName: 'Ada & co' })
  // A leading space, other letter case and a slash before the query are tolerated; another scheme
  // is not.
  expect(parseRelayJoinLink(text.replace('zephyn://relay/join?', ' ZEPHYN://Relay/JOIN/?'))).not.toBeNull()
  expect(parseRelayJoinLink(text.replace('zephyn:', 'https:'))).toBeNull()
  const network = buildRelayJoinLink({ ...link, skeinCode: SHORT, relayId: ID })
  expect(parseRelayJoinLink(network)).toMatchObject({ skeinCode: SHORT, relayId: ID })
  // A `skeinCode` with neither `code` nor `relayId` is refused as soon as the link is built.
  expect(() => buildRelayJoinLink({ ...link, skeinCode: SHORT })).toThrow('Invalid relay join link')
})

test.each([
  ['HTTPS://Relay.Example:443/home/', 'https://relay.example/home'],
  ['http://relay.example/?', 'http://relay.example'],
  ['https://relay.example/?x=1', null],
  ['https://ada@relay.example', null],
  ['https://relay.example/api/device-link', null],
  ['ftp://relay.example', null],
])('the address %s becomes %s', (text, expected) => expect(normalizeRelayBaseUrl(text)).toBe(expected))

type Answer = { status?: number; body: unknown } | null

/** Answers in turn; null is no answer at all. The last one stays. */
function relayThat(...answers: Answer[]) {
  const asked: string[] = []
  const fetch: RelayFetch = async (url) => {
    // Noted before answering, so polls that fail are counted too.
    asked.push(url)
    const answer = answers.length > 1 ? answers.shift() : answers[0]
    // `requestRelay` turns this into UNREACHABLE and keeps the message.
    if (!answer) throw new Error('no route')
    const { status = 200, body } = answer
    return { status, ok: status < 300, json: async () => body }
  }
  return { fetch, asked }
}

test('refusals of a pairing are told apart', async () => {
  const fields = { deviceId: 'phone', deviceName: 'Phone', platform: 'android', appVersion: '1', accountUserId: 'ada' }
  const ask = (status: number, body: unknown) =>
    submitRelayPairRequest(
      relayThat({ status, body }).fetch,
      { ...link, code: CODE },
      { ...fields, publicKey: KEY, proof: KEY },
    )
  await expect(ask(403, { error: { code: 'ACCOUNT_MISMATCH' } })).rejects.toMatchObject({ code: 'ACCOUNT_MISMATCH' })
  // Without a readable error code in the body, the status alone decides.
  await expect(ask(403, null)).rejects.toMatchObject({ code: 'CODE_INVALID' })
  await expect(ask(429, {})).rejects.toMatchObject({ code: 'RATE_LIMITED' })
  // A success status does not help when the ticket's fields are absent.
  await expect(ask(200, [])).rejects.toMatchObject({ code: 'FAILED', message: 'pairing request failed (200)' })
})

test('waiting for the owner survives a weak network, and never floods a relay that answers at once', async () => {
  const clock = new ManualClock()
  // Turning the rejection into a value lets the promise stay unawaited while the clock moves.
  const wait = (relay: ReturnType<typeof relayThat>) =>
    waitForRelayApproval(relay.fetch, link, { requestId: 'a/b', pollToken: 't' }, { clock }).catch((error) => error)
  const approved = { body: { status: 'approved', credential: 'secret', deviceId: 'phone' } }
  // Four losses stay one below the limit of five, and the pending answer starts the count again.
  // Six pauses of 2 s make 12 s, within the 20 s that pass.
  const weak = wait(relayThat(null, null, null, null, { body: { status: 'pending' } }, null, approved))
  await clock.advance(20_000)
  expect(await weak).toMatchObject({ credential: 'secret' })
  const gone = wait(relayThat(null))
  await clock.advance(20_000)
  expect(await gone).toMatchObject({ code: 'UNREACHABLE', message: 'no route' })
  // An approval without a credential fails on the first reply, so the clock need not move.
  expect(await wait(relayThat({ body: { status: 'approved' } }))).toMatchObject({ code: 'FAILED' })

  const hasty = relayThat({ body: { status: 'pending' } })
  const endless = wait(hasty)
  await clock.advance(600_000)
  expect(await endless).toMatchObject({ code: 'EXPIRED' })
  // One poll per 2,000 ms pause: the last goes out at 598,000 ms, and at 600,000 ms the deadline
  // is reached.
  expect(hasty.asked).toHaveLength(300)
  expect(hasty.asked[0]).toBe('https://relay.example/home/api/device-link/relay/pair/a%2Fb?wait=20')
})

test('a link for one account is not for another', () => {
  const tagged = { ...link, tenantCode: SHORT, ownerAccountTag: relayAccountTag(mobileRelayAuthCrypto, 'ada') }
  const isForOther = (account: string) => isRelayLinkForOtherAccount(mobileRelayAuthCrypto, tagged, account)
  expect([isForOther('ada'), isForOther('grace')]).toEqual([false, true])
})
