/*
 * Plays random conversations between a fake computer and a phone made of the real store,
 * controller, handoff and render window. In `follow`, page reads wait in `answers` until a step
 * delivers or loses them, and pushes arrive only while the link is up. The names on screen are
 * checked for doubles on the way. At the end the link comes back, the reads are answered, and the
 * screen must match the newest rows of the computer.
 */
import type { HistoryRow } from 'tamber-shared/records'
import { seededRandom } from 'tamber-shared/seeded-random'
import { expect, test } from 'vitest'
import { settle } from '@/lib/manual-clock'
import type { MessageRenderItem } from '../conversation/items/render-items'
import { createTestStore } from '../store/store-fixtures'
import { FakeHistoryHost } from './history-fixtures'
import { HistoryViewHandoff } from './history-handoff'
import { HistoryViewController } from './history-view-controller'
import { isStreamingRow } from './rows/history-render-items'
import { buildMobileSessionRenderWindow, type SessionRenderWindow } from './window/session-render-window'

const SEEDS = 120

const shownNames = (items: readonly MessageRenderItem[]): string[] =>
  items.flatMap((item) => {
    // Groups are flattened, so a row shown both inside work and beside it is found as a double.
    if (item.type === 'work_group') return shownNames(item.children)
    return item.type === 'message' ? (item.message.source.clientId ?? '') : []
  })

/** A phone that follows one conversation over a link that breaks, while somebody also takes things back at the computer. */
async function follow(seed: number): Promise<void> {
  const random = seededRandom(seed)
  // Pages hold four to nine items, depending on the seed.
  const host = new FakeHistoryHost(4 + (seed % 6))
  const { store, clock, push, say, event } = createTestStore()
  const answers: ((isLost: boolean) => void)[] = []
  const view = new HistoryViewController(
    {
      page: (cursor) => {
        // Copied when it is asked for. An answer that is delivered late still tells what the
        // computer had then, also when rows were taken back since.
        const page = structuredClone(host.page(cursor))
        return new Promise((resolve, reject) =>
          answers.push((isLost) => (isLost ? reject(new Error()) : resolve(page))),
        )
      },
      details: async () => Promise.reject(new Error()),
      expanded: async () => undefined,
    },
    undefined,
    clock,
  )
  const handoff = new HistoryViewHandoff(isStreamingRow)
  let isOnline = true
  let previous: SessionRenderWindow | null = null
  // More than a look: the handoff updates what it keeps, and each window builds on the one before.
  const names = () => {
    const snapshot = view.getSnapshot()
    const messages = store.getMessages('s')
    const { pending, tail } = handoff.reconcile(snapshot, messages, store.isSessionRunning('s'))
    const common = { messages, sessionId: 's', localUserClientIds: new Set<string>(), streaming: host.running }
    previous = buildMobileSessionRenderWindow({
      history: { ...common, view, snapshot, pendingHandoff: pending, staleTail: tail },
      raw: { messages, options: { sessionId: 's', isSessionStreaming: host.running } },
      previous,
    })
    return shownNames(previous.items)
  }

  const tell = (message: HistoryRow) => {
    // A push while offline is not repeated later. The phone has to find the row by reading.
    if (!isOnline) return
    push('local-db:messages:created', { message: structuredClone(message) })
    view.invalidate()
  }
  const run = (isRunning: boolean) => {
    host.running = isRunning
    if (isOnline) event({ type: 'status', data: { isRunning } })
  }
  const setOnline = async (next: boolean) => {
    isOnline = next
    if (!next) {
      await clock.advance(200)
      store.markDevicesOffline(['desk'])
      // Reads under way are lost with the link.
      for (const answer of answers.splice(0)) answer(true)
    }
    view.setNetworkAvailable(next)
    // `run` sends nothing while offline, so the phone is told the present state once it is back.
    if (next) run(host.running)
  }
  const takeBack = () => {
    const questions = host.rows.filter(({ role }) => role === 'user')
    const from = host.rows.indexOf(questions[Math.floor(random() * questions.length)] as HistoryRow)
    // Cuts off a random question and everything after it, but not the first question, so the
    // conversation does not become empty.
    if (!isOnline && from > 0) host.rows = host.rows.slice(0, from)
  }

  let written = 0
  const write = (role: string, name: string, content: string) => {
    // Counts what was written, not the rows that are left. After a cut, new rows would otherwise
    // get times and numbers that were used before.
    const createdAt = new Date(Date.UTC(2026, 0, 5) + ++written * 1_000).toISOString()
    tell(host.add(role, content, { id: name, clientId: name, createdAt, rowid: written }))
  }
  store.enterSessionMessageDetail('s')
  for (let turn = 0; turn < 6; turn++) {
    const answer = `answer-${turn}`
    const steps = [
      () => write('user', `question-${turn}`, 'Go on'),
      () => run(true),
      () => isOnline && say('Half ', answer),
      () => isOnline && say('and whole', answer),
      () => write('assistant', answer, 'Half and whole'),
      () => run(false),
      takeBack,
    ]
    for (const step of steps) {
      step()
      // Between none and many disturbances follow a step, one on average.
      while (random() < 0.5) {
        // One in five switches the link, two in five settle the oldest read, and the rest only let
        // time pass. While offline the read is lost.
        if (random() < 0.2) await setOnline(!isOnline)
        else if (random() < 0.5) answers.shift()?.(!isOnline)
        await clock.advance(random() * 400)
        const shown = names()
        expect(new Set(shown).size, `seed ${seed}: nothing twice`).toBe(shown.length)
      }
    }
  }
  await setOnline(true)
  for (let round = 0; round < 30; round++) {
    // An answer may lead to another read, so the queue is emptied in every round.
    for (const answer of answers.splice(0)) answer(false)
    await settle(60)
    await clock.advance(600)
    if (round === 3) void view.refresh()
  }
  const said = host.rows.map(({ clientId }) => clientId)
  const shown = names()
  // Without this, an empty screen would pass below, where it is compared with an empty slice.
  expect(shown.length).toBeGreaterThan(0)
  // The phone need not have read every page. With nine rows and five shown, the last five are
  // compared.
  expect(shown, `seed ${seed}`).toEqual(said.slice(Math.max(0, said.length - shown.length)))
}

test('whatever is lost or taken back on the way, the phone ends up with what the computer has', async () => {
  for (let seed = 1; seed <= SEEDS; seed++) await follow(seed)
})
