/*
 * Keeps, for each session, the inputs that wait for the agent, together with its locks, pause and
 * last error. Each method reads the whole queue from the store, and those that change something
 * write it back whole, with no copy kept here in between. An input enters through add, may be
 * changed, moved, locked or removed while it waits, and leaves through take, which remembers its
 * clientId. By that memory a repeated input is turned away, and a late change is told apart from
 * one to an unknown input.
 */
import type { InputProjection } from 'tamber-shared/records'
import { invalidRequest, outdated, unknownId } from './refusal.ts'
import type { HostStore } from './store.ts'

export interface QueuedInput extends Record<string, unknown> {
  clientId: string
  text: string
}
interface Queue {
  pending: QueuedInput[]
  /** Inputs taken already: a phone that did not hear the answer sends the same one again. */
  taken: string[]
  /**
   * The clientIds of waiting inputs that were added as steering; an id goes when its input is
   * taken or removed.
   */
  steering: string[]
  /**
   * The clientIds of waiting inputs that take() must not hand out.
   */
  editLocks: string[]
  paused: boolean
  abortPending: boolean
  error: string | null
  errorReason: string | null
  errorCanContinue: boolean
}

const EMPTY: Queue = {
  pending: [],
  taken: [],
  steering: [],
  editLocks: [],
  paused: false,
  abortPending: false,
  error: null,
  errorReason: null,
  errorCanContinue: false,
}
/**
 * For each session. With the 501st input taken the oldest id is forgotten, and that id would then
 * count as new.
 */
const REMEMBERED_INPUTS = 500

/** What the user sent and the agent has not begun yet, for each session, in order. */
export class InputQueues {
  private readonly store: HostStore

  constructor(store: HostStore) {
    this.store = store
  }

  projection(sessionId: string): InputProjection {
    const queue = this.read(sessionId)
    return {
      sessionId,
      pendingQueue: queue.pending,
      steeringQueueClientIds: queue.steering,
      queueInteractionLocks: [],
      queueEditLocks: queue.editLocks,
      queuePaused: queue.paused,
      queueExpanded: false,
      queueAbortPending: queue.abortPending,
      error: queue.error,
      errorReason: queue.errorReason,
      errorRetryText: null,
      errorCanContinue: queue.errorCanContinue,
      toolLoop: null,
      outputLimit: null,
      recovery: null,
      autoResumePending: false,
      continuationTurnClientId: null,
      credentialSwitchWait: null,
      usageLimitWait: null,
    }
  }

  /** False when this input was taken before. */
  add(sessionId: string, input: QueuedInput, steering = false): boolean {
    const queue = this.read(sessionId)
    // Looks at both lists, since an input sent twice may still wait or may have begun already.
    if (queue.taken.includes(input.clientId) || this.at(queue, input.clientId) >= 0) return false
    queue.pending.push(input)
    if (steering) queue.steering.push(input.clientId)
    // A new input clears the last error, but a paused queue stays paused.
    this.write(sessionId, { ...queue, error: null, errorReason: null, errorCanContinue: false })
    return true
  }

  /** The next input that may run now, no longer in the queue. */
  take(sessionId: string): QueuedInput | null {
    const queue = this.read(sessionId)
    const [next] = queue.pending
    // Just the first input is looked at. If it is locked, those behind it wait too, so the order
    // holds.
    if (!next || queue.paused || queue.editLocks.includes(next.clientId)) return null
    queue.pending.shift()
    // Goes into the same write as the removal, so the store never holds an input that is neither
    // waiting nor taken.
    queue.taken = [...queue.taken, next.clientId].slice(-REMEMBERED_INPUTS)
    queue.steering = queue.steering.filter((clientId) => clientId !== next.clientId)
    this.write(sessionId, queue)
    return next
  }

  hasSteering(sessionId: string): boolean {
    return this.read(sessionId).steering.length > 0
  }

  change(sessionId: string, clientId: string, change: Partial<QueuedInput>): void {
    const queue = this.read(sessionId)
    const at = this.indexOf(queue, clientId)
    // The clientId comes last, so a change can't rename the input and cut it off from its locks
    // and steering.
    queue.pending[at] = { ...(queue.pending[at] as QueuedInput), ...change, clientId }
    this.write(sessionId, queue)
  }

  move(sessionId: string, clientId: string, beforeIndex: number): void {
    const queue = this.read(sessionId)
    const at = this.indexOf(queue, clientId)
    const [input] = queue.pending.splice(at, 1)
    // beforeIndex counts places as they were before the input was lifted out. Moving a before
    // index 2 in a, b, c, d inserts it at 1 and gives b, a, c, d; moving d before index 1 needs no
    // shift.
    queue.pending.splice(beforeIndex > at ? beforeIndex - 1 : beforeIndex, 0, input as QueuedInput)
    this.write(sessionId, queue)
  }

  remove(sessionId: string, clientId: string): void {
    const queue = this.read(sessionId)
    if (this.at(queue, clientId) < 0) {
      // Removing an input that is unknown or already removed passes quietly, so it can be
      // repeated. One that the agent has begun can't be taken back.
      if (queue.taken.includes(clientId)) throw outdated('The agent has begun this input already')
      return
    }
    queue.pending = queue.pending.filter((input) => input.clientId !== clientId)
    queue.editLocks = queue.editLocks.filter((locked) => locked !== clientId)
    queue.steering = queue.steering.filter((steered) => steered !== clientId)
    this.write(sessionId, queue)
  }

  lock(sessionId: string, clientId: string, locked: boolean): void {
    const queue = this.read(sessionId)
    // Called for its refusal alone: an input that isn't waiting can be neither locked nor
    // unlocked.
    this.indexOf(queue, clientId)
    // Taking the id out first keeps it from standing in the list twice.
    const others = queue.editLocks.filter((other) => other !== clientId)
    this.write(sessionId, { ...queue, editLocks: locked ? [...others, clientId] : others })
  }

  update(
    sessionId: string,
    change: Partial<Pick<Queue, 'paused' | 'error' | 'errorReason' | 'errorCanContinue'>>,
  ): void {
    this.write(sessionId, { ...this.read(sessionId), ...change })
  }

  private at(queue: Queue, clientId: string): number {
    return queue.pending.findIndex((input) => input.clientId === clientId)
  }
  private indexOf(queue: Queue, clientId: string): number {
    // An empty or missing id is refused as a bad request before any lookup.
    if (!clientId) throw invalidRequest('clientId must be a text')
    const at = this.at(queue, clientId)
    if (at < 0)
      throw queue.taken.includes(clientId) ? outdated('The agent has begun this input already') : unknownId('input')
    return at
  }
  private read(sessionId: string): Queue {
    // A fresh copy each time, because add() and others push into these arrays; with a shared EMPTY
    // one session's inputs would turn up in another.
    return this.store.value(`queue ${sessionId}`, structuredClone(EMPTY))
  }
  private write(sessionId: string, queue: Queue): void {
    this.store.setValue(`queue ${sessionId}`, queue)
  }
}
