/*
 * Drives SessionImport with a fake invoke and a ManualClock, so that polls happen only when a test
 * advances the time. The fake records the keys of each import request and answers reads with
 * either the list of candidates or the next step of a job. The tests cover the second question for
 * large imports, polling to the end, closing and reopening in the middle, and how statuses are
 * shown.
 */
import { expect, test } from 'vitest'
import { i18n } from '@/i18n/i18n'
import { ManualClock } from '@/lib/manual-clock'
import { importItemStatus } from './import-item-status'
import { SessionImport } from './session-import'

/**
 * One byte each, so that the number of entries alone can bring up the second question.
 */
const entries = (count: number) =>
  Array.from({ length: count }, (_, at) => ({ key: `k${at}`, source: 'claude', title: `${at}`, sizeBytes: 1 }))
/**
 * The fake job holds this one item whatever keys were asked for.
 */
const item = (status: string) => ({ key: 'k0', source: 'claude', title: '0', status, sessionId: 's' })

function startImport(count: number) {
  const asked: string[][] = []
  // Used up by job reads: the first gives running, the second ready, and any later one falls back
  // to ready.
  const steps = ['running', 'ready']
  const clock = new ManualClock()
  const invoke = async <Result>(_device: string, channel: string, [request]: unknown[] = []): Promise<Result> => {
    const { input, ref } = request as { input: { keys: string[] }; ref: { kind: string } }
    // Only actions come this way; reads go on below and are told apart by the kind of their ref.
    if (channel.endsWith(':invoke')) {
      asked.push(input.keys)
      return { result: { kind: 'job', jobId: 'j', items: [item('queued')] } } as Result
    }
    const data =
      ref.kind === 'job'
        ? { items: [item(steps.shift() ?? 'ready')] }
        : { groups: [{ key: 'g', entries: entries(count) }] }
    const blocks = [{ id: 'x', primitive: 'session-import', fallbackMarkdown: '', data }]
    return { ref, display: { title: 'Import' }, blocks } as Result
  }
  const model = new SessionImport(invoke, { deviceId: 'pc', deviceName: 'PC' }, 'en', clock)
  return { asked, clock, model }
}

test('a large import is asked about again, and what one import cannot take is counted', async () => {
  const { asked, model } = startImport(450)
  await model.load()
  // 450 is over the limit of 50, so the first start sends nothing and only asks.
  for (const { key } of entries(450)) model.toggle(key)
  await model.start()
  expect([asked.length, model.state.get().asksAgain]).toEqual([0, true])
  // Taking one away leaves 449 and withdraws the question, so it takes two more starts: one asks,
  // one sends. 400 keys go out and 49 are left over.
  model.toggle('k449')
  await model.start()
  await model.start()
  expect(asked[0]).toHaveLength(400)
  expect(model.state.get()).toMatchObject({ leftOut: 49, selected: new Set() })
  model.close()
})

test('an import is followed until nothing moves any more', async () => {
  const { clock, model } = startImport(1)
  await model.load()
  model.toggle('k0')
  await model.start()
  // The status from the answer to start, before any look; each 1000 ms step below is expected to
  // bring one more.
  const seen = [model.state.get().job?.items[0]?.status]
  for (let look = 0; look < 2; look++) {
    await clock.advance(1000)
    seen.push(model.state.get().job?.items[0]?.status)
  }
  expect(seen).toEqual(['queued', 'running', 'ready'])
})

test('an import goes on while nobody looks, and after it others can be chosen', async () => {
  const { clock, model } = startImport(2)
  await model.load()
  model.toggle('k0')
  const started = model.start()
  // Closed before the answer is in: the job is still stored, but no look is planned, so five
  // seconds later it is still queued.
  model.close()
  await started
  await clock.advance(5000)
  model.open()
  expect(model.state.get()).toMatchObject({ isBusy: false, job: { items: [{ status: 'queued' }] } })
  await clock.advance(1000)
  await clock.advance(1000)
  expect(model.state.get().job?.items[0]?.status).toBe('ready')
  // The job is ready by now, so opening again clears it instead of following it.
  model.close()
  model.open()
  expect(model.state.get()).toMatchObject({ job: null, selected: new Set() })
})

test('only what is ready counts as done', () => {
  const none = { step: null, messagesWritten: 0, issue: null, harness: null, mode: 'native' }
  // A status this app does not know must look like waiting, never like done.
  const looks = ['ready', 'failed', 'something new'].map((status) => importItemStatus({ ...none, status }, i18n.t).look)
  expect(looks).toEqual(['done', 'failed', 'waiting'])
  expect(importItemStatus({ ...none, status: 'ready' }, i18n.t).text).toContain('Claude Code')
})
