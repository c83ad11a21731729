import type { Clock } from 'tamber-shared/clock'
import type { InputProjection, OpenRecord } from 'tamber-shared/records'
import { outdated, unknownId } from '../refusal.ts'
import type { HostStore } from './store.ts'

export interface QueuedInput extends Record<string, unknown> {
  clientId: string
  text: string
}
interface Queue {
  pending: QueuedInput[]
  /** Inputs begun already: a phone that did not hear the answer sends the same one again. */
  taken: string[]
  /** Those in `pending` that the running turn shall take up. */
  steering: string[]
  isPaused: boolean
  /** How the last turn failed, and what it was to do. */
  failure: { message: string; reason: string | null; input: QueuedInput | null } | null
}
interface EditLock {
  holder: object
  until: number
}

/** A turn that broke off and goes on by itself: what is known of it before, and the message with which it goes on. */
type Resume = { pending: OpenRecord } | { clientId: string }

const EMPTY: Queue = { pending: [], taken: [], steering: [], isPaused: false, failure: null }
const REMEMBERED_INPUTS = 500
const EDIT_LOCK_MS = 1_800_000

/** What the user sent and the agent has not begun yet, for each session, in order. */
export class InputQueues {
  private readonly store: HostStore
  private readonly clock: Clock
  /** Of this run of the program only: who holds one is gone after a restart. */
  private readonly locks = new Map<string, EditLock>()
  private readonly stopping = new Set<string>()
  private readonly resumes = new Map<string, Resume>()

  constructor(store: HostStore, clock: Clock) {
    this.store = store
    this.clock = clock
  }

  projection(sessionId: string): InputProjection {
    const { pending, steering, isPaused, failure } = this.read(sessionId)
    const resume = this.resumes.get(sessionId)
    return {
      sessionId,
      pendingQueue: pending.map((input) => this.asSent(sessionId, input)),
      steeringQueueClientIds: steering,
      queueInteractionLocks: [],
      queueEditLocks: pending.map((input) => input.clientId).filter((clientId) => this.isLocked(sessionId, clientId)),
      queuePaused: isPaused,
      queueExpanded: false,
      queueAbortPending: this.stopping.has(sessionId),
      error: failure?.message ?? null,
      errorReason: failure?.reason ?? null,
      errorRetryText: failure?.input?.text ?? null,
      errorCanContinue: failure !== null,
      toolLoop: null,
      outputLimit: null,
      recovery: null,
      autoResumePending: resume && 'pending' in resume ? resume.pending : null,
      continuationTurnClientId: resume && 'clientId' in resume ? resume.clientId : null,
      credentialSwitchWait: null,
      usageLimitWait: null,
      inputDeliveryVersion: 1,
      clearBoundaryMs: this.clearBoundary(sessionId),
    }
  }

  /** Phones read whole messages only; what the computer itself has put into the queue is no more than its words. */
  private asSent(sessionId: string, input: QueuedInput): QueuedInput {
    const session: OpenRecord = this.store.session(sessionId) ?? {}
    const { agentKind, effort, permissionMode, updatedAt: createdAt } = session
    const settings = { model: String(session.model ?? ''), workingDir: String(session.workingDir ?? '') }
    const { clientId, text } = input
    return {
      ...{ persistedContent: text, ...settings, effort, permissionMode },
      createOpts: { agentKind, effort, permissionMode, ...settings },
      chatMessage: { clientId, role: 'user', content: text, createdAt },
      ...input,
    }
  }

  /** When the conversation was last emptied; what was written before that is not meant for the new one. */
  clearBoundary(sessionId: string): number | null {
    const clearedAt = this.store.session(sessionId)?.clearedAt
    return typeof clearedAt === 'string' ? Date.parse(clearedAt) : null
  }

  /** An input that was taken before, queued or begun, is not taken twice. */
  add(sessionId: string, input: QueuedInput): void {
    const queue = this.read(sessionId)
    if (queue.taken.includes(input.clientId) || at(queue, input.clientId) >= 0) return
    this.write(sessionId, { ...queue, pending: [...queue.pending, input], failure: null })
  }

  /** The next input that may run now, no longer in the queue. */
  take(sessionId: string): QueuedInput | null {
    const queue = this.read(sessionId)
    const [next] = queue.pending
    if (!next || queue.isPaused || this.isLocked(sessionId, next.clientId)) return null
    this.write(sessionId, begun(queue, next))
    return next
  }

  /** Marks an input for the running turn; one that was not queued comes in now. False when that has happened before. */
  steer(sessionId: string, input: QueuedInput): boolean {
    this.add(sessionId, input)
    const queue = this.read(sessionId)
    if (at(queue, input.clientId) < 0 || queue.steering.includes(input.clientId)) return false
    this.write(sessionId, { ...queue, steering: [...queue.steering, input.clientId] })
    return true
  }

  takeSteering(sessionId: string): QueuedInput | null {
    const queue = this.read(sessionId)
    const next = queue.pending.find((input) => input.clientId === queue.steering[0])
    if (next) this.write(sessionId, begun(queue, next))
    return next ?? null
  }

  change(sessionId: string, clientId: string, change: Partial<QueuedInput>): void {
    const queue = this.read(sessionId)
    const place = placeOf(queue, clientId)
    queue.pending[place] = { ...(queue.pending[place] as QueuedInput), ...change, clientId }
    this.write(sessionId, queue)
  }

  /** Nothing is left of the input but its name and its place. */
  replace(sessionId: string, clientId: string, input: QueuedInput): void {
    const queue = this.read(sessionId)
    queue.pending[placeOf(queue, clientId)] = { ...input, clientId }
    this.write(sessionId, queue)
  }

  /** `beforeIndex` counts as the queue stands before the move. */
  move(sessionId: string, clientId: string, beforeIndex: number): void {
    const queue = this.read(sessionId)
    const place = placeOf(queue, clientId)
    const [input] = queue.pending.splice(place, 1)
    queue.pending.splice(beforeIndex > place ? beforeIndex - 1 : beforeIndex, 0, input as QueuedInput)
    this.write(sessionId, queue)
  }

  remove(sessionId: string, clientId: string): void {
    const queue = this.read(sessionId)
    this.write(sessionId, {
      ...queue,
      pending: queue.pending.filter((input) => input.clientId !== clientId),
      steering: queue.steering.filter((steered) => steered !== clientId),
    })
  }

  /** While somebody edits an input it does not begin. `holder` is whose it is; only they give it back. */
  lock(sessionId: string, clientId: string, holder: object): void {
    placeOf(this.read(sessionId), clientId)
    this.locks.set(`${sessionId} ${clientId}`, { holder, until: this.clock.monotonic() + EDIT_LOCK_MS })
  }
  unlock(sessionId: string, clientId: string, holder: object): void {
    const key = `${sessionId} ${clientId}`
    if (this.locks.get(key)?.holder === holder) this.locks.delete(key)
  }

  update(sessionId: string, change: Partial<Pick<Queue, 'isPaused' | 'failure'>>): void {
    this.write(sessionId, { ...this.read(sessionId), ...change })
  }
  resume(sessionId: string, resume: Resume | null): void {
    if (resume) this.resumes.set(sessionId, resume)
    else this.resumes.delete(sessionId)
  }
  /** While the agent is being stopped. */
  async whileStopping(sessionId: string, stop: Promise<void>): Promise<void> {
    this.stopping.add(sessionId)
    await stop.finally(() => this.stopping.delete(sessionId))
  }
  failedInput(sessionId: string): QueuedInput | null {
    return this.read(sessionId).failure?.input ?? null
  }

  private isLocked(sessionId: string, clientId: string): boolean {
    const lock = this.locks.get(`${sessionId} ${clientId}`)
    return lock !== undefined && lock.until > this.clock.monotonic()
  }
  private read(sessionId: string): Queue {
    return { ...EMPTY, ...this.store.value<Partial<Queue>>(`queue ${sessionId}`, {}) }
  }
  private write(sessionId: string, queue: Queue): void {
    this.store.setValue(`queue ${sessionId}`, queue)
  }
}

const at = (queue: Queue, clientId: string) => queue.pending.findIndex((input) => input.clientId === clientId)

function placeOf(queue: Queue, clientId: string): number {
  const place = at(queue, clientId)
  if (place >= 0) return place
  throw queue.taken.includes(clientId) ? outdated('The agent has begun this input already') : unknownId('input')
}

function begun(queue: Queue, { clientId }: QueuedInput): Queue {
  return {
    ...queue,
    pending: queue.pending.filter((input) => input.clientId !== clientId),
    steering: queue.steering.filter((steered) => steered !== clientId),
    taken: [...queue.taken, clientId].slice(-REMEMBERED_INPUTS),
    failure: null,
  }
}
