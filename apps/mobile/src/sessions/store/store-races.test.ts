/*
 * Plays seeded random courses of a fake computer and a phone's session store, and checks that both
 * end in the same state. The host changes its own state at once but only queues the pushes that
 * tell of it, so a read may run ahead of the pushes or, held back among the answers, fall behind
 * them. Each round draws one action, or now and then a broken connection. The comparison comes
 * when no step, push, answer or repeat is left.
 */
import type { MessageRow, SessionRecord } from 'tamber-shared/records'
import { seededRandom } from 'tamber-shared/seeded-random'
import { expect, test } from 'vitest'
import {
  bridgeLatestMessagePage,
  type MessagePage,
  oldestMessageCursor,
} from '@/device-link/remote-sync/message-window-paging'
import { ManualClock, settle } from '@/lib/manual-clock'
import { createRemoteSessionStore } from './remote-session-store'
import { range } from './store-fixtures'

const SEEDS = 300
/** Each of these once left a row behind that the computer had deleted. */
const ONCE_BROKEN = [518, 1_640, 7_063]
const DEVICE = 'desk'

/** A computer with two sessions, one of which works, is rewound and works again while the other is archived. */
class FakeHost {
  readonly rows: MessageRow[] = []
  readonly pushes: { channel: string; payload: object; mayRepeat: boolean }[] = []
  waiting: object[] = []
  private isRunning = false
  sessions: SessionRecord[] = ['work', 'other'].map((id) => record(id))
  private time = Date.parse('2026-01-01T00:00:00.000Z')

  /**
   * Each turn gives seven steps, so with the rewind and the archiving there are 4 × 7 + 2 = 30.
   * Building the list runs none of them; `play` shifts them off one by one. Six rows remain at the
   * end, as the rewind takes both rows of the second turn.
   */
  readonly steps = [
    ...this.turn('first', 'one'),
    ...this.turn('second', 'two'),
    () => this.rewindTo('second:user'),
    ...this.turn('third', 'three'),
    () => this.archive('other'),
    ...this.turn('fourth', 'four'),
  ]

  /**
   * A page has its newest row first: of rows a, b, c, d, `latest(2, 'd')` cuts to a, b, c, keeps
   * b, c and returns c, b. The slices copy, so a page already read stays as it was when the host
   * writes or rewinds.
   */
  latest(limit: number, before?: string): MessagePage {
    const end = before ? this.rows.findIndex((row) => row.id === before) : this.rows.length
    return { messages: this.rows.slice(0, end).slice(-limit).reverse(), limit, reducedByPayloadTooLarge: false }
  }

  activity(): object {
    return { format: 'active-sessions-v2', sessions: [{ sessionId: 'work', isTurnRunning: this.isRunning }] }
  }

  private turn(name: string, text: string): (() => void)[] {
    const request = { kind: 'permission', requestId: `${name}:ask`, revision: 0 }
    const event = (data: object, beside = {}) => this.push('tamber:event', { event: data, ...beside })
    const status = (isRunning: boolean) => {
      this.isRunning = isRunning
      event({ type: 'status', data: { isRunning } })
    }
    // The `persistId` is the id under which the finished answer is written later, so the streamed
    // row and the stored one can be matched. Pieces are appended, so they are not marked as
    // repeatable: a second delivery would double the text.
    const say = (piece: string) =>
      event({ type: 'text', data: { text: piece, isFinal: false } }, { persistId: `${name}:answer` })
    return [
      () => {
        this.write({ id: `${name}:user`, clientId: `${name}:input`, role: 'user', content: name })
        status(true)
        this.patch('work', { userSendAt: this.rows.at(-1)?.createdAt })
        this.push('local-db:sessions:activity', { phase: 'running' })
      },
      () => say(text.slice(0, 1)),
      () => say(text.slice(1)),
      () => {
        this.waiting = [{ request }]
        event({ type: 'interaction_request', data: { request } }, {})
      },
      () => {
        this.waiting = []
        event({ type: 'interaction_dismissed', data: { requestId: request.requestId, revision: 0 } })
      },
      () => this.write({ id: `${name}:answer`, clientId: `${name}:answer`, role: 'assistant', content: text }),
      () => {
        status(false)
        this.push('local-db:sessions:activity', { phase: 'completed', attention: false })
      },
    ]
  }

  private write(row: Omit<MessageRow, 'createdAt'>): void {
    this.time += 1_000
    const message = { ...row, createdAt: new Date(this.time).toISOString() } as MessageRow
    this.rows.push(message)
    // Rows of the second turn are rewound. Announced again after their deletion, they would tell
    // of something that the host no longer has, with no later push to take it back.
    this.push('local-db:messages:created', { message }, !String(row.id).startsWith('second'))
    this.patch('work', { updatedAt: message.createdAt, _count: { messages: this.rows.length } })
  }
  private rewindTo(id: string): void {
    const removed = this.rows.splice(this.rows.findIndex((row) => row.id === id))
    this.push('local-db:messages:deleted', { ids: removed.map((row) => row.id), clientIds: [] })
  }
  private archive(sessionId: string): void {
    this.sessions = this.sessions.filter(({ id }) => id !== sessionId)
    this.push('local-db:sessions:patched', { sessionId, patch: { status: 'archived' } })
  }
  private patch(sessionId: string, patch: object): void {
    // Makes a new array and a new record instead of writing into the old ones: a session list that
    // still waits among the answers must keep saying what was true when it was read.
    this.sessions = this.sessions.map((session) => (session.id === sessionId ? { ...session, ...patch } : session))
    this.push('local-db:sessions:patched', { sessionId, patch })
  }
  private push(channel: string, payload: object, mayRepeat = false): void {
    this.pushes.push({ channel, payload: { sessionId: 'work', ...payload }, mayRepeat })
  }
}

function record(id: string, fields: object = {}): SessionRecord {
  const time = '2026-01-01T00:00:00.000Z'
  return { id, title: id, status: 'active', createdAt: time, updatedAt: time, ...fields }
}

async function play(seed: number) {
  // Each choice below is drawn from this, so a seed that fails can be played again. Adding an
  // action or one more draw shifts the choices after it, and the seeds in `ONCE_BROKEN` then no
  // longer lead through the courses they were kept for.
  const random = seededRandom(seed)
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)] as T
  const clock = new ManualClock()
  const store = createRemoteSessionStore({ clock })
  const host = new FakeHost()
  /** Answers on their way: what was true when the host gave them may not be any more. */
  const answers: (() => void)[] = []
  const repeats: { channel: string; payload: object }[] = []
  store.setDeviceSessions(DEVICE, 'Desk', host.sessions)
  const authority = store.enterSessionMessageDetail('work')
  let reading = false
  const isOver = () => host.steps.length === 0 && host.pushes.length === 0

  const actions = [
    () => host.steps.shift()?.(),
    () => {
      const push = host.pushes.shift()
      if (!push) return
      store.applyRemotePush(DEVICE, push.channel, push.payload)
      if (push.mayRepeat) repeats.push(push)
    },
    () => {
      const push = repeats.pop()
      if (push) store.applyRemotePush(DEVICE, push.channel, push.payload)
    },
    () => void clock.advance(random() * 60),
    () => answers.splice(Math.floor(random() * answers.length), 1)[0]?.(),
    () => {
      if (reading || isOver()) return
      reading = true
      const limit = pick([2, 3, 50])
      void bridgeLatestMessagePage(host.latest(limit), {
        isCurrent: () => true,
        needsBridge: (rows, more) => store.latestMessageWindowNeedsBridge('work', rows, more),
        readBefore: async (before) => host.latest(limit, before),
      }).then((page) =>
        answers.push(() => {
          reading = false
          // Without word from the bridge a full page counts as a sign of more: 3 rows at limit 3
          // do, 6 rows at limit 50 do not.
          const moreBeyondWindow = page.moreBeyondWindow ?? page.messages.length >= limit
          store.setLatestMessageWindow('work', page.messages, { authority, moreBeyondWindow })
        }),
      )
    },
    () => {
      const before = oldestMessageCursor(store.getMessages('work'))
      if (!before || isOver()) return
      const { messages } = host.latest(2, before)
      answers.push(() => store.mergeEarlierMessages('work', messages, { authority, before }))
    },
    () => {
      if (isOver()) return
      const epoch = store.captureDeviceSessionListMutationEpoch(DEVICE)
      const { sessions } = host
      answers.push(() => {
        // An epoch that has moved on means that the list was overtaken. Applied all the same, one
        // read before the archiving could bring 'other' back.
        if (store.isDeviceSessionListMutationEpochCurrent(DEVICE, epoch))
          store.setDeviceSessions(DEVICE, 'Desk', sessions)
      })
    },
  ]
  /** The connection breaks: what was on its way is lost, the computer goes on, and the phone asks anew. */
  const outage = () => {
    // No outage while a read is under way: emptying `answers` could drop the one that sets
    // `reading` back, and the loop below would never end.
    if (reading || isOver()) return
    for (let missed = Math.floor(random() * 4); missed > 0; missed--) host.steps.shift()?.()
    host.pushes.length = 0
    answers.length = 0
    repeats.length = 0
    store.noteLiveStreamInterrupted()
    store.batch(() => {
      store.setDeviceSessions(DEVICE, 'Desk', host.sessions)
      store.setActiveSessionSnapshots(DEVICE, host.activity())
      store.setPendingInteractions('work', host.waiting, { deviceId: DEVICE, finalizeStreaming: true })
      store.setLatestMessageWindow('work', host.latest(50).messages, { authority, moreBeyondWindow: false })
    })
  }
  // No new read starts once steps and pushes are used up, so answers and repeats can only run dry
  // from then on.
  while (!isOver() || reading || answers.length > 0 || repeats.length > 0) {
    if (random() < 0.01) outage()
    else pick(actions)()
    await settle(4)
  }
  // Longer than the 40 ms for which streamed text is held back, so no portion still waits when the
  // rows are compared.
  await clock.advance(100)
  return { store, host, clock }
}

test('however reads and pushes overtake each other, the phone ends with what the computer has', async () => {
  for (const seed of [...range(1, SEEDS), ...ONCE_BROKEN]) {
    const { store, host, clock } = await play(seed)
    const shown = store.getMessages('work').map(({ id, content, agentMeta }) => [id, content, agentMeta ?? null])
    const kept = host.rows.map(({ id, content }) => [id, content, null])
    expect(shown.length, `seed ${seed}`).toBeGreaterThan(0)
    // Small limits may leave the phone with only the newest part. If it shows four rows, they must
    // be the host's last four, from `third:user` on; a gap, a stale row or a streaming mark left
    // in `agentMeta` fails.
    expect(shown, `seed ${seed}`).toEqual(kept.slice(-shown.length))
    expect(
      store.getSessions().map(({ id }) => id),
      `seed ${seed}`,
    ).toEqual(['work'])
    expect(store.getSessionRunStatus('work').isRunning, `seed ${seed}`).toBe(false)
    expect(store.getPendingInteractions('work'), `seed ${seed}`).toEqual([])
    expect(clock.pending).toBe(0)
  }
})
