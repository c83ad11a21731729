/*
 * Runs the whole client against a fake relay and a clock that moves only when told to, so retries,
 * timeouts and half-hour limits are exact and instant. The helpers play the other computer: they
 * open links, acknowledge numbers and deliver messages, while the tests read what the client
 * wrote. Most tests open a link first, since requests are not written without one. Advancing by 0
 * lets work that is already due finish before the next look.
 */
import type { DirectLinkNegotiatorDeps } from 'tamber-shared/direct-link/types'
import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { SHARED_TASK_RELAY_CAPABILITY } from 'tamber-shared/protocol'
import { TRANSPORT_MAX_PAYLOAD_BYTES } from 'tamber-shared/reliable-transport'
import { describe, expect, it } from 'vitest'
import { sharedTaskHostPeer } from '@/labels/computers/scoped-peers'
import { ManualClock } from '@/lib/manual-clock'
import type { PeerPathChange } from './client-types'
import { RoutedDeviceLinkClient } from './routed-client'
import { FakeRelay, HOST_ID, PHONE_ID } from './testing/fake-relay'
import { ACK, LINK_OFFER, metaOf, startClient } from './testing/linked-client'

const request = (args: unknown[] = []) => ({ channel: 'test', args })
/**
 * A push wraps its content twice: the envelope's payload holds a channel and the payload proper.
 */
const contentOf = (envelope: DeviceLinkEnvelope) => (envelope.payload as { payload: unknown }).payload

describe('sending', () => {
  it('sends an unacknowledged invoke again, under the same id and number, after a new connection', async () => {
    const { client, clock, fromHost, openLink, relay, sent } = await startClient()
    await openLink()
    const answer = client.invoke(HOST_ID, request())
    await clock.advance(0)
    const [first] = sent('invoke')
    // Code 1006 stands for a connection that ended without a closing handshake.
    relay.socket.drop(1006)
    await clock.advance(1_500)
    // The client is connected again, yet writes nothing before the link is open. The earlier
    // invoke is not listed, so this looks at the new connection only.
    expect(sent('invoke')).toEqual([])
    await openLink()
    const [again] = sent('invoke')
    // The same id lets the answer find its asker, and the same stream and number let the peer
    // recognise a message it already has.
    expect(again?.id).toBe(first?.id)
    expect(metaOf(again)).toEqual(metaOf(first))
    fromHost({ kind: 'invoke-result', id: first?.id, payload: { ok: true, result: 7 } })
    await expect(answer).resolves.toEqual({ ok: true, result: 7 })
  })

  it('does not send an unacknowledged invoke again once its asker gave it up, nor one that it never sent', async () => {
    const { client, clock, openLink, relay, sent } = await startClient()
    await openLink()
    const patience = new AbortController()
    const ask = () => client.invoke(HOST_ID, request(), undefined, { signal: patience.signal })
    const written = ask()
    await clock.advance(0)
    expect(sent('invoke')).toHaveLength(1)
    relay.socket.drop(1006)
    patience.abort()
    // The request had been written before the drop, so it may have arrived: inFlight is true
    // although the asker cancelled.
    await expect(written).rejects.toMatchObject({ code: 'CANCELLED', inFlight: true })
    await clock.advance(1_500)
    // The signal is already aborted by now, so this one fails before anything is written and
    // carries no inFlight.
    await expect(ask()).rejects.toMatchObject({ code: 'CANCELLED', inFlight: undefined })
    await openLink()
    // Leaves time for passes that send again, so that the empty list means more than that nothing
    // was due yet.
    await clock.advance(5_000)
    expect(sent('invoke')).toEqual([])
  })

  it('says of a failed request whether any of it may have arrived', async () => {
    const { client, clock, openLink, relay } = await startClient()
    await openLink()
    const silent = client.invoke(HOST_ID, request(), 5_000)
    // So many bytes waiting in the socket hold the next request back; that is why the second one
    // never gets out.
    relay.socket.bufferedAmount = 600_000
    const unsent = client.invoke(HOST_ID, request())
    // Attached before the drop, so neither rejection is without a handler while the clock moves
    // on.
    const outcomes = Promise.allSettled([unsent, silent])
    relay.socket.drop(1006)
    // Goes beyond the 5,000 ms that the first request allows for its answer. That one ends by its
    // timeout, while the unwritten one fails for lack of a connection.
    await clock.advance(6_000)
    expect(await outcomes).toMatchObject([
      { reason: { code: 'NOT_CONNECTED', inFlight: undefined } },
      { reason: { code: 'INVOKE_TIMEOUT', inFlight: true } },
    ])
  })

  it('does not wait for the answer of a computer that took the request in and then started anew', async () => {
    const { acknowledge, client, clock, openLink, sent } = await startClient()
    await openLink()
    const taken = client.invoke(HOST_ID, request())
    const outcome = Promise.allSettled([taken])
    await clock.advance(0)
    // The computer has confirmed number 1, so the client will not send it again and only the
    // answer is outstanding.
    acknowledge(1)
    const waiting = client.invoke(HOST_ID, request())
    // Another stream id shows that the computer lost its earlier state. An answer to number 1 can
    // no longer come, so that request fails at once, with inFlight true because it did arrive.
    await openLink('stream-of-the-next-run')
    expect(await outcome).toMatchObject([{ reason: { code: 'NOT_CONNECTED', inFlight: true } }])
    // The unconfirmed second request goes out again under its old number. A baseSeq of 2 tells the
    // new run not to wait for 1.
    expect(metaOf(sent('invoke').at(-1))).toMatchObject({ seq: 2, baseSeq: 2 })
    // Ends the request that is still open, so that the test leaves no promise behind.
    client.stop()
    await expect(waiting).rejects.toMatchObject({ code: 'NOT_CONNECTED' })
  })

  it('refuses a message that does not fit, and passes on those behind it', async () => {
    const { client, clock, openLink, sent } = await startClient()
    await openLink()
    // The text alone fills the limit, and the JSON around it goes beyond.
    const tooLarge = client.invoke(HOST_ID, request(['x'.repeat(TRANSPORT_MAX_PAYLOAD_BYTES)]))
    await expect(tooLarge).rejects.toMatchObject({ code: 'PAYLOAD_TOO_LARGE', inFlight: undefined })
    client.sendPush(HOST_ID, 'test', 1)
    await clock.advance(0)
    // The push gets number 1, so the refused message used up none and left no gap that the peer
    // would wait for.
    expect(sent('push').map((push) => metaOf(push)?.seq)).toEqual([1])
  })

  it('lets the peer pass the number of a message that it gave up', async () => {
    const { client, clock, openLink, relay, sent } = await startClient()
    await openLink()
    client.sendPush(HOST_ID, 'test', 'best effort')
    // Nobody answers this one; the catch keeps its later rejection from failing the run.
    void client.invoke(HOST_ID, request()).catch(() => {})
    await clock.advance(0)
    relay.socket.drop(1006)
    await clock.advance(1_500)
    await openLink()
    expect(sent('push')).toEqual([])
    // The push had number 1 and is not sent again, unlike the invoke with number 2. Without a
    // baseSeq of 2 the peer would hold the invoke back and wait for 1.
    expect(metaOf(sent('invoke')[0])).toMatchObject({ seq: 2, baseSeq: 2 })
  })

  it('goes on after it gave up more messages in a row than may wait for the peer', async () => {
    const { client, clock, openLink, relay, sent } = await startClient()
    await openLink()
    relay.socket.drop(1006)
    await clock.advance(1_500)
    // The link is not open yet, so these are given up, though each takes a number. 300 is more
    // than the 256 that may be unacknowledged at a time.
    for (let push = 0; push < 300; push++) client.sendPush(HOST_ID, 'test', push)
    await openLink()
    void client.invoke(HOST_ID, request()).catch(() => {})
    await clock.advance(0)
    // After 1 to 300 the invoke is number 301, and its base is 301 as well: the lost numbers take
    // up no room in the window.
    expect(sent('invoke').map(metaOf)).toMatchObject([{ seq: 301, baseSeq: 301 }])
  })

  it('writes at most 8 frames in a quarter second to a relay that was congested', async () => {
    const { client, clock, openLink, relay, sent } = await startClient()
    // Code 1013 asks the client to try again later, and the client treats it as congestion.
    relay.socket.drop(1013)
    await clock.advance(5_000)
    await openLink()
    for (let push = 0; push < 20; push++) client.sendPush(HOST_ID, 'test', push)
    // Of 20 pushes 8 go at once and 8 more after 250 ms, which makes 16; the last 4 are still
    // waiting.
    expect(sent('push')).toHaveLength(8)
    await clock.advance(250)
    expect(sent('push')).toHaveLength(16)
  })

  it('keeps a new message back while the peer may have no room for it', async () => {
    const { acknowledge, client, openLink, sent } = await startClient()
    await openLink()
    for (let push = 0; push < 300; push++) client.sendPush(HOST_ID, 'test', push)
    // At most 256 messages may be unacknowledged, so 44 of the 300 wait.
    expect(sent('push')).toHaveLength(256)
    acknowledge(10)
    // Acknowledging up to 10 makes room for 10 more, 256 + 10 = 266, and they go out without the
    // clock moving.
    expect(sent('push')).toHaveLength(266)
  })

  it('takes an answer only from the computer that was asked', async () => {
    const { client, clock, fromHost, openLink, sent } = await startClient()
    await openLink()
    const answer = client.invoke(HOST_ID, request())
    await clock.advance(0)
    const { id } = sent('invoke')[0] as DeviceLinkEnvelope
    // The id is right in all three answers. The first two come from another device and from no
    // named sender, and taking either would resolve the invoke with 'forged'.
    fromHost({ kind: 'invoke-result', id, src: 'another-device', payload: { ok: true, result: 'forged' } })
    fromHost({ kind: 'invoke-result', id, src: undefined, payload: { ok: true, result: 'forged' } })
    fromHost({ kind: 'invoke-result', id, payload: { ok: true, result: 'true' } })
    await expect(answer).resolves.toEqual({ ok: true, result: 'true' })
  })
})

describe('receiving', () => {
  it('delivers in order and acknowledges what it delivered', async () => {
    const { acks, client, clock, message, openLink } = await startClient()
    const heard: unknown[] = []
    client.onFrame((envelope) => void heard.push(contentOf(envelope)))
    await openLink()
    // Numbers 3 and 2 come early and have to wait for 1; the last 2 is a repetition.
    for (const seq of [3, 2, 1, 2]) {
      message(seq, seq)
      await clock.advance(0)
    }
    expect(heard).toEqual([1, 2, 3])
    // The acknowledged number stays at 0 while 1 is missing and ends at 3. The repeated 2 is not
    // heard again.
    expect(acks()).toEqual([0, 0, 2, 3, 3])
  })

  it('hands a message on again when its handler failed, and skips those that can never be read', async () => {
    const { acks, client, clock, message, openLink } = await startClient()
    const heard: unknown[] = []
    let isReady = false
    client.onFrame((envelope) => {
      // The throw makes the frame count as undelivered, so number 1 stays open and the same
      // message can be tried again.
      if (!isReady) throw new Error('not yet')
      heard.push(contentOf(envelope))
    })
    await openLink()
    message(1, 1)
    await clock.advance(0)
    isReady = true
    message(1, 1)
    // This text breaks off and is no JSON; the next is valid JSON but no message. Trying them
    // again could not help, so both are passed over and number 4 still gets through and is
    // acknowledged.
    message(2, '{"channel": "test", "payl')
    message(3, '0')
    message(4, 4)
    await clock.advance(0)
    expect(heard).toEqual([1, 4])
    expect(acks().at(-1)).toBe(4)
  })

  it('does not hear a message twice when its link was closed and opened again', async () => {
    const { client, clock, message, openLink } = await startClient()
    const heard: unknown[] = []
    // Other kinds of frame reach the handler too, so only pushes are noted.
    client.onFrame((envelope) => void (envelope.kind === 'push' && heard.push(contentOf(envelope))))
    await openLink()
    message(1, 1)
    await clock.advance(0)
    client.closeLink(HOST_ID, 'test')
    // The computer's stream goes on as before, so the client has to remember across the closed
    // link that it already delivered number 1.
    await openLink()
    message(1, 1)
    message(2, 2)
    await clock.advance(0)
    expect(heard).toEqual([1, 2])
  })

  it('reports a computer that goes on with a link which is not there', async () => {
    const { client, clock, message } = await startClient()
    const stale: string[] = []
    // Array push returns the new length, which is never false, so this handler counts as having
    // acted.
    client.onStaleLink((peer) => stale.push(peer))
    message(1, 1)
    // The second message brings no second report within the same run.
    message(1, 1)
    expect(stale).toEqual([HOST_ID])
    client.stop()
    client.start()
    await clock.advance(10)
    message(1, 1)
    expect(stale, 'a new start forgets what it said').toHaveLength(2)
  })
})

describe('links', () => {
  it('waits for the peer to confirm a link that it opened', async () => {
    const { client, clock, fromHost, sent } = await startClient()
    // With the confirm capability in its offer, the computer promises a separate confirmation, and
    // the client holds its requests until that comes.
    const capabilities = ['reliable-transport-v1', 'reliable-link-confirm-v1']
    const offer = { ...LINK_OFFER, capabilities, transportStreamId: 'host-stream', transportBaseSeq: 1 }
    fromHost({ kind: 'link-open', id: 'open-1', payload: offer })
    client.sendLinkAccept(HOST_ID, 'open-1', { appVersion: '1', allowlistHash: '' })
    void client.invoke(HOST_ID, request()).catch(() => {})
    await clock.advance(1_000)
    expect(sent('invoke')).toEqual([])
    const accepted = sent('link-accept')[0] as DeviceLinkEnvelope<{ transportStreamId: string }>
    // The confirmation has to name both the stream from the client's own accept and the id of the
    // opening, so one for an earlier link would not fit.
    const confirm = { streamId: accepted.payload?.transportStreamId, ackSeq: 0, linkRequestId: 'open-1' }
    fromHost({ kind: 'push', payload: { channel: ACK, payload: confirm } })
    // The waiting invoke goes out with the confirmation itself, without moving the clock, and is
    // the first of its stream.
    expect(sent('invoke').map((invoke) => metaOf(invoke)?.seq)).toEqual([1])
  })

  it('fails an opening that is closed meanwhile, and tells the peer', async () => {
    const { client, sent } = await startClient()
    const opening = client.openLink(HOST_ID, LINK_OFFER)
    client.closeLink(HOST_ID, 'left the screen')
    await expect(opening).rejects.toMatchObject({ code: 'LINK_NOT_OPEN' })
    // The peer may already have received the opening, so it is told of the end even though the
    // link never stood.
    expect(sent('link-close')).toMatchObject([{ payload: { reason: 'left the screen' } }])
  })
})

describe('direct paths', () => {
  // Catches the dependencies that the client gives its negotiator, so a test can attach a path
  // whenever it likes. The negotiator itself does nothing.
  const startWithDirectPath = async () => {
    let negotiation: DirectLinkNegotiatorDeps | undefined
    const started = await startClient({
      directRuntime: {} as never,
      retainDirectPathsOnRelayLoss: true,
      createDirectNegotiator: (deps) => {
        negotiation = deps
        return { ready() {}, activity() {}, receive() {}, forget() {}, clear() {} }
      },
    })
    await started.openLink()
    const sentDirectly: DeviceLinkEnvelope[] = []
    const send = (text: string) => void sentDirectly.push(JSON.parse(text))
    // An in-memory channel that parses and keeps each frame. With bufferedAmount at 0 it never
    // looks full.
    const channel = { bufferedAmount: 0, send, close() {} }
    const attach = (peer = HOST_ID) => negotiation?.attach(peer, channel)
    return { ...started, attach, sentDirectly }
  }

  it('moves what is unacknowledged to the new path, and back when nothing comes of it', async () => {
    const { attach, client, clock, sent, sentDirectly } = await startWithDirectPath()
    const changes: PeerPathChange[] = []
    client.onPeerPathChanged((change) => changes.push(change))
    client.sendPush(HOST_ID, 'test', 1)
    attach()
    await clock.advance(0)
    // Number 1 had gone over the relay unacknowledged, so the new path carries it once more under
    // the same number.
    expect(sentDirectly.map((push) => metaOf(push)?.seq)).toEqual([1])
    await clock.advance(1_500)
    // No acknowledgement came in 1,500 ms, so the path is given up and number 1 is written to the
    // relay a second time. The change reports one message as resent.
    expect(sent('push').map((push) => metaOf(push)?.seq)).toEqual([1, 1])
    expect(changes).toEqual([
      { deviceId: HOST_ID, path: 'direct' },
      { deviceId: HOST_ID, path: 'relay', reason: 'ack-timeout', resent: 1 },
    ])
  })

  it('keeps a computer reachable for half an hour without the relay', async () => {
    const { attach, client, clock, relay, sentDirectly } = await startWithDirectPath()
    const handle = attach()
    // The client may try to reconnect, but gets no further than its hello, so the relay stays away
    // for the rest of the test.
    relay.acceptsHello = false
    relay.socket.drop(1006)
    await clock.advance(5_000)
    const answer = client.invoke(HOST_ID, request())
    await clock.advance(0)
    const asked = sentDirectly.at(-1)
    const { streamId = '' } = metaOf(asked) ?? {}
    // Frames of the computer enter through the attached path as text. The spread comes last, so
    // the result below can replace the kind.
    const fromHost = (envelope: object) =>
      handle?.receive(JSON.stringify({ v: 1, kind: 'push', dst: PHONE_ID, ...envelope }))
    // Confirms the request under the client's own stream id. Without it the missing
    // acknowledgement would cost the path, as in the test before.
    fromHost({ payload: { channel: ACK, payload: { streamId, ackSeq: 1 } } })
    const data = JSON.stringify({ ok: true, result: 1 })
    const meta = { version: 1, streamId: 'host-stream', seq: 1 }
    fromHost({ kind: 'invoke-result', id: asked?.id, payload: { __rorazaZeviceLinkTransport: meta, data } })
    await expect(answer).resolves.toEqual({ ok: true, result: 1 })
    // These 1,800,000 ms are the half hour. Then the path is gone, and a new request fails since
    // the relay is not there either.
    await clock.advance(1_800_000)
    expect(client.hasOfflineDirectPath(HOST_ID)).toBe(false)
    await expect(client.invoke(HOST_ID, request())).rejects.toMatchObject({ code: 'NOT_CONNECTED' })
  })

  it('keeps the path to a computer that was away from the relay for a moment', async () => {
    const { attach, clock, relay } = await startWithDirectPath()
    const handle = attach()
    // Away and back again with no time between. The return has to cancel the countdown; otherwise
    // the path would be gone after the half hour below.
    for (const online of [false, true])
      relay.deliver({ kind: 'presence-changed', payload: { deviceId: HOST_ID, online } })
    await clock.advance(1_800_000)
    expect(handle?.isActive()).toBe(true)
  })

  it('takes no path to itself', async () => {
    const { attach } = await startWithDirectPath()
    // PHONE_ID is the client's own id. A handle does come back, but it is inactive from the start.
    expect(attach(PHONE_ID)?.isActive()).toBe(false)
  })
})

it('whatever concerns a peer goes over the connection that serves it', async () => {
  const clock = new ManualClock()
  // Both relays share one clock, so a single advance connects both connections.
  const [main, own] = [new FakeRelay(clock), new FakeRelay(clock)]
  own.capabilities = [SHARED_TASK_RELAY_CAPABILITY]
  const client = new RoutedDeviceLinkClient(main.options())
  // The returned function ends the scoped connection again.
  const end = client.registerScopedConnection({ kind: 'shared-task', resourceId: 't1' }, own.options())
  client.start()
  await clock.advance(10)
  // This peer id names the task together with the computer, which is how the client finds the
  // connection to use.
  const task = sharedTaskHostPeer('t1', HOST_ID)
  const opening = client.openLink(task, LINK_OFFER)
  const kinds = ({ socket }: FakeRelay) => socket.sent.map(({ kind }) => kind)
  // The main relay has seen nothing but its hello; the opening went over the task's own
  // connection.
  expect([client.hasPendingRequestsTo(task), kinds(main), kinds(own)]).toEqual([
    true,
    ['hello'],
    ['hello', 'link-open'],
  ])
  end()
  await expect(opening).rejects.toMatchObject({ code: 'NOT_CONNECTED' })
  // With its connection gone, a request to the task's peer fails and does not fall back to the
  // main connection, which is still running.
  await expect(client.invoke(task, request())).rejects.toMatchObject({ code: 'NOT_CONNECTED' })
  client.stop()
})
