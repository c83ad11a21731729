/*
 * Joins simultaneous reads of the same session data into one call. The three wrappers at the end
 * add a resource name and a variant, and runSessionSnapshotSingleFlight turns these and the
 * request into a key for the module-wide map of running reads. Nothing is cached: an entry goes
 * when its read settles or is aborted. The variant carries the generation, epoch or list that a
 * reader started from, so readers with different starting points do not share.
 */
import type { PendingInteraction } from 'tamber-shared/records'
import { createDeferred } from '@/lib/deferred'
import type { SessionMessageAuthority, UnenteredSessionMessageAuthority } from './session-mirror'

/** What a read of one session stood on when it began. Another connection or subscription makes it another read. */
export interface SessionSnapshotRequest {
  deviceId: string
  sessionId: string
  connectionEpoch: number
  subscriptionIdentity: number | null
  /**
   * Not part of the key, so readers with different signals still share a read.
   */
  signal?: AbortSignal
}
export interface SessionSnapshotRead extends SessionSnapshotRequest {
  resource: string
  variant: string
}

/**
 * Tells a read that was given up, by this reader or another one sharing it, from a failed call.
 */
export class SnapshotReadSupersededError extends Error {
  constructor() {
    super('Remote sync superseded')
    this.name = 'SnapshotReadSupersededError'
  }
}

interface SharedRead {
  promise: Promise<unknown>
  cancel: () => void
}
const running = new Map<string, SharedRead>()

/**
 * Readers of the same thing share one call to the computer. One that gives up ends the read for all of them: they
 * follow the same screen, and the next read starts anew.
 */
export function runSessionSnapshotSingleFlight<Result>(
  read: SessionSnapshotRead,
  start: () => Promise<Result>,
): Promise<Result> {
  const { signal } = read
  // A signal that is already aborted fires no further event, so follow would miss it.
  if (signal?.aborted) return Promise.reject(new SnapshotReadSupersededError())
  const key = JSON.stringify([
    read.deviceId,
    read.sessionId,
    read.connectionEpoch,
    read.subscriptionIdentity,
    read.resource,
    read.variant,
  ])
  const known = running.get(key)
  if (known) {
    follow(known, key, signal)
    return known.promise as Promise<Result>
  }
  const { promise, resolve, reject } = createDeferred<Result>()
  const entry: SharedRead = { promise, cancel: () => reject(new SnapshotReadSupersededError()) }
  // Entered before start runs, so a request for the same read from within start joins this one.
  running.set(key, entry)
  follow(entry, key, signal)
  const forget = () => leave(entry, key)
  // Handling both outcomes also keeps this side chain from raising an unhandled rejection.
  promise.then(forget, forget)
  try {
    // After a cancel the call itself runs on, but its late outcome changes nothing, as the promise
    // is already settled.
    start().then(resolve, reject)
  } catch (error) {
    reject(error)
  }
  return promise
}

function leave(entry: SharedRead, key: string): void {
  // A new read may already stand under the key when an aborted one settles, and it must stay.
  if (running.get(key) === entry) running.delete(key)
}

function follow(entry: SharedRead, key: string, signal: AbortSignal | undefined): void {
  if (!signal) return
  const abort = () => {
    // Removed before the rejection, so a read that begins right after the abort starts its own
    // call.
    leave(entry, key)
    entry.cancel()
  }
  signal.addEventListener('abort', abort, { once: true })
  // Takes the listener off once the read is settled, so a long-lived signal does not gather them.
  const detach = () => signal.removeEventListener('abort', abort)
  entry.promise.then(detach, detach)
}

export type MessageAuthority =
  | { kind: 'detail'; authority: SessionMessageAuthority }
  | { kind: 'unentered'; authority: UnenteredSessionMessageAuthority | null | undefined }

export function sessionMessagesSnapshotVariant(pageSize: number, authority: MessageAuthority): string {
  // Page size 50 and generation 3 give 'limit=50;authority=detail:3'.
  if (authority.kind === 'detail') return `limit=${pageSize};authority=detail:${authority.authority.generation}`
  // A missing authority counts as -1 for both numbers and ends in 'unentered:-1:-1'.
  const { generation = -1, resetEpoch = -1 } = authority.authority ?? {}
  return `limit=${pageSize};authority=unentered:${generation}:${resetEpoch}`
}

export const sessionProjectionSnapshotVariant = (authorityEpoch: number): string => `authority=${authorityEpoch}`

/**
 * Weak keys let a replaced list be collected although it was given a number.
 */
const interactionListIds = new WeakMap<object, number>()
let nextInteractionListId = 1

/** The store makes another list for every change, so a read begun on an older list never answers for a newer one. */
export function sessionPendingInteractionsSnapshotVariant(list: readonly PendingInteraction[]): string {
  let id = interactionListIds.get(list)
  if (id === undefined) {
    id = nextInteractionListId++
    interactionListIds.set(list, id)
  }
  return `snapshot=${id}`
}

export const runSessionMessagesSnapshotSingleFlight = <Result>(
  request: SessionSnapshotRequest,
  pageSize: number,
  authority: MessageAuthority,
  start: () => Promise<Result>,
): Promise<Result> =>
  runSessionSnapshotSingleFlight(
    { ...request, resource: 'messages', variant: sessionMessagesSnapshotVariant(pageSize, authority) },
    start,
  )

export const runSessionPendingInteractionsSnapshotSingleFlight = <Result>(
  request: SessionSnapshotRequest,
  list: readonly PendingInteraction[],
  start: () => Promise<Result>,
): Promise<Result> =>
  runSessionSnapshotSingleFlight(
    { ...request, resource: 'pending-interactions', variant: sessionPendingInteractionsSnapshotVariant(list) },
    start,
  )

export const runSessionProjectionSnapshotSingleFlight = <Result>(
  request: SessionSnapshotRequest,
  authorityEpoch: number,
  start: () => Promise<Result>,
): Promise<Result> =>
  runSessionSnapshotSingleFlight(
    { ...request, resource: 'input-projection', variant: sessionProjectionSnapshotVariant(authorityEpoch) },
    start,
  )
