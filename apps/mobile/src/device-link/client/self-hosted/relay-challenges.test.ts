/*
 * Runs a client whose signing is a stub: a frame passes when its signature field reads 'signed',
 * and `state.peer` decides whether the computer counts as ready. The tests move the clock by hand,
 * feed frames in with `fromHost` and read what was written with `sent`.
 */
import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { expect, it } from 'vitest'
import { HOST_ID } from '../testing/fake-relay'
import { LINK_OFFER, startClient } from '../testing/linked-client'

const SIGNATURE = { t: 1, b: '', r: '', c: '', s: 'signed' }
const handshake = (type: string) => ({ channel: 'device-link:relay-auth', payload: { type } })

/** A self-hosted relay on which the computer's handshake has not happened yet. */
async function startSigned() {
  const warnings: string[] = []
  const auth = {
    verify: (envelope: DeviceLinkEnvelope) => envelope.auth?.s === 'signed',
    sign: () => SIGNATURE,
    peerChallenge: { session: {}, state: () => state.peer },
  }
  const state = { peer: 'unknown' }
  const logger = { debug() {}, info() {}, warn: (message: string) => void warnings.push(message), error() {} }
  return { ...(await startClient({ frameAuth: () => auth, logger })), auth, state, warnings }
}

it('holds a link-open until the computer can verify it', async () => {
  const { client, clock, fromHost, sent, state } = await startSigned()
  // The outcome is not looked at here, but a rejection must not surface as unhandled.
  void client.openLink(HOST_ID, LINK_OFFER).catch(() => {})
  await clock.advance(50)
  expect(sent('link-open')).toEqual([])
  const [probe] = sent('push')
  expect(probe).toMatchObject({ dst: HOST_ID, payload: handshake('request'), auth: SIGNATURE })
  // Has to come before the response: a response that finds the peer not ready is swallowed and
  // releases nothing.
  state.peer = 'ready'
  fromHost({ kind: 'push', id: probe?.id, payload: handshake('response'), auth: SIGNATURE })
  expect(sent('link-open')).toMatchObject([{ auth: SIGNATURE }])
})

it('gives up after the time of a request, and at once when the phone signs with another key', async () => {
  const { auth, client, clock } = await startSigned()
  // The 60_000 given here outlasts the 30_100 the clock moves, so the error comes from the
  // challenge's own limit.
  const slow = client.openLink(HOST_ID, LINK_OFFER, 60_000).catch((error) => error)
  await clock.advance(30_100)
  expect(await slow).toMatchObject({ code: 'BACKPRESSURE' })
  const orphan = client.openLink(HOST_ID, LINK_OFFER).catch((error) => error)
  // Sessions are compared by reference, so another empty object is another key. The retry timer
  // fires after at most 1_000 ms and notices.
  auth.peerChallenge.session = {}
  await clock.advance(1_000)
  expect(await orphan).toMatchObject({ code: 'NOT_CONNECTED', message: 'relay signing identity changed' })
})

it('answers a handshake whoever asks, and hears nothing that is not signed', async () => {
  const { client, fromHost, sent, warnings } = await startSigned()
  const heard: unknown[] = []
  client.onFrame((envelope) => void heard.push(envelope))
  fromHost({ kind: 'push', id: 'ask', payload: handshake('request'), auth: SIGNATURE })
  // The answer repeats the id of the question, and goes out though the computer still counts as
  // unknown.
  expect(sent('push').filter(({ id }) => id === 'ask')).toMatchObject([{ payload: handshake('response') }])
  const push = { kind: 'push' as const, payload: { channel: 'test', payload: 1 } }
  // The clock stands still, so the first refusal is logged and the others fall within the same
  // minute.
  for (let count = 0; count < 1_000; count++) fromHost(push)
  fromHost({ ...push, src: undefined })
  expect(heard).toEqual([])
  expect(warnings.filter((message) => message.includes('without a valid device signature'))).toHaveLength(1)
})
