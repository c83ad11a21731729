/*
 * Drives the scheduler with a hand-moved clock and tasks that end only when a test says so. A
 * started task adds its name to `started` and leaves a resolver in `finish`, so `started` shows
 * the order of admission and an unfinished task keeps its slot. Each test ends what still runs
 * through `finishAll`, since the shared check afterwards wants no timer left.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { providerShareHostPeer, sharedTaskHostPeer } from '@/labels/computers/scoped-peers'
import { ManualClock, settle } from '@/lib/manual-clock'
import { DeviceLinkError } from '../device-link-error'
import { InvokeScheduler } from './invoke-scheduler'

let clock: ManualClock
let pressured: boolean
let reports: string[]
let scheduler: InvokeScheduler
let started: string[]
let finish: Map<string, () => void>

beforeEach(() => {
  clock = new ManualClock()
  pressured = false
  reports = []
  started = []
  finish = new Map()
  scheduler = new InvokeScheduler({
    clock,
    isPressured: () => pressured,
    observe: (_, reason, details) => reports.push(`${reason} ${details.channel}`),
  })
})
// A timer still pending here means that a request started or failed without its expiry being
// cleared.
afterEach(() => expect(clock.pending).toBe(0))

function run(name: string, priority: 'interactive' | 'foreground' | 'background', peerId = 'pc') {
  const task = () => {
    started.push(name)
    return new Promise<string>((resolve) => finish.set(name, () => resolve(name)))
  }
  const result = scheduler.run(peerId, priority, 30_000, task, { channel: 'local-db:sessions:list', request: name })
  // Some tests drop the promise, so its rejection is handled here; the caller still gets the
  // original and sees the failure.
  result.catch(() => {})
  return result
}
const many = (count: number, priority: 'foreground' | 'background', peerId?: string) =>
  Array.from({ length: count }, (_, at) => run(`${priority}${at}`, priority, peerId))
/**
 * Ending a task frees a slot, and what starts then registers in `finish` only after `settle`,
 * hence the outer loop.
 */
async function finishAll() {
  while (finish.size > 0) {
    for (const [name, end] of finish) {
      finish.delete(name)
      end()
    }
    await settle()
  }
}

test('a silent computer holds twelve requests, with interactive ones fourteen; others are not held up', async () => {
  many(13, 'foreground')
  expect(started).toHaveLength(12)
  for (const name of ['a', 'b', 'c']) run(name, 'interactive', sharedTaskHostPeer('t1', 'pc'))
  expect(started.slice(12)).toEqual(['a', 'b'])
  run('share', 'foreground', providerShareHostPeer('s1', 'pc'))
  run('other', 'foreground', 'laptop')
  expect(started.slice(14)).toEqual(['share', 'other'])
  // With `a` done 13 run: too many for the waiting thirteenth foreground request, but one below
  // the interactive limit, so `c` goes first.
  finish.get('a')?.()
  await settle()
  expect(started.at(-1)).toBe('c')
  await finishAll()
  expect(scheduler.snapshot('pc')).toMatchObject({ active: 0, queued: 0 })
})

test('background work runs four at a time, one while traffic piles up, and lets the rest pass', async () => {
  many(6, 'background')
  expect(started).toHaveLength(4)
  pressured = true
  run('now', 'foreground')
  expect(started.at(-1)).toBe('now')
  // Three of the four end, yet the one still running already fills the limit under pressure, so
  // nothing new starts.
  for (const name of ['background0', 'background1', 'background2']) finish.get(name)?.()
  await settle()
  expect(started).toHaveLength(5)
  finish.get('background3')?.()
  await settle()
  expect(started.at(-1)).toBe('background4')
  await finishAll()
  expect(started).toHaveLength(7)
})

test('refuses what the queue cannot hold and fails unsent what waited too long', async () => {
  // Twelve run and 96 wait. That is the whole queue for a background request, while foreground
  // ones still fit up to 128.
  many(12 + 96, 'foreground')
  await expect(run('late', 'background')).rejects.toThrow('local remote invoke queue is full')
  const last = many(32, 'foreground').at(-1)
  await expect(run('more', 'foreground')).rejects.toMatchObject({ code: 'BACKPRESSURE' })
  await clock.advance(30_000)
  await expect(last).rejects.toThrow('remote invoke expired before dispatch')
  expect(started).toHaveLength(12)
  expect(reports.slice(0, 3)).toEqual(['full', 'full', 'expired'].map((reason) => `${reason} local-db:sessions:list`))
  await finishAll()
})

test('a request that slept with the device is not sent when it wakes', async () => {
  many(12, 'foreground')
  const waiting = run('old', 'foreground')
  // Only the wall clock jumps, so the expiry timer has not fired; the age check at the start has
  // to catch the request.
  clock.setWallClock(clock.now() + 60_000)
  finish.get('foreground0')?.()
  await expect(waiting).rejects.toThrow('expired')
  await finishAll()
  expect(started).not.toContain('old')
})

test('a lost road fails only what waits for it', async () => {
  many(12, 'foreground')
  const task = sharedTaskHostPeer('t1', 'pc')
  const [shared, own] = [run('shared', 'foreground', task), run('own', 'foreground')]
  scheduler.cancel(task, new DeviceLinkError('NOT_CONNECTED', 'gone'))
  await expect(shared).rejects.toMatchObject({ code: 'NOT_CONNECTED', message: 'gone' })
  // The first `clear` keeps `own` because its peer is accepted; the second has no exception and
  // fails it.
  scheduler.clear(new DeviceLinkError('NOT_CONNECTED', 'relay lost'), (peerId) => peerId === 'pc')
  expect(scheduler.snapshot('pc').queued).toBe(1)
  scheduler.clear(new DeviceLinkError('NOT_CONNECTED', 'relay lost'))
  await expect(own).rejects.toThrow('relay lost')
  await finishAll()
})
