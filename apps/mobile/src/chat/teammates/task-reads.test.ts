/*
 * Tests how reads of companion tasks are bundled and how their refresh ticks are shared. readAll
 * starts many reads together against a fake invoke and reports the calls made and what each read
 * came to; the last test swaps real time for a manual clock.
 */
import { expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { readCompanionTask, subscribeCompanionTaskRefresh } from './task-reads'

const task = (id: string) => ({ id, title: id })
type Answer = (channel: string, ids: string[]) => unknown

async function readAll(ids: string[], answer: Answer) {
  const calls: [string, number][] = []
  // Stands in for the device call. A list of ids and a single id are both flattened to an array,
  // so one answer function serves both channels; the log keeps the channel's last part and the
  // number of ids.
  const invoke = async (_: string, channel: string, [asked]: unknown[]) => {
    const wanted = [asked].flat() as string[]
    calls.push([channel.split(':').at(-1) ?? '', wanted.length])
    return answer(channel, wanted)
  }
  // All reads begin before any is awaited, which gives them the chance to be bundled. The
  // predicate turns down 'gone' alone.
  const reads = ids.map((id) => readCompanionTask('pc', 'pc', id, invoke as never, () => id !== 'gone'))
  // Settled rather than all, so one failed read doesn't hide the results of the others.
  const found = (await Promise.allSettled(reads)).map((read) =>
    read.status === 'fulfilled' ? (read.value?.id ?? null) : 'failed',
  )
  return { calls, found }
}

test('forty cards ask in five questions, and those of one task in one', async () => {
  const ids = Array.from({ length: 40 }, (_, at) => `task-${at}`)
  const { calls, found } = await readAll([...ids, 'gone'], (_, wanted) => wanted.map(task))
  // 40 ids at 8 a call make 5 calls; 'gone' comes back as null and adds to none of them.
  expect(calls).toEqual(Array.from({ length: 5 }, () => ['get-many', 8]))
  expect(found).toEqual([...ids, null])
  const twice = await readAll(['a', 'a'], (_, wanted) => wanted.map(task))
  expect(twice).toEqual({ calls: [['get-many', 1]], found: ['a', 'a'] })
})

test('an older computer is asked for one after the other; nonsense fails only those who asked', async () => {
  const refuse = () => {
    throw Object.assign(new Error('[CHANNEL_NOT_ALLOWED] no'), { code: 'IPC_ERROR' })
  }
  // The bundled channel is refused, so the ids must be asked singly. 'b' then gets an answer
  // without an id and fails, while 'a' still succeeds.
  const old = await readAll(['a', 'b'], (channel, [id = '']) =>
    channel.endsWith('get-many') ? refuse() : id === 'a' ? task('a') : { odd: true },
  )
  expect(old.found).toEqual(['a', 'failed'])
  // A task with another id than the one asked for counts as a failure.
  expect((await readAll(['a'], () => [task('somebody else')])).found).toEqual(['failed'])
})

test('the cards of one computer share a tick, which ends with the last of them', async () => {
  const clock = new ManualClock()
  const heard: number[] = []
  const leave = Array.from({ length: 40 }, (_, at) =>
    subscribeCompanionTaskRefresh('pc', 30_000, () => heard.push(at), clock),
  )
  // Forty subscriptions, one pending timer; it must be gone once the last has left.
  expect(clock.pending).toBe(1)
  await clock.advance(30_000)
  expect(heard).toHaveLength(40)
  for (const stop of leave) stop()
  expect(clock.pending).toBe(0)
})
