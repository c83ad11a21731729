/*
 * Checks the delay arithmetic and the reading of close codes directly, then drives a whole client
 * against a fake relay on a manual clock. Time moves when a test advances it, so many expectations
 * come in pairs around a timer: nothing just before it is due, the effect just after. Failures are
 * caused by dropping the socket, muting the relay's answers or filling the socket's buffer.
 */
import { describe, expect, it } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { DeviceLinkClient } from '../client'
import type { ConnectionIssue } from '../client-types'
import { FakeRelay } from '../testing/fake-relay'
import { startClient } from '../testing/linked-client'
import { classifyConnectionIssue, computeReconnectDelayMs, DEFAULT_DEVICE_LINK_TIMING } from './reconnect-policy'

const delay = (attempt: number, congestionCloseStreak: number, random = 0) =>
  computeReconnectDelayMs({ ...DEFAULT_DEVICE_LINK_TIMING, attempt, congestionCloseStreak, random })

// Random 0 and 1 give the two ends of the spread: attempt 3 is 8,000 ms, hence 5,600 to 8,000. In
// the row 4, 9 the capped cool-down of 30,000 beats a backoff of 16,000.
it.each([
  [0, 0, 700, 1_000],
  [3, 0, 5_600, 8_000],
  [9, 0, 21_000, 30_000],
  [0, 1, 3_500, 5_000],
  [0, 2, 7_000, 10_000],
  [4, 9, 21_000, 30_000],
  [Number.NaN, -3, 700, 1_000],
])('attempt %d after %d congestion closes waits %d to %d ms', (attempt, streak, least, most) => {
  expect([delay(attempt, streak, 0), delay(attempt, streak, 1)]).toEqual([least, most])
})

// The word boundary in the pattern keeps "4010" from being read as 401.
it.each([
  [4400, 'Protocol VERSION 2 needed', null, 'version-mismatch'],
  [4400, 'bad frame', null, null],
  [1006, '', 'Unexpected server response: 401', 'auth-failed'],
  [1006, 'port 4010', null, null],
  [4429, '401', null, 'too-many-connections'],
])('close %d "%s" (%s) means %s', (code, reason, error, kind) => {
  expect(classifyConnectionIssue(code, reason, error)).toBe(kind)
})

describe('the relay connection', () => {
  it('keeps away from a congested relay, whoever asks', async () => {
    const { client, clock, relay } = await startClient()
    // One congested close gives a wait between 3,500 and 5,000 ms, and the plain connectNow below
    // must not shorten it.
    relay.socket.drop(1013)
    await clock.advance(4_200)
    expect(relay.openings).toHaveLength(1)
    client.connectNow('foreground')
    await clock.advance(10)
    expect(relay.openings).toHaveLength(1)
    await clock.advance(100)
    expect(relay.openings).toHaveLength(2)

    // The second congested close makes the wait at least 7,000 ms; a streak forgotten on
    // reconnecting would have opened a socket by 5,000.
    relay.socket.drop(1013)
    await clock.advance(6_990)
    expect(relay.openings).toHaveLength(2)
    client.connectNow('the user insists', { overrideCongestionCooldown: true })
    await clock.advance(10)
    expect(client.getStatus()).toBe('online')
  })

  it('stays quiet once its device was removed, until it is started again', async () => {
    const { client, clock, relay } = await startClient()
    const issues: (ConnectionIssue | null)[] = []
    client.onConnectionIssue((issue) => issues.push(issue))
    relay.socket.drop(4410)
    // Has no effect while the device-removed issue stands; start() clears that issue, which is the
    // null expected last.
    client.connectNow()
    await clock.advance(600_000)
    expect(relay.openings).toHaveLength(1)
    expect(client.getStatus()).toBe('stopped')
    expect(issues).toMatchObject([{ kind: 'device-removed', closeCode: 4410 }])
    client.start()
    await clock.advance(10)
    expect(client.getStatus()).toBe('online')
    expect(issues.at(-1)).toBeNull()
  })

  it('goes on backing off after connections that did not last, and says so', async () => {
    const { client, clock, relay } = await startClient()
    const waits: number[] = []
    for (const code of [4409, 4409, 1006]) {
      const droppedAt = clock.monotonic()
      const { length } = relay.openings
      // Each new connection lasts about 100 ms, too short to reset the attempt count, so the waits
      // double: 700 to 1,000, 1,400 to 2,000 and 2,800 to 4,000 ms.
      relay.socket.drop(code)
      while (relay.openings.length === length) await clock.advance(50)
      waits.push(Math.round((clock.monotonic() - droppedAt) / 1_000))
      await clock.advance(100)
    }
    expect(waits).toEqual([1, 2, 3])
    expect(client.getConnectionIssue()?.kind).toBe('unstable')
    await clock.advance(10_000)
    expect(client.getConnectionIssue()).toBeNull()
  })

  it('is back within four seconds after however many short outages', async () => {
    const { client, clock, relay } = await startClient()
    for (let outage = 0; outage < 8; outage++) {
      relay.socket.drop(1006)
      // Plain doubling would make the fourth wait at least 5,600 ms, so this passes only if the
      // attempt count stops growing over such outages.
      await clock.advance(4_100)
      expect(client.getStatus()).toBe('online')
    }
  })

  it('gives a silent relay up after 80 to 100 seconds and finds a new one', async () => {
    const { client, clock, relay } = await startClient()
    await clock.advance(47_000)
    relay.answersPings = false
    const silent = relay.socket
    // Bounds the detection from both sides: the socket is still open after 72 s of silence and
    // closed after 100.
    await clock.advance(72_000)
    expect(silent.isClosed).toBe(false)
    await clock.advance(28_000)
    expect(silent.isClosed).toBe(true)
    relay.answersPings = true
    await clock.advance(2_000)
    expect(client.getStatus()).toBe('online')
    expect(relay.sockets).toHaveLength(2)
  })

  it('replaces a socket that a change of network has cut off', async () => {
    const { client, clock, relay } = await startClient()
    client.notifyNetworkChanged({ urgent: true })
    await clock.advance(20_000)
    expect(relay.sockets).toHaveLength(1)
    // From here the check that a network change sets off gets no answer; meanwhile a background
    // call is refused with BACKPRESSURE, and after 15 s the socket is replaced.
    relay.answersPings = false
    client.notifyNetworkChanged({ urgent: true })
    await clock.advance(10)
    await expect(
      client.invoke('host', { channel: 'tamber:list-active', args: [] }, undefined, { background: true }),
    ).rejects.toMatchObject({ code: 'BACKPRESSURE' })
    await clock.advance(15_010)
    expect(relay.sockets).toHaveLength(2)
    expect(client.getStatus()).toBe('online')
  })

  it('tries again when the token or the handshake never comes', async () => {
    const clock = new ManualClock()
    const relay = new FakeRelay(clock)
    let token: Promise<string> = new Promise(() => {})
    const client = new DeviceLinkClient(relay.options({ getToken: () => token, authorizationScheme: 'Relay' }))
    client.start()
    await clock.advance(15_000)
    expect(relay.openings).toEqual([])
    token = Promise.resolve('late')
    relay.acceptsHello = false
    await clock.advance(1_000)
    expect(relay.openings).toMatchObject([{ authorization: 'Relay late' }])
    relay.acceptsHello = true
    // Covers the 15,000 ms handshake limit plus the second wait of at most 2,000.
    await clock.advance(17_000)
    expect(relay.openings).toHaveLength(2)
    expect(client.getStatus()).toBe('online')
    client.stop()
    expect(clock.pending).toBe(0)
  })

  it('says again what the socket had no room for', async () => {
    const { client, clock, relay, sent } = await startClient()
    relay.socket.bufferedAmount = 18_874_368
    client.setPresence({ busy: true })
    // Stops short of the 500 ms presence retry; the next 100 ms reach it.
    await clock.advance(400)
    expect(sent('presence-set')).toEqual([])
    relay.socket.bufferedAmount = 0
    await clock.advance(100)
    expect(sent('presence-set')).toMatchObject([{ payload: { busy: true } }])
  })
})
