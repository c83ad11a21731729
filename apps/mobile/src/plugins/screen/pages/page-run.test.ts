/*
 * Drives PluginPageRun with a manual clock and a made-up computer, so that polling can be followed
 * second by second. openPage records what the run asks of the computer and what it posts to the
 * page; the tests speak as the page and then look at these records or at the state.
 */
import { expect, test } from 'vitest'
import { ManualClock, settle } from '@/lib/manual-clock'
import { PluginPageRun } from './page-run'

/** A page that is open and ready, with a computer that answers `news` to each question for them. */
async function openPage(news: () => object = () => ({ events: [], confirms: [] })) {
  const calls: { actionId: string; input: Record<string, unknown> }[] = []
  const posted: { type?: string }[] = []
  const clock = new ManualClock()
  const page = { pageId: 'p1', pluginId: 'mail', entry: 'index.html' }
  const run = new PluginPageRun({
    ...{ surface: 'panel', clock, isOwnerCurrent: () => true },
    async call(actionId, input, preSend) {
      // Runs the guard of the run first: an action that it refuses throws here and is not
      // recorded.
      preSend()
      calls.push({ actionId, input: input as Record<string, unknown> })
      if (actionId.startsWith('open:')) return { ...page, files: [{ path: 'index.html', mime: 'text/html', size: 1 }] }
      return actionId === 'poll' ? news() : null
    },
    drafts: { get: async () => null, set: async () => undefined } as never,
    post: (message) => posted.push(message),
    ...{ onBack: () => undefined, onTitle: () => undefined, onLink: () => undefined },
  })
  const say = async (message: object) => {
    // The message is spread last, so a test can put another pageId in place of 'p1'.
    run.receive(JSON.stringify({ pageId: 'p1', ...message }))
    await settle()
  }
  await run.open()
  // Being ready sets off the first poll, so the tests begin with one poll already made.
  await say({ type: 'ready' })
  return { run, say, calls, posted, clock, made: (id: string) => calls.filter(({ actionId }) => actionId === id) }
}

test('events come again until the page has taken them', async () => {
  const { say, clock, made } = await openPage()
  await clock.advance(1_000)
  // One poll came from 'ready' and one from the clock; both ask from 0, as nothing has been
  // acknowledged.
  expect(made('poll').map(({ input }) => input.after)).toEqual([0, 0])
  await say({ type: 'events-ack', sequence: 4 })
  await say({ type: 'events-ack', sequence: 2 })
  await clock.advance(1_000)
  expect(made('poll').at(-1)?.input.after).toBe(4)
})

test('a page that nobody sees neither acts nor asks, and goes on when it is seen', async () => {
  const { run, say, clock, made, posted } = await openPage()
  run.setShown(false)
  const before = made('poll').length
  await say({ type: 'post', channel: 'mail', data: 1 })
  await clock.advance(10_000)
  expect([made('post').length, made('poll').length - before]).toEqual([0, 0])
  expect(posted.at(-1)).toEqual({ type: 'lifecycle', active: false })
  run.setShown(true)
  await settle()
  // Being shown again polls at once, without the clock moving on.
  expect(made('poll').length).toBe(before + 1)
})

test('a question that the computer no longer asks goes from the screen', async () => {
  let confirms: object[] = [{ id: 'c1', title: 'Send it?' }]
  const { run, clock } = await openPage(() => ({ events: [], confirms }))
  expect(run.state.get().confirmation).toMatchObject({ id: 'c1', title: 'Send it?' })
  // The computer's answer reads this variable each time, so the next poll brings no question.
  confirms = []
  await clock.advance(1_000)
  expect(run.state.get().confirmation).toBeNull()
})

test('news that were on their way do not bring back what is answered', async () => {
  const { run, clock } = await openPage(() => ({
    events: [],
    confirms: [{ id: 'c1' }],
    intents: [{ id: 'i1', kind: 'x' }],
  }))
  // The computer goes on naming 'c1' in each poll, so only the ids that the run remembers keep the
  // question away.
  await run.answer(true)
  await run.closeIntent()
  await clock.advance(1_000)
  expect(run.state.get()).toMatchObject({ confirmation: null, intent: null })
})

test('messages of another page are not heard, and the computer learns of the end', async () => {
  const { run, say, made } = await openPage()
  await say({ type: 'post', channel: 'mail', pageId: 'p2' })
  expect(made('post')).toEqual([])
  run.end()
  // The close goes out although the run already counts as ended.
  expect(made('close')).toHaveLength(1)
})
