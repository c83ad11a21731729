import type { SessionPatch, SessionRecord } from 'tamber-shared/records'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { deepValueEqual } from '../record-equality'

/** What a person may change of a session from its row. */
export const SESSION_META_FIELDS: readonly string[] = ['status', 'title', 'pinnedAt']

const writeKey = (sessionId: string, field: string) => `${sessionId} ${field}`

/** A removal overtakes every other change of the session that is still on its way. */
export function writeGuardFields(patch: SessionPatch): readonly string[] {
  return patch.status === 'deleted' || patch.status === 'archived' ? SESSION_META_FIELDS : Object.keys(patch)
}

/** The named fields of an answer or an earlier row, with its time when that is news. */
export function pickWriteFields(record: SessionPatch, fields: readonly string[], since?: string | null): SessionPatch {
  const picked: SessionPatch = {}
  for (const field of fields) if (Object.hasOwn(record, field)) picked[field] = record[field]
  const { updatedAt } = record
  if (typeof updatedAt === 'string' && (!since || updatedAt > since)) picked.updatedAt = updatedAt
  return picked
}

/** Writes of one field of one session run one after the other; all others run side by side. */
export function createSessionWriteQueue() {
  const tails = new Map<string, Promise<unknown>>()
  return {
    enqueue<Result>(sessionId: string, fields: readonly string[], run: () => Promise<Result>): Promise<Result> {
      const keys = fields.map((field) => writeKey(sessionId, field))
      const result = Promise.all(keys.map((key) => tails.get(key))).then(run)
      const tail = result.catch(() => undefined)
      for (const key of keys) tails.set(key, tail)
      return result
    },
  }
}

/** Tells a write whether a newer one has begun since. */
export function createLatestWriteGuard() {
  const begun = new Map<string, number>()
  return {
    begin(sessionId: string, fields: readonly string[], watch: readonly string[] = []): { isLatest(): boolean } {
      const remembered = new Map<string, number>()
      for (const field of watch) {
        const key = writeKey(sessionId, field)
        remembered.set(key, begun.get(key) ?? 0)
      }
      for (const field of fields) {
        const key = writeKey(sessionId, field)
        const count = (begun.get(key) ?? 0) + 1
        begun.set(key, count)
        remembered.set(key, count)
      }
      return { isLatest: () => [...remembered].every(([key, count]) => (begun.get(key) ?? 0) === count) }
    },
  }
}

export type PendingWriteTracker = ReturnType<typeof createPendingWriteTracker>

/**
 * Fields with a write on its way. Lists and pushes that still carry the old value must not undo what the user sees;
 * that one was hidden is remembered, since it may have been newer than the write.
 */
export function createPendingWriteTracker() {
  const inFlight = new Map<string, Map<string, number>>()
  const masked = new Set<string>()

  function noteMaskedValue(sessionId: string, field: string, incoming: unknown, kept: unknown): void {
    if (!deepValueEqual(incoming, kept)) masked.add(writeKey(sessionId, field))
  }

  return {
    noteMaskedValue,
    /** Returns the release; only its first call counts. */
    track(sessionId: string, fields: readonly string[]): () => void {
      const counts = inFlight.get(sessionId) ?? new Map<string, number>()
      inFlight.set(sessionId, counts)
      for (const field of fields) counts.set(field, (counts.get(field) ?? 0) + 1)
      let released = false
      return () => {
        if (released) return
        released = true
        for (const field of fields) {
          const left = (counts.get(field) ?? 1) - 1
          if (left > 0) counts.set(field, left)
          else {
            counts.delete(field)
            masked.delete(writeKey(sessionId, field))
          }
        }
        if (counts.size === 0) inFlight.delete(sessionId)
      }
    },
    pendingFields: (sessionId: string): readonly string[] => [...(inFlight.get(sessionId)?.keys() ?? [])],
    /** The part of a pushed patch that no write of the phone is about. */
    filterPatch(sessionId: string, patch: SessionPatch, current: SessionRecord | null | undefined): SessionPatch {
      const pending = inFlight.get(sessionId)
      if (!pending) return patch
      const free: SessionPatch = {}
      for (const [field, value] of Object.entries(patch)) {
        if (!pending.has(field)) free[field] = value
        else if (current) noteMaskedValue(sessionId, field, value, current[field])
        else masked.add(writeKey(sessionId, field))
      }
      return free
    },
    /** Whether a value of these fields was hidden since the last question. */
    consumeMaskedPush(sessionId: string, fields: readonly string[]): boolean {
      return fields.filter((field) => masked.delete(writeKey(sessionId, field))).length > 0
    },
  }
}

/** Sends with retries for as long as no newer write has begun; null when one has. */
export async function retryPatchWhileLatest<Answer>(
  isLatest: () => boolean,
  send: (assertStillLatest: () => void) => Promise<Answer>,
): Promise<Answer | null> {
  const superseded = new Error('stale session write superseded')
  const assertStillLatest = () => {
    if (!isLatest()) throw superseded
  }
  try {
    return await withTransientRemoteRetry(async () => {
      assertStillLatest()
      return send(assertStillLatest)
    })
  } catch (error) {
    if (error === superseded) return null
    throw error
  }
}

/** One of each for the whole app: a write of one screen must know of those of all others. */
export const sessionMetaWriteQueue = createSessionWriteQueue()
export const sessionMetaWriteGuard = createLatestWriteGuard()
export const sessionPendingWrites = createPendingWriteTracker()
