/*
 * Tests PortableUplink and the datagram frames against a socket made of plain functions. `open`
 * starts a handshake and returns what is needed to play the service: `say` and `hello` for control
 * messages, `deliver` for datagrams. The uplink resolves only after a hello, so a test has to say
 * it before awaiting.
 */
import { expect, test, vi } from 'vitest'
import { decodeDatagrams, encodeDatagrams } from './datagram-frames.ts'
import { PortableUplink, type UplinkWebSocket } from './uplink.ts'

const bytes = (length: number, value = 1) => new Uint8Array(length).fill(value)

function open({ trusted = true } = {}) {
  const sent: (string | Uint8Array)[] = []
  const socket: UplinkWebSocket = {
    ...{ readyState: 1, bufferedAmount: 0, binaryType: 'arraybuffer' },
    ...{ onmessage: null, onerror: null, onclose: null, close: vi.fn() },
    send: (data) => void sent.push(data),
  }
  // Has no delegation, so the hello must name 'phone' itself.
  const client = { identity: { deviceId: 'phone' }, assertCurrent() {}, trustedDirectory: () => trusted }
  const uplink = PortableUplink.open(socket, client)
  // Turns both results into text. This also handles the rejection, so a failed opening that a test
  // expects isn't reported as unhandled.
  const outcome = uplink.then(
    () => 'open',
    (error: Error) => error.message,
  )
  // The empty lists make a well-formed directory by default; the message's own fields replace
  // them.
  const say = (message: object) =>
    socket.onmessage?.({ data: JSON.stringify({ devices: [], delegations: [], ...message }) })
  const hello = (change = {}) => say({ type: 'hello', protocolVersion: 2, deviceId: 'phone', ...change })
  const deliver = (from: string, ...datagrams: Uint8Array[]) =>
    socket.onmessage?.({ data: encodeDatagrams(from, datagrams).buffer })
  return { socket, sent, uplink, outcome, say, hello, deliver }
}

// A directory or a datagram ahead of the hello fails just like a hello for another device. 'port
// 4031' must not pass for a refusal, though it contains 403.
test.each<[string, (service: ReturnType<typeof open>) => void]>([
  ['open', ({ hello }) => hello()],
  ['INVALID_HELLO', ({ hello }) => hello({ deviceId: 'other' })],
  ['INVALID_HELLO', ({ say }) => say({ type: 'directory' })],
  ['INVALID_HELLO', ({ deliver }) => deliver('desk', bytes(1))],
  ['UNTRUSTED_DIRECTORY', ({ hello }) => hello({ delegationRequests: 'none' })],
  ['INVALID_CONTROL', ({ socket }) => socket.onmessage?.({ data: '{' })],
  ['SKEIN_UPGRADE_403', ({ socket }) => socket.onerror?.({ message: 'Unexpected response: 403' })],
  ['SKEIN_SOCKET_ERROR', ({ socket }) => socket.onerror?.({ message: 'port 4031' })],
  ['SKEIN_CLOSED_4410', ({ socket }) => socket.onclose?.({ code: 4410 })],
])('the service’s first word decides: %s', async (expected, speak) => {
  const service = open()
  // Can speak at once, because PortableUplink.open sets the socket's handlers before it returns.
  speak(service)
  expect(await service.outcome).toBe(expected)
})

test('keeps early datagrams in order, but not without end, and leaves with a directory that lies', async () => {
  const { uplink, hello, deliver, socket } = open()
  hello()
  const opened = await uplink
  deliver('desk', bytes(1, 1), bytes(2, 2))
  deliver('lap', bytes(1, 3))
  const heard: [string, number][] = []
  // The early datagrams are handed over within this call, so `heard` is complete right after it.
  // The first byte tells them apart.
  opened.onDatagram((from, [value = 0]) => void heard.push([from, value]))
  expect(heard).toEqual([
    ['desk', 1],
    ['desk', 2],
    ['lap', 3],
  ])

  const flooded = open()
  flooded.hello()
  await flooded.uplink
  // 512 datagrams are kept; the 513th makes the uplink close its socket. Its promise has long
  // resolved, so the call to `close` is what shows the failure.
  for (let at = 0; at < 513; at++) flooded.deliver('desk', bytes(1))
  expect([vi.mocked(socket.close).mock.calls.length, vi.mocked(flooded.socket.close).mock.calls.length]).toEqual([0, 1])
  const lied = open({ trusted: false })
  lied.hello()
  expect(await lied.outcome).toBe('UNTRUSTED_DIRECTORY')
})

test('datagrams of one turn share frames as far as they fit, and too large ones are dropped', async () => {
  const { uplink, hello, sent } = open()
  hello()
  const opened = await uplink
  // 65,001 and 0 bytes are refused by the queue. 65,000 and 40,000 fit into one frame, and the
  // second 40,000 needs another.
  for (const length of [65_001, 65_000, 40_000, 40_000, 0]) opened.send('desk', bytes(length))
  opened.send('lap', bytes(5))
  // The frames leave on a timer, so they have to be waited for.
  await vi.waitFor(() => expect(sent).toHaveLength(3))
  const frames = sent.map((frame) => decodeDatagrams(frame as Uint8Array))
  expect(frames.map((frame) => [frame?.deviceId, frame?.datagrams.map(({ length }) => length)])).toEqual([
    ['desk', [65_000, 40_000]],
    ['desk', [40_000]],
    ['lap', [5]],
  ])
})

test('a frame is used up exactly or not read at all', () => {
  const frame = encodeDatagrams('d', [bytes(1)])
  // The id and the one data byte take two of the six bytes, and the framing takes the other four.
  expect([frame.length, decodeDatagrams(frame)?.deviceId]).toEqual([6, 'd'])
  // `map` makes a new array, so each change starts from the good frame.
  const change = (at: number, value: number) =>
    decodeDatagrams(frame.map((byte, place) => (place === at ? value : byte)))
  expect([change(0, 2), change(1, 0), change(2, 200), change(4, 0), change(4, 2)]).toEqual(Array(5).fill(null))
  expect([decodeDatagrams(frame.subarray(0, 4)), decodeDatagrams(frame.subarray(0, 5))]).toEqual([null, null])
  expect(() => encodeDatagrams('a b', [bytes(1)])).toThrow('INVALID_DATAGRAM_FRAME')
})
