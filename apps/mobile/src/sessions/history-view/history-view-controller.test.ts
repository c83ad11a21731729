/*
 * Runs `HistoryViewController` against a `FakeHistoryHost`, first case by case and then with
 * events in random order. `open` joins the two, and a test replaces single transport calls to let
 * the host refuse, repeat itself or answer late. The clock is moved by hand, so a test decides
 * whether a delayed read has happened yet. `host.reads` and `host.open` show what the controller
 * asked for and what it told the host.
 */
import { historyWorkSummaries } from 'tamber-shared/history/history-items'
import { seededRandom } from 'tamber-shared/seeded-random'
import { expect, test } from 'vitest'
import { createDeferred } from '@/lib/deferred'
import { ManualClock, settle } from '@/lib/manual-clock'
import { FakeHistoryHost } from './history-fixtures'
import { HistoryViewController, type HistoryViewTransport } from './history-view-controller'

/**
 * `more` comes after the plain calls and replaces those that it names.
 */
function open(host: FakeHistoryHost, more: Partial<HistoryViewTransport> = {}) {
  const clock = new ManualClock()
  const view = new HistoryViewController(
    {
      page: async (cursor) => host.page(cursor),
      details: async (work, cursor) => host.details(work, cursor),
      expanded: async (works) => {
        // Each call replaces the list, so `host.open` is what the phone said last.
        host.open = works.map(({ key }) => key)
      },
      ...more,
    },
    undefined,
    clock,
  )
  return { clock, view }
}
const workKeys = (view: HistoryViewController) => historyWorkSummaries(view.getSnapshot().items).map(({ key }) => key)

test('rows behind work are read when somebody opens it, and stay a while after', async () => {
  const host = new FakeHistoryHost()
  host.turn('One')
  const { view } = open(host)
  await view.refresh()
  const [key = ''] = workKeys(view)
  expect(view.getSnapshot().details.size).toBe(0)
  // Two holders of the same work, as when it is open in two places.
  const releases = [view.retainExpanded([key]), view.retainExpanded([key])]
  await settle(60)
  expect(view.getSnapshot().details.get(key)).toMatchObject({ complete: true, messages: host.rows.slice(1, 3) })
  expect(host.open).toEqual([key])
  // Released twice on purpose. It must count once, or the second holder would lose the work here.
  releases[0]?.()
  releases[0]?.()
  expect(view.getSnapshot().expanded.has(key)).toBe(true)
  releases[1]?.()
  await settle()
  // Nobody holds the work now: it is closed and the host knows, but the rows that were read are
  // still there.
  expect([view.getSnapshot().expanded.size, view.getSnapshot().details.size, host.open.length]).toEqual([0, 1, 0])
})

test('a row is found on older pages and inside closed work', async () => {
  const host = new FakeHistoryHost()
  for (const words of ['One', 'Two', 'Three']) host.turn(words)
  const { view } = open(host)
  await view.refresh()
  // The answer in the middle of the first turn, the oldest of three with seven rows each.
  const row = host.rows[3]
  expect(await view.locate(row?.clientId ?? '', row?.createdAt ?? '')).toEqual(row)
  expect(await view.locate('nowhere', row?.createdAt ?? '')).toBeNull()
})

test('older pages that the device holds stay in sight, also when the computer answers before they are read', async () => {
  const host = new FakeHistoryHost()
  for (const words of ['One', 'Two', 'Three']) host.turn(words)
  // Plays an earlier visit. Its snapshot, with an older page in it, is what the disk gives back
  // below.
  const { view: before } = open(host)
  await before.refresh()
  await before.refresh(true)
  const { view } = open(host)
  // Held open until the host has answered, so that the cached view is the later of the two.
  const disk = createDeferred<void>()
  // Asked for with the tap, and again by the screen that it opens.
  for (let times = 0; times < 2; times++) void view.restoreCachedView(() => disk.promise.then(before.getSnapshot))
  const read = view.refresh()
  await settle()
  disk.resolve()
  await read
  expect(view.getSnapshot().items).toEqual(before.getSnapshot().items)
})

test('a computer without history views is asked again only after a reset, and never for one that says so', async () => {
  const host = new FakeHistoryHost()
  host.turn('One')
  // Can be exchanged between reads, as `page` looks it up at each call.
  let answer: () => Promise<null> = async () => null
  const { view } = open(host, { page: () => answer() })
  await view.refresh()
  expect(view.getSnapshot()).toMatchObject({
    ready: false,
    error: { message: expect.stringContaining('CHANNEL_NOT_ALLOWED') },
  })
  // Even a cached view that calls itself ready is not taken after the host has answered null.
  await view.restoreCachedView(async () => ({ ...view.getSnapshot(), ready: true }))
  expect(view.getSnapshot().ready).toBe(false)
  let reads = 0
  answer = async () => {
    reads++
    throw new Error('UNSUPPORTED_CAPABILITY')
  }
  // Null did not rule out another try, so this one asks. `UNSUPPORTED_CAPABILITY` does, and the
  // refresh after it reads nothing.
  await view.refresh()
  await view.refresh()
  expect(reads).toBe(1)
  // A reset forgets the refusal and reads again by itself: no refresh is called before the count
  // is two.
  view.reset()
  await settle()
  expect(reads).toBe(2)
})

test('a host that repeats its cursor ends the read', async () => {
  const host = new FakeHistoryHost()
  for (const words of ['One', 'Two', 'Three']) host.turn(words)
  // The cursor is ignored: every read gets the newest page and the promise of more behind `same`.
  const { view } = open(host, { page: async () => ({ ...host.page(), nextCursor: 'same', hasMore: true }) })
  await view.refresh()
  // The first read could end with one page. After three more turns the newest page no longer
  // reaches what is held, so the read goes on and meets its own cursor again.
  for (const words of ['Four', 'Five', 'Six']) host.turn(words)
  await view.refresh()
  expect(view.getSnapshot().error).toMatchObject({ message: 'History page cursor did not advance' })
  // The search through older pages has to end as well, and not go round for ever.
  expect(await view.locate('nowhere', '')).toBeNull()
})

test('growing work is replaced in place only when the change follows on what is held', async () => {
  const host = new FakeHistoryHost()
  host.running = true
  host.add('user', 'Go')
  host.call()
  const { clock, view } = open(host)
  await view.refresh()
  const push = (baseRevision?: string) =>
    view.applyWorkPatch({ sessionId: 's', item: host.items().at(-1), baseRevision })
  // The revision from the first read. It serves as the base of both pushes, but is right for the
  // first one only.
  const [held] = historyWorkSummaries(view.getSnapshot().items)
  host.call()
  push(held?.revision)
  // The item was replaced without another read: the count is still one.
  expect([view.getSnapshot().items, host.reads]).toEqual([host.items(), 1])
  host.call()
  // The view has moved on with the first push, so this base is no longer what it holds and the
  // item is not put in.
  push(held?.revision)
  expect(view.getSnapshot().items).not.toEqual(host.items())
  // Some time later the view reads the page instead, which brings the change and the second read.
  await clock.advance(500)
  expect([view.getSnapshot().items, host.reads]).toEqual([host.items(), 2])
})

/** Answers come in any order, and some never while the line is bad. */
function slowly(random: () => number) {
  const waiting: (() => void)[] = []
  const line = { isBad: true }
  const answer = <Result>(work: () => Result): Promise<Result> =>
    new Promise((resolve, reject) => {
      // The host answers from what it has when it is asked.
      const result = (async () => work())()
      // Settled when the question is asked, with one in ten lost. Making the line good later does
      // not save answers that are already waiting.
      const isLost = line.isBad && random() < 0.1
      waiting.push(() => (isLost ? reject(new Error('lost')) : void result.then(resolve, reject)))
      // The host may throw long before its answer is delivered. This keeps that from being an
      // unhandled rejection; the asker still gets the error on delivery.
      result.catch(() => undefined)
    })
  // Takes any waiting answer, so later ones can overtake earlier ones. With none waiting it does
  // nothing.
  const deliverOne = () => waiting.splice(Math.floor(random() * waiting.length), 1)[0]?.()
  return { answer, deliverOne, line, waiting }
}

test('whatever overtakes what, the view ends with what the computer has, without holes', async () => {
  for (let seed = 1; seed <= 200; seed++) {
    const random = seededRandom(seed)
    const host = new FakeHistoryHost()
    host.turn('First')
    const { answer, deliverOne, line, waiting } = slowly(random)
    const { clock, view } = open(host, {
      page: (cursor) => answer(() => host.page(cursor)),
      details: (work, cursor) => answer(() => host.details(work, cursor)),
      expanded: (works) =>
        answer(() => {
          host.open = works.map(({ key }) => key)
        }),
    })
    // With a good line the pushes alone must keep the view up to date.
    const trustsPushes = seed % 2 === 0
    // Odd seeds lose answers and get a forced read at the end; even seeds lose none and get no
    // such help.
    line.isBad = !trustsPushes
    void view.refresh()
    let held = view.getSnapshot().items
    let changesWhileAway = 0
    view.subscribe(() => {
      const { items } = view.getSnapshot()
      // Items are compared by identity, so putting in an equal list counts too. An empty list does
      // not, since a reset may clear the view while it is away.
      if (!view.isActive() && items.length > 0 && items !== held) changesWhileAway++
      held = items
    })
    const change = (grow: () => void) => {
      const before = host.items().at(-1)
      grow()
      const item = host.items().at(-1)
      // Only work that was last before and still is can be sent as a patch, and only without
      // children. Anything else tells the view to read again.
      const isPatch = item?.type === 'work' && !item.children && before?.type === 'work' && before.key === item.key
      if (isPatch) view.applyWorkPatch({ sessionId: 's', item, baseRevision: before.summary.revision })
      else view.invalidate()
    }
    // `deliverOne` is in the list three times, which makes it three of fourteen steps, so that
    // answers keep up with the questions.
    const steps = [
      () => change(() => host.turn(`Turn ${host.rows.length}`)),
      () => change(() => host.call()),
      () => change(() => host.call()),
      () => change(() => (host.running = !host.running)),
      () => void view.refresh(true),
      () => void view.refresh(false, random() < 0.5),
      () => view.setExpanded(workKeys(view)[Math.floor(random() * 3)] ?? '', random() < 0.7),
      () => view.setActive(random() < 0.7),
      () => view.setNetworkAvailable(random() < 0.7),
      () => random() < 0.2 && view.reset(),
      deliverOne,
      deliverOne,
      deliverOne,
      () => clock.advance(300),
    ]
    for (let count = 0; count < 60; count++) {
      await steps[Math.floor(random() * steps.length)]?.()
      await settle(5)
    }
    line.isBad = false
    view.setNetworkAvailable(true)
    view.setActive(true)
    if (!trustsPushes) void view.refresh(false, true)
    // Goes on until no answer waits and no timer is set. The limit turns a view that never rests
    // into a failed check instead of a test that hangs.
    for (let count = 0; count < 200 && (waiting.length > 0 || clock.pending > 0); count++) {
      while (waiting.length > 0) {
        deliverOne()
        // An answer may ask for the next page, and this lets that question join the queue before
        // the loop looks again.
        await settle(30)
      }
      await clock.advance(500)
    }
    const { details, error, expanded, hasMore, items, loading, ready, stale } = view.getSnapshot()
    const all = host.items()
    expect({ error, ready, loading, stale }, `seed ${seed}`).toEqual({
      error: null,
      ready: true,
      loading: false,
      stale: false,
    })
    // The view may hold fewer items, but they must be the newest without a gap: five held of eight
    // are the last five. An empty view fails, since `slice(-0)` gives the whole list.
    expect(items, `seed ${seed}`).toEqual(all.slice(-items.length))
    expect(hasMore, `seed ${seed}`).toBe(items.length < all.length)
    expect(changesWhileAway, `seed ${seed}`).toBe(0)
    const opened = historyWorkSummaries(items).filter(({ key }) => expanded.has(key))
    // The host must know exactly the work that is open, in the order of the items.
    expect(host.open, `seed ${seed}`).toEqual(opened.map(({ key }) => key))
    for (const summary of opened) {
      const from = host.rows.findIndex(({ id }) => id === summary.firstMessageId)
      // Work covers neighbouring rows, so its first row and the count give what the details must
      // hold.
      const messages = host.rows.slice(from, from + summary.messageCount)
      expect(details.get(summary.key), `seed ${seed}`).toMatchObject({ complete: true, loading: false, messages })
    }
  }
}, 60_000)
