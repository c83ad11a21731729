/*
 * Keeps for each task the time until which its sprinkler is busy, and shows it as a card that
 * blocks or frees the input. `setSprinkler` stores that time and tells phones at once, and again
 * when the round is over. `get` compares the stored time with the clock, so nothing has to be
 * reset at the end. The card's two actions lead back to `setSprinkler`.
 */
import type { OpenRecord } from 'tamber-shared/records'
import { SESSION_CARDS_PLACEMENT } from 'tamber-shared/remote-resources'
import type { Desktop } from '../desktop.ts'
import { unknownId } from '../refusal.ts'
import type { CreateCollection } from './collection.ts'

const ID = 'watering'
const ROUND_MS = 8_000
/** Until when the sprinkler of a task is busy, by the task's id. */
type Rounds = Record<string, number>

const roundsOf = ({ store }: Desktop): Rounds => store.value<Rounds>('sprinklers', {})

/** The sprinkler works for a task, and nobody may interrupt it until it is done. */
export function setSprinkler(desktop: Desktop, sessionId: string, isBusy = true): void {
  const { store, push, options } = desktop
  const resourceRefs = [{ collectionId: ID, kind: 'card', id: sessionId }]
  const tell = () => push('tamber:remote-resources:changed', { collectionId: ID, resourceRefs })
  // A round begun at 1,000 is busy until 9,000. Stopping stores 0 instead of removing the entry,
  // because `get` and `invoke` refuse a task that has none.
  const busyUntil = isBusy ? options.clock.now() + ROUND_MS : 0
  store.setValue('sprinklers', { ...roundsOf(desktop), [sessionId]: busyUntil })
  tell()
  // The end of a round changes nothing in the store, so phones have to be told. Stopping early
  // doesn't cancel this timer; its notice merely names the card, whose state is then read afresh.
  if (isBusy) options.clock.setTimeout(tell, ROUND_MS)
}

/** A card beside the conversation of a task, which keeps the user from writing while its machine is busy. */
export const createWatering: CreateCollection = (desktop) => ({
  id: ID,
  info: () => ({ id: ID, resourceKind: 'card', title: 'Watering', placement: `session:${SESSION_CARDS_PLACEMENT}` }),
  get(ref) {
    const busyUntil = roundsOf(desktop)[ref.id]
    if (busyUntil === undefined) throw unknownId('card')
    // The comparison is strict: at exactly `busyUntil`, when the second notice is due, the card
    // already rests.
    const busy = busyUntil > desktop.options.clock.now()
    const words = busy ? 'The sprinkler is at work. Please wait until it is done.' : 'The sprinkler rests.'
    const controls = { id: 'controls', primitive: 'session-controls', fallbackMarkdown: words }
    const actions: OpenRecord[] = [
      { id: 'begin', label: 'Water once more', disabled: busy },
      {
        ...{ id: 'stop', label: 'Stop the sprinkler', disabled: !busy, tone: 'destructive' },
        confirmation: { title: 'Stop the sprinkler?', body: 'Half of the beds stay dry.', confirmLabel: 'Stop' },
      },
    ]
    return {
      ...{ ref, revision: String(busyUntil), display: { title: 'Sprinkler' }, links: [], actions },
      blocks: [{ ...controls, data: { input: busy ? 'blocked' : 'available', busy } }],
    }
  },
  invoke({ resourceRef, actionId }) {
    const id = resourceRef?.id ?? ''
    if (roundsOf(desktop)[id] === undefined || !['begin', 'stop'].includes(actionId)) throw unknownId('action')
    setSprinkler(desktop, id, actionId === 'begin')
    return { effects: [] }
  },
})
