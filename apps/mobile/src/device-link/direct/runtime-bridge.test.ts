import { MAX_FRAME_BYTES } from 'tamber-shared/protocol'
import { expect, test, vi } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { createDirectRuntimeHost } from './page/runtime-host'
import { createDirectRuntimeBridge } from './runtime-bridge'
import type { DirectRuntimeCommand, DirectRuntimeEvent } from './runtime-messages'

function start() {
  const clock = new ManualClock()
  const bridge = createDirectRuntimeBridge({}, clock)
  const commands: DirectRuntimeCommand[] = []
  const detach = bridge.attach((command) => void commands.push(command))
  const events = { open: vi.fn(), message: vi.fn(), drained: vi.fn(), closed: vi.fn() }
  // The same id is used again by default, which works only after the former connection under it
  // has ended.
  const connect = (id = 'c1') => bridge.runtime.create(id, events, { kind: 'device' })
  return { clock, bridge, commands, detach, events, connect }
}

test('a page that does not answer, or answers nonsense, ends the connection', async () => {
  const { clock, bridge, commands, events, connect } = start()
  const late = connect().offer()
  // Marks the rejection as handled before the clock moves; otherwise it would count as unhandled
  // until the expectation below awaits it.
  late.catch(() => {})
  expect(commands).toEqual([{ id: '1', connection: 'c1', action: 'offer' }])
  await clock.advance(10_000)
  await expect(late).rejects.toThrow('DIRECT_RUNTIME_TIMEOUT')
  // The timeout also tells the page to close, since the page may still hold a session for the id.
  expect(commands.at(-1)).toEqual({ id: '2', connection: 'c1', action: 'close' })
  expect(events.closed).toHaveBeenLastCalledWith('runtime-timeout')
  const wrong = connect().accept('sdp')
  // Request 3, because the offer and the close took 1 and 2. The value is one character above the
  // limit for a description.
  bridge.receive({ type: 'reply', id: '3', ok: true, value: 'x'.repeat(131_073) })
  await expect(wrong).rejects.toThrow('DIRECT_RUNTIME_FAILED')
  connect()
  bridge.receive({ type: 'message', connection: 'c1', text: 'too early' })
  // Once each for the timeout, the unfit reply and the message that came before open.
  expect(events.closed).toHaveBeenCalledTimes(3)
  expect([events.message.mock.calls.length, clock.pending, bridge.runtime.capacity?.snapshot().active]).toEqual([
    0, 0, 0,
  ])
})

test('what the page has not taken yet counts as buffered, and bounds what may be sent', async () => {
  const { bridge, detach, events, connect } = start()
  const connection = connect()
  expect(() => connection.send('x')).toThrow('DIRECT_CHANNEL_CLOSED')
  bridge.receive({ type: 'open', connection: 'c1' })
  // One, two and three bytes in UTF-8, with the sequences 1, 2 and 3.
  for (const text of ['a', 'ü', 'ccc']) connection.send(text)
  bridge.receive({ type: 'buffer', connection: 'c1', sequence: 2, buffered: 10 })
  // The drained event is sent from a microtask, so the test has to yield once before it looks.
  await Promise.resolve()
  // The report covers sends 1 and 2, so 10 reported bytes plus the 3 of "ccc" make 13.
  expect([connection.bufferedAmount, events.drained.mock.calls.length]).toEqual([13, 1])
  // Each is ignored for its own reason: 1 lies before the acknowledged 2, 4 was never sent, and
  // nine frames are more than a report may claim.
  for (const stale of [{ sequence: 1 }, { sequence: 4 }, { sequence: 3, buffered: 9 * MAX_FRAME_BYTES }])
    bridge.receive({ type: 'buffer', connection: 'c1', buffered: 0, ...stale })
  expect(connection.bufferedAmount).toBe(13)
  const frame = 'x'.repeat(MAX_FRAME_BYTES)
  // Two full frames fit beside the 13 bytes held, but a third would pass the window of three
  // frames.
  connection.send(frame)
  connection.send(frame)
  expect(() => connection.send(frame)).toThrow('DIRECT_CHANNEL_CLOSED')
  detach()
  expect(events.closed).toHaveBeenCalledWith('runtime-unavailable')
  expect(() => connect('c2')).toThrow('DIRECT_RUNTIME_UNAVAILABLE')
})

test('the page ends a connection whose sends have a gap, and takes no more than it can hold', async () => {
  const posted: DirectRuntimeEvent[] = []
  const close = vi.fn()
  const session = { accept: vi.fn(), answer: vi.fn(), send: vi.fn(), bufferedAmount: 5, close }
  const runtime = { create: () => ({ ...session, offer: async () => 'sdp' }) }
  const host = createDirectRuntimeHost(runtime, runtime, (event) => void posted.push(event))
  await host.command({ id: '1', connection: 'c', action: 'offer' })
  await host.command({ id: '2', connection: 'c', action: 'send', text: 'a', sequence: 1 })
  // Send 2 is skipped, so this one fails: its reply is negative and the connection is closed. The
  // accepted send before it got a buffer event and no reply.
  await host.command({ id: '3', connection: 'c', action: 'send', text: 'b', sequence: 3 })
  expect(posted).toEqual([
    { type: 'reply', id: '1', ok: true, value: 'sdp' },
    { type: 'buffer', connection: 'c', sequence: 1, buffered: 5 },
    { type: 'reply', id: '3', ok: false },
    { type: 'closed', connection: 'c' },
  ])
  expect(close).toHaveBeenCalledOnce()
  // These are 65 offers, c0 to c64, and the last must be turned away.
  for (let at = 0; at <= 64; at++) await host.command({ id: `o${at}`, connection: `c${at}`, action: 'offer' })
  expect(posted.at(-1)).toEqual({ type: 'closed', connection: 'c64' })
})
