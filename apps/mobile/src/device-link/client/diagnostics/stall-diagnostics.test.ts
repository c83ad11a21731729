/*
 * Pins down what `StallDiagnostics` writes: how repeats are suppressed, how long records are split
 * and how ids are shortened. A manual clock makes the delayed summary run without real waiting.
 */
import { expect, test } from 'vitest'
import { sharedTaskHostPeer } from '@/labels/computers/scoped-peers'
import { ManualClock } from '@/lib/manual-clock'
import { diagnosticRef, StallDiagnostics } from './stall-diagnostics'

test('a storm of one kind is cut to four lines and a count; another kind still shows', async () => {
  const clock = new ManualClock()
  const lines: { stage: string; reason?: string; counts?: object }[] = []
  const diagnostics = new StallDiagnostics(
    (line) => lines.push(JSON.parse(line.replace('device-link diagnostic ', ''))),
    clock,
  )
  // Of these seven, four are written and three are only counted; "slow" has its own count and gets
  // through.
  for (let at = 0; at < 7; at++) diagnostics.record('admission', { reason: 'full' })
  diagnostics.record('admission', { reason: 'slow' })
  expect(lines.map((line) => line.reason)).toEqual(['full', 'full', 'full', 'full', 'slow'])
  await clock.advance(30_000)
  expect(lines.at(-1)).toMatchObject({ stage: 'suppressed', counts: { 'admission:full': 3 } })
  // No timer may be left once the summary is out.
  expect(clock.pending).toBe(0)
})

test('long fields are spread over parts that a log can hold', async () => {
  const lines: string[] = []
  const diagnostics = new StallDiagnostics((line) => lines.push(line), new ManualClock())
  // Three fields of 700 characters do not fit one line but fit two; both parts carry the same
  // event number, so a reader can join them again.
  const transport = Object.fromEntries(['a', 'b', 'c'].map((name) => [name, name.repeat(700)]))
  diagnostics.record('ack', { dst: 'x', transport })
  const parts = lines.map((line) => JSON.parse(line.slice(line.indexOf('{'))))
  expect(parts.map(({ event, part, parts: total }) => [event, part, total])).toEqual([
    [1, 1, 2],
    [1, 2, 2],
  ])
  expect(Object.assign({}, ...parts)).toMatchObject({
    dst: 'x',
    'transport.a': transport.a,
    'transport.c': transport.c,
  })
})

test('ids are cut to their first characters, and what is no id is not logged', () => {
  const deviceId = '0a1b2c3d-0000-4000-8000-000000000000'
  // A scoped peer is reduced to the device id inside it, while a readable name such as
  // "bob-laptop" must not reach the log.
  expect([deviceId, sharedTaskHostPeer('t1', deviceId), 'bob-laptop', null].map((id) => diagnosticRef(id))).toEqual([
    '0a1b2c3d',
    '0a1b2c3d',
    'unknown',
    'unknown',
  ])
})
