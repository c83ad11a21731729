/*
 * Drives the negotiator with a manual clock and a fake runtime, so that each timeout, retry and
 * signal happens when the test asks for it. A helper builds one end of the link and records what
 * that end creates, signals, attaches and reports. The tests then play the other end by passing in
 * signals or by firing the events of a recorded session. The last table checks the bounds of the
 * signal parser by itself.
 */
import { DirectCapacityError } from 'tamber-shared/direct-link/capacity-pool'
import { DirectLinkNegotiator } from 'tamber-shared/direct-link/negotiator'
import { type DirectSignal, parseDirectSignal } from 'tamber-shared/direct-link/signal'
import type { DirectPath, DirectRuntimeEvents } from 'tamber-shared/direct-link/types'
import { expect, test, vi } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'

/** One end of a negotiation, with a runtime that does only what the test says. */
function start({ self = 'a', peer = 'b' } = {}) {
  const clock = new ManualClock()
  // Changed by the tests while the negotiator runs; the callbacks below read it at each call, so a
  // new value counts at once.
  const state = { streams: { local: 'l', remote: 'r' }, busy: false, full: false, ids: 0 }
  // One entry for each attempt, in order. Its events let a test act as the network, and its close
  // shows whether the negotiator let the session go.
  const created: { id: string; events: DirectRuntimeEvents; close: () => void }[] = []
  const signals: DirectSignal[] = []
  const reasons: string[] = []
  const paths: DirectPath[] = []
  const closed = vi.fn()
  const negotiator = new DirectLinkNegotiator(
    {
      runtime: {
        create(id, events) {
          // Thrown before the attempt is recorded, so a refused one does not show up in the
          // created list.
          if (state.full) throw new DirectCapacityError()
          const close = vi.fn()
          created.push({ id, events, close })
          const session = { offer: async () => 'offer', accept: async () => 'answer', answer: async () => {} }
          return { ...session, send() {}, bufferedAmount: 0, close }
        },
      },
      identity: () => self,
      isBusy: () => state.busy,
      streams: () => state.streams,
      id: () => `attempt-${++state.ids}`,
      signal: (_peer, signal) => void signals.push(signal),
      attach(_peer, path) {
        paths.push(path)
        return { receive() {}, drained() {}, closed, isActive: () => true }
      },
      diagnostic: (_peer, { reason }) => void reasons.push(reason),
    },
    clock,
    () => 1,
  )
  // Seen from the other end: its own stream is "r" and its target is this end's "l". Signals sent
  // from here carry the two the other way round.
  const offer = { action: 'offer', id: 'o1', stream: 'r', targetStream: 'l', sdp: 'theirs' }
  return { clock, state, created, signals, reasons, paths, closed, negotiator, peer, offer }
}

test('the lower id offers, the other one answers offers for the present link alone', async () => {
  const first = start()
  first.negotiator.ready('b')
  // "a" is lower than "b" and so makes the offer itself; the incoming one must bring no answer,
  // which the single signal below proves.
  first.negotiator.receive('b', first.offer)
  await first.clock.advance(0)
  expect(first.signals).toEqual([{ action: 'offer', id: 'attempt-1', stream: 'l', targetStream: 'r', sdp: 'offer' }])
  const second = start({ self: 'c' })
  second.negotiator.ready('b')
  // This offer names a stream that is not the present local "l", so not even a session may be
  // created for it.
  second.negotiator.receive('b', { ...second.offer, targetStream: 'old' })
  await second.clock.advance(0)
  expect(second.created).toEqual([])
  second.negotiator.receive('b', second.offer)
  await second.clock.advance(0)
  expect(second.signals).toEqual([{ action: 'answer', id: 'o1', stream: 'l', targetStream: 'r', sdp: 'answer' }])
})

test('failures are retried ever more slowly, until a path has stood for a while or nobody needs it', async () => {
  const { clock, created, negotiator, state, reasons, paths, closed, signals } = start()
  state.busy = true
  negotiator.ready('b')
  const starts: number[] = []
  for (let count = 1; count <= 6; count++) {
    // Fails the newest attempt at once, before its own answer timeout could play a part in the
    // measured wait.
    created.at(-1)?.events.closed('network-failed')
    const failedAt = clock.monotonic()
    // Steps of one second measure the wait to the second and let promises settle in between.
    while (created.length === count) await clock.advance(1_000)
    starts.push(clock.monotonic() - failedAt)
  }
  // The wait doubles from 5 s and is capped: 80 s would follow 40 s, but 60 s is used from then
  // on.
  expect(starts).toEqual([5_000, 10_000, 20_000, 40_000, 60_000, 60_000])
  expect(signals.filter(({ action }) => action === 'close')).toHaveLength(6)
  created.at(-1)?.events.open()
  // The path stands for a minute, which resets the wait: the retry after its loss comes at 5 s
  // again and not at 60 s.
  await clock.advance(60_000)
  paths[0]?.close('ack-timeout')
  expect(closed).toHaveBeenCalledOnce()
  expect(created.at(-1)?.close).toHaveBeenCalledOnce()
  expect(reasons.slice(-2)).toEqual(['connected', 'ack-timeout'])
  const before = created.length
  await clock.advance(5_000)
  expect(created).toHaveLength(before + 1)
  state.busy = false
  // Ten minutes are far more than the longest wait, so a retry that was still planned would have
  // shown up as a pending timer.
  await clock.advance(600_000)
  expect(clock.pending).toBe(0)
})

test('an attempt that gets no answer ends, and one for an older link has no say any more', async () => {
  const { clock, created, negotiator, state, reasons, paths } = start()
  negotiator.ready('b')
  await clock.advance(15_000)
  expect(reasons).toEqual(['negotiation-timeout'])
  await clock.advance(5_000)
  // With both streams replaced, an open event from an attempt made for "l" and "r" must not attach
  // a path.
  state.streams = { local: 'l2', remote: 'r2' }
  created[1]?.events.open()
  expect(paths).toEqual([])
  negotiator.clear()
  expect(clock.pending).toBe(0)
})

// Pairs at a limit show that it is inclusive: 64 characters pass for an id and 65 do not, 131,072
// pass for a description and 131,073 do not. An answer needs its description. A close is accepted
// with surplus fields, which the parsed signal then lacks.
test.each([
  [{ id: 'a'.repeat(64) }, true],
  [{ id: 'a'.repeat(65) }, false],
  [{ id: 'a_b' }, false],
  [{ stream: 's'.repeat(129) }, false],
  [{ sdp: 'x'.repeat(131_072) }, true],
  [{ sdp: 'x'.repeat(131_073) }, false],
  [{ action: 'answer', sdp: undefined }, false],
  [{ action: 'close', extra: 1 }, true],
])('signal %#', (change, isSignal) => {
  const signal = { action: 'offer', id: 'a', stream: 's', targetStream: 't', sdp: 'x' }
  const parsed = parseDirectSignal({ ...signal, ...change })
  expect(parsed !== null).toBe(isSignal)
  if (parsed?.action === 'close') expect(parsed).toEqual({ action: 'close', id: 'a', stream: 's', targetStream: 't' })
})
