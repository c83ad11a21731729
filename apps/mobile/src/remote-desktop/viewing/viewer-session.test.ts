/*
 * Runs a viewing against a computer made of one function, and checks the display, typing and relay
 * helpers beside it. `viewing` answers the questions that open a session itself and hands each
 * later request to the test's own `answer`, while `asked` keeps the requests in order. A test can
 * so look both at what the session returns and at what it has sent. The helper tests need no
 * session: they call their functions with plain values.
 */
import type { RemoteDesktopRequest } from 'tamber-shared/remote-desktop/requests'
import { expect, test } from 'vitest'
import { textEvents } from '../viewer/page/typing'
import { fittedDisplayModes, viewerDisplaySize } from './display-fit'
import { parseDesktopIceConfig, resolveDesktopIceServers } from './ice-servers'
import { RemoteDesktopViewerSession } from './viewer-session'

const DISPLAY = { id: 'main', width: 1280, height: 800 }

async function viewing(answer: (request: RemoteDesktopRequest) => unknown) {
  const asked: RemoteDesktopRequest[] = []
  const session = new RemoteDesktopViewerSession(async (request) => {
    asked.push(request)
    if (request.op === 'capabilities')
      return { version: 1, enabled: true, canControl: true, autoControl: true, displays: [DISPLAY] }
    return request.op === 'start' ? { lease: 'lease', display: DISPLAY, controlling: true } : answer(request)
  })
  // The start reply grants control, which `fitDisplay` needs before it sends anything.
  await session.connect({ resume: false, takeover: false, control: true, isCurrent: () => true })
  return { session, asked }
}

test('a release that was not confirmed is repeated, and nobody takes control back meanwhile', async () => {
  // While this is true the computer gets the release, but its answer is lost.
  let isLost = true
  const { session, asked } = await viewing((request) => {
    if (request.op === 'control' && isLost) throw new Error('INVOKE_TIMEOUT')
    // The heartbeat still reports control, as if the release had not arrived; the repeated release
    // then gets false.
    return { controlling: request.op === 'heartbeat' }
  })
  await expect(session.control(false)).rejects.toThrow('INVOKE_TIMEOUT')
  // Refused on the phone: the request does not reach `asked`, so the count below stays at two.
  await expect(session.control(true)).rejects.toThrow('DESKTOP_INPUT_BUSY')
  isLost = false
  expect(await session.heartbeat()).toMatchObject({ controlling: false })
  // One release that timed out and one that the heartbeat repeated.
  expect(asked.filter(({ op }) => op === 'control')).toHaveLength(2)
})

test.each([
  [1602, true, true],
  [1604, true, false],
  [1602, false, false],
])('a display of %i for 1600 × 740 (echoed: %s) is accepted: %s', async (width, isEchoed, isAccepted) => {
  const size = { width: 1600, height: 740 }
  // The start reply comes from `viewing`, so this display is what the `viewerDisplay` request
  // gets.
  const { session } = await viewing(() => ({
    ...{ lease: 'lease', display: { id: 'main', width, height: 740 }, controlling: true },
    ...(isEchoed && { viewerDisplayRequest: size }),
  }))
  // Not awaited yet, as a rejection is the expected end of two rows. At 1602 the cross products
  // differ by 2 × 740 = 1480, within the allowed 1600; at 1604 they differ by 2960.
  const fitted = session.fitDisplay({ size, control: true })
  if (isAccepted) expect((await fitted).display.width).toBe(width)
  else await expect(fitted).rejects.toThrow('INVALID_RESPONSE')
})

test('a display takes the shape of the phone, with even sides and none too short', () => {
  // 390 / 844 of 1920 is about 887.2, and the nearest even number is 888.
  expect(viewerDisplaySize(390, 844)).toEqual({ width: 888, height: 1920 })
  expect(viewerDisplaySize(1000, 160)).toBeNull()
  const modes = fittedDisplayModes({ width: 390, height: 844 }, { width: 1920, height: 1080 })
  expect(modes.map(({ width, height }) => `${width}x${height}`).join(' ')).toBe(
    '444x960 592x1280 740x1600 888x1920 1182x2560 1920x1080',
  )
})

test('dictation goes over whole: no letter is cut between two pieces', () => {
  // The first half of the emoji is the 4096th code unit, so a plain cut after 4096 would part it
  // from its second half.
  const spoken = `${'a'.repeat(4095)}👋🏽${'b'.repeat(5000)}`
  const pieces = textEvents(spoken).map((event) => (event.kind === 'text' ? event.text : ''))
  expect(pieces.join('') === spoken).toBe(true)
  // A piece that ends in a high surrogate has lost the other half of its letter.
  expect(pieces.every((piece) => piece.length <= 4096 && !/[\ud800-\udbff]$/.test(piece))).toBe(true)
})

const secret = { username: 'u', credential: 'c' }
/**
 * Parsing below takes 0 as the present time, so `seconds` is also how long the servers remain
 * valid.
 */
const config = (urls: string[], seconds = 600, more: object = secret) => ({
  iceServers: [{ urls, ...more }],
  expiresAt: new Date(seconds * 1000).toISOString(),
})
// Several refused rows miss by one step: port 65536 is one above the highest, a host label of 64
// letters is one above what DNS allows, and one row has a user name without its credential.
test.each([
  [config(['turn:relay.example.com:3478', 'stun:relay.example.com:3478']), true],
  [config(['turns:[::1]:443?transport=tcp']), true],
  [config(['turns:relay.example.com:443']), false],
  [config(['stun:relay.example.com:3478']), false],
  [config(['turn:relay.example.com:65536']), false],
  [config([`turn:${'a'.repeat(64)}.com:1`]), false],
  [config(['turn:a.com:1'], 119), false],
  [config(['turn:a.com:1'], 600, { username: 'u' }), false],
])('relays for the picture %#', (body, isValid) => {
  if (isValid) expect(parseDesktopIceConfig(body, 0)).toHaveLength(1)
  else expect(() => parseDesktopIceConfig(body, 0)).toThrow('INVALID_DESKTOP_ICE_CONFIG')
})

test('without an answer the public servers help', async () => {
  const outcomes: string[] = []
  const report = ({ outcome }: { outcome: string }) => outcomes.push(outcome)
  const failed = () => Promise.reject(Object.assign(new Error('no'), { status: 503 }))
  // A request that fails, an empty list and a body of the wrong form each lead to the same two
  // servers, but to a different reported outcome.
  for (const fetchConfig of [failed, async () => ({ iceServers: [], expiresAt: null }), async () => 'x'])
    expect(await resolveDesktopIceServers(fetchConfig, report)).toHaveLength(2)
  expect(outcomes).toEqual(['request-failed', 'empty', 'invalid'])
})
