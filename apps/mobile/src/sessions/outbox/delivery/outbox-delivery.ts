/*
 * Decides which outbox records are worked on and when. `run` takes up to two that are due, marks
 * them in flight and gives each to a `DeliveryPass`. A record that a pass hands back waits for a
 * growing delay; when nothing comes back, its pause and memory are dropped. `inFlight`, `waiting`
 * and `memories` share the key of `outboxDeliveryId`, and a `run` that finds no room only asks for
 * a rerun.
 */
import { systemClock } from '@/lib/clock'
import { groupBy } from '@/lib/group-by'
import { isDurableOutboxHandedOff, type OutboxRecord } from '../records/outbox-record'
import { type DeliveryMemory, DeliveryPass } from './delivery-pass'
import type { OutboxDeliveryOptions } from './delivery-steps'
import { outboxSessionKey } from './outbox-sessions'

const IN_FLIGHT_LIMIT = 2
/**
 * The first pause lasts 1 s, the fifth and later ones 20 s: attempt 7 reads index min(7, 5) - 1 =
 * 4.
 */
const RETRY_DELAYS_MS = [1_000, 2_000, 5_000, 10_000, 20_000]

export const outboxDeliveryId = ({ deviceId, item }: OutboxRecord): string =>
  JSON.stringify([deviceId, item.sessionId, item.clientId])

/** Takes each record to its computer once, two at a time, and in each session one after the other. */
export function createDurableOutboxDelivery(options: OutboxDeliveryOptions) {
  const { store, isCurrent, canRun, clock = systemClock } = options
  const inFlight = new Set<string>()
  /** A record waits only as it was: whoever writes it, such as a user who tries again, starts it anew. */
  const waiting = new Map<string, { until: number; attempts: number; record: OutboxRecord }>()
  // Carries what one pass has learned over to the next attempt at the same input.
  const memories = new Map<string, DeliveryMemory>()
  let cursor = 0
  let isSelecting = false
  let wantsRerun = false
  let isStopped = false

  /** Of each session those that its computer has already, and the oldest of the others. */
  function candidates(): OutboxRecord[] {
    const sessions = groupBy(store.getSnapshot(), outboxSessionKey)
    const inTurn = [...sessions.values()].flatMap((records) => {
      const next = records.find((record) => !isDurableOutboxHandedOff(record))
      return [...(next ? [next] : []), ...records.filter(isDurableOutboxHandedOff)]
    })
    const now = clock.monotonic()
    return inTurn.filter((record) => {
      const id = outboxDeliveryId(record)
      const pause = waiting.get(id)
      const rests = pause?.record === record && pause.until > now
      return !inFlight.has(id) && canRun(record) && !rests
    })
  }

  async function select(): Promise<OutboxRecord[]> {
    isSelecting = true
    wantsRerun = false
    try {
      await store.ready()
      if (isStopped || !isCurrent()) return []
      const found = candidates()
      const count = Math.min(IN_FLIGHT_LIMIT - inFlight.size, found.length)
      // Starts at the cursor and wraps around, so that later sessions get their turn. With five
      // found, cursor 4 and count 2, it takes indexes 4 and 0, and the cursor moves to 1.
      const taken = Array.from({ length: count }, (_, at) => found[(cursor + at) % found.length] as OutboxRecord)
      cursor = found.length > 0 ? (cursor + count) % found.length : 0
      // Has to happen before `isSelecting` is reset, or the next selection could take the same
      // record twice.
      for (const record of taken) inFlight.add(outboxDeliveryId(record))
      return taken
    } finally {
      isSelecting = false
    }
  }

  async function deliver(record: OutboxRecord): Promise<void> {
    const id = outboxDeliveryId(record)
    const memory = memories.get(id) ?? {}
    memories.set(id, memory)
    try {
      const pass = new DeliveryPass(record, options, { isStopped: () => isStopped, memory, now: clock.now })
      const left = await pass.run()
      if (left) {
        const attempts = (waiting.get(id)?.attempts ?? 0) + 1
        const delay = RETRY_DELAYS_MS[Math.min(attempts, RETRY_DELAYS_MS.length) - 1] as number
        waiting.set(id, { until: clock.monotonic() + delay, attempts, record: left })
      } else {
        waiting.delete(id)
        memories.delete(id)
      }
    } finally {
      inFlight.delete(id)
      // A freed place is used at once if someone asked meanwhile, without waiting for the other
      // delivery to end.
      if (wantsRerun && !isStopped) run().catch(() => undefined)
    }
  }

  async function run(): Promise<void> {
    if (isStopped || !isCurrent()) return
    if (isSelecting || inFlight.size >= IN_FLIGHT_LIMIT) {
      wantsRerun = true
      return
    }
    // Lets every delivery finish before the first failure is thrown on to the caller.
    const ends = await Promise.allSettled((await select()).map(deliver))
    const failed = ends.find((end) => end.status === 'rejected')
    if (failed) throw failed.reason
  }

  return {
    run,
    /** The world has changed: no record waits any longer for its next attempt. */
    wake(): void {
      // Drops the attempt counts too, so the next pause is 1 s again. It starts nothing itself;
      // the caller follows with `run`.
      waiting.clear()
    },
    stop(): void {
      isStopped = true
    },
  }
}
