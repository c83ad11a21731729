/*
 * Drives ProviderWatch against the shared provider cache with a fake reader and a clock that is
 * moved by hand. A test opens one or more watches, lets pending promises finish with settle, then
 * checks the list on show, the state flags or the number of reads. What a watch learns stays
 * cached under its device id, so a test reuses an id to play a later screen or, with another
 * epoch, a later connection.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { evictDeviceProviders, fetchDeviceProviders } from '@/device-link/provider/device-providers'
import { CodedError } from '@/lib/coded-error'
import { ManualClock, settle } from '@/lib/manual-clock'
import { setAppState } from '@/platform/device/app-state.node'
import { ProviderWatch } from './provider-watch'

const directory = (id: string) => ({ providers: [{ id, name: id, agents: [], connected: true, models: {} }] })
const offline = () => Object.assign(new Error('[NETWORK_ERROR] gone'), { code: 'NETWORK_ERROR' })

/**
 * A new id for each computer by default, because a cached list outlives its watch and would leak
 * into the next test.
 */
let computers = 0
/** A computer that answers each read in turn; the last answer stays. */
function open(answers: (string | Error)[], { epoch = 1, deviceId = `pc ${++computers}` } = {}) {
  const clock = new ManualClock()
  const read = vi.fn(async () => {
    const answer = (answers.length > 1 ? answers.shift() : answers[0]) as string | Error
    if (answer instanceof Error) throw answer
    return directory(answer)
  })
  const watch = new ProviderWatch({ deviceId, connectionEpoch: epoch, read, clock })
  // Taken before start, to see what the constructor alone drew from the cache.
  const first = watch.state.get()
  const end = watch.start()
  onTestFinished(end)
  watch.setWithinReach(true)
  const shown = () => watch.state.get().directory.providers.map(({ id }) => id)
  return { deviceId, clock, read, watch, first, end, shown }
}

test('one read serves a connection; the next one begins with the old list and confirms it', async () => {
  const { deviceId, read, shown, end } = open(['old'])
  await settle()
  expect([shown(), read.mock.calls.length]).toEqual([['old'], 1])
  end()
  const again = open(['never'], { deviceId })
  await settle()
  expect([again.first.ready, again.read.mock.calls.length]).toEqual([true, 0])
  again.end()
  // Epoch 2 differs from the epoch 1 that the first watch marked, so the cached list counts as
  // outdated: on show, but not ready until the new read lands.
  const later = open(['new'], { deviceId, epoch: 2 })
  expect([later.shown(), later.watch.state.get()]).toMatchObject([['old'], { ready: false, loading: true }])
  await settle()
  expect([later.shown(), later.watch.state.get().ready]).toEqual([['new'], true])
})

test('a failure that passes keeps the list and is tried again, later each time, while somebody looks', async () => {
  const { deviceId, end } = open(['known'])
  await settle()
  end()
  const { read, clock, shown, watch } = open([offline(), offline(), offline(), 'back'], { deviceId, epoch: 2 })
  await settle()
  expect([shown(), watch.state.get().error]).toEqual([['known'], expect.stringContaining('NETWORK_ERROR')])
  await clock.advance(900)
  await settle()
  expect(read).toHaveBeenCalledTimes(2)
  // The first retry came within 900 ms; 1,799 ms more are too few for the second, so the delay has
  // grown.
  await clock.advance(1_799)
  expect(read).toHaveBeenCalledTimes(2)
  onTestFinished(() => setAppState('active'))
  setAppState('background')
  await clock.advance(60_000)
  expect(read).toHaveBeenCalledTimes(2)
  setAppState('active')
  // Coming back sets a retry with a delay of 0, which still needs the clock to turn. That read is
  // the third to fail, so 'back' takes a fourth.
  await clock.advance(0)
  await settle()
  expect(read).toHaveBeenCalledTimes(3)
  await clock.advance(30_000)
  await settle()
  expect([shown(), watch.state.get().error]).toEqual([['back'], null])
})

test('a list whose read was begun by a screen that has closed is read again', async () => {
  const { clock, shown, watch } = open([new CodedError('SUPERSEDED'), 'mine'])
  await settle()
  // The read that failed was another screen's, so no error is shown while this one waits to try
  // again.
  expect(watch.state.get()).toMatchObject({ loading: true, error: null })
  await clock.advance(900)
  await settle()
  expect(shown()).toEqual(['mine'])
})

test('a refusal empties the list and is final; a list that was dropped is read again', async () => {
  const refused = open([Object.assign(new Error('[CHANNEL_NOT_ALLOWED] no'), { code: 'CHANNEL_NOT_ALLOWED' })])
  await settle()
  await refused.clock.advance(60_000)
  expect([refused.watch.state.get().unsupported, refused.read.mock.calls.length]).toEqual([true, 1])
  const { deviceId, shown } = open(['first', 'second'])
  await settle()
  evictDeviceProviders(deviceId)
  expect(shown()).toEqual([])
  // The eviction made the watch begin a read at once. This call joins it, so its own reader's
  // 'unasked' never appears.
  await fetchDeviceProviders(deviceId, async () => directory('unasked'))
  expect(shown()).toEqual(['second'])
})
