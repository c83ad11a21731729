/*
 * Keeps, for each account, a list of worktrees that are still waiting for their session, as one
 * JSON text in the key-value store with a copy in memory. Listing, registering and forgetting each
 * run as one queued task that reads the text, merges it with the copy, and writes back if the text
 * may be touched. Whatever comes from the disk is checked record by record, and a text with any
 * fault is treated as unreadable, which stops listing and forgetting from overwriting it.
 * Registering alone may replace such a text, after setting it aside. Holds on sessions live in
 * memory only and end with the app.
 */
import { asRecord, parseJson, readFitting, readNumber, readOneOf, readText } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { keyValueStore } from '@/platform/storage/key-value-store'
import type { KeyValueStore } from '@/platform/storage/key-value-store-types'

/**
 * The order counts: of two records with the same time, the one whose phase stands further right
 * wins.
 */
const PHASES = ['reserved', 'precreated', 'session-create-started'] as const
type Phase = (typeof PHASES)[number]

/** A worktree that was made, or asked for, for a session that may not exist yet. */
export interface PendingPrecreatedWorktree {
  sessionId: string
  deviceId: string
  /** By the phone's clock, when it was asked for. */
  createdAt: number
  phase: Phase
  path?: string
  /** By it the computer finds the worktree, even one whose making was never answered. */
  recoveryKey?: string
}
/**
 * What picks out a record to forget; with createdAt it must also be the same attempt, not a later
 * one for the same session.
 */
export type WorktreeMatch = Pick<PendingPrecreatedWorktree, 'sessionId' | 'path' | 'recoveryKey'> & {
  createdAt?: number
}

const KEY_PREFIX = 'zqt.mobile.precreated-worktree-recovery.v1.'
const VERSION = 1
const MOST_RECORDS = 32
const MAX_AGE_MS = 30 * 86_400_000
/**
 * Five minutes of grace for a phone clock that was set back since the record was made.
 */
const MAX_AHEAD_MS = 300_000

/**
 * Trims, and gives null for an empty text or one that is too long; nothing is cut to size, as a
 * shortened id or path would name something else.
 */
const fitting = (value: unknown, most: number) => {
  const text = readText(value)?.trim()
  return text && text.length <= most ? text : null
}
const readRecoveryKey = (value: unknown) => {
  const key = fitting(value, 256)
  return key && /^[A-Za-z0-9_-]{16,}$/.test(key) ? key : null
}

/**
 * Gives a cleaned copy with known fields only, or null if the record is of no use: without an id,
 * with neither path nor recovery key, without a time, from too far ahead, or older than 30 days.
 */
function readWorktree(value: unknown, now: number): PendingPrecreatedWorktree | null {
  const record = asRecord(value)
  const sessionId = fitting(record?.sessionId, 256)
  const deviceId = fitting(record?.deviceId, 256)
  const path = fitting(record?.path, 4_096)
  const recoveryKey = readRecoveryKey(record?.recoveryKey)
  const createdAt = readNumber(record?.createdAt) ?? 0
  if (!record || !sessionId || !deviceId || !(path || recoveryKey) || createdAt <= 0) return null
  if (createdAt > now + MAX_AHEAD_MS || now - createdAt > MAX_AGE_MS) return null
  // A phase that cannot be read counts as the furthest one, so the record does not claim that no
  // session was begun.
  const phase = readOneOf(record.phase, PHASES) ?? 'session-create-started'
  return { sessionId, deviceId, createdAt, phase, ...(path && { path }), ...(recoveryKey && { recoveryKey }) }
}

/** One record for each session, the newest first. */
function normalized(values: readonly unknown[], now: number): PendingPrecreatedWorktree[] {
  const bySession = new Map<string, PendingPrecreatedWorktree>()
  for (const record of readFitting([...values], (value) => readWorktree(value, now))) {
    const held = bySession.get(record.sessionId)
    // A later createdAt wins; at the same time the further phase does, and between equals the one
    // that comes last.
    const isNewer =
      !held ||
      record.createdAt > held.createdAt ||
      (record.createdAt === held.createdAt && PHASES.indexOf(record.phase) >= PHASES.indexOf(held.phase))
    if (isNewer) bySession.set(record.sessionId, record)
  }
  // Sorted before it is cut, so beyond 32 sessions the oldest fall away.
  return [...bySession.values()].sort((a, b) => b.createdAt - a.createdAt).slice(0, MOST_RECORDS)
}

/** A text in which anything is wrong is left alone by whoever only reads. */
function isWhole(stored: unknown, now: number): boolean {
  const document = asRecord(stored)
  if (document?.version !== VERSION || !Array.isArray(document.records)) return false
  const { records } = document
  const isSound = (value: unknown) => {
    const record = asRecord(value)
    if (!record) return false
    // Age alone does not damage a text.
    const read = readWorktree({ ...record, createdAt: Math.max(readNumber(record.createdAt) ?? 0, now) }, now)
    const isAhead = (readNumber(record.createdAt) ?? 0) > now + MAX_AHEAD_MS
    // A field that is absent is fine, but one that is there and cannot be read marks the whole
    // text as damaged.
    const has = (name: string) => Object.hasOwn(record, name)
    return (
      read !== null &&
      !isAhead &&
      (readNumber(record.createdAt) ?? 0) > 0 &&
      (!has('path') || read.path !== undefined) &&
      (!has('recoveryKey') || read.recoveryKey !== undefined) &&
      (!has('phase') || readOneOf(record.phase, PHASES) !== null)
    )
  }
  // Trimmed as readWorktree does it, so "a" and " a " count as the same session twice.
  const ids = records.map((record) => String(asRecord(record)?.sessionId).trim())
  return records.length <= MOST_RECORDS && records.every(isSound) && new Set(ids).size === ids.length
}

/** 32-bit FNV-1a over the text's code units. */
function hash(text: string): string {
  let value = 0x811c9dc5
  // Math.imul keeps the low 32 bits exactly; a plain product could outgrow what a number holds
  // precisely.
  for (let at = 0; at < text.length; at++) value = Math.imul(value ^ text.charCodeAt(at), 0x01000193)
  // The shift makes the value unsigned, so no minus sign gets into the key, and the padding keeps
  // it at eight digits.
  return (value >>> 0).toString(16).padStart(8, '0')
}

/**
 * Null for a blank id. Odd characters become underscores, so "a/b" and "a_b" look alike in the
 * readable part, and the hash over the trimmed id keeps them apart. Changing any step here would
 * lose sight of what is already stored.
 */
export function worktreeLedgerKey(accountId: string): string | null {
  const id = accountId.trim()
  return id ? `${KEY_PREFIX}${id.replace(/[^A-Za-z0-9._-]/g, '_').slice(0, 48)}.${hash(id)}` : null
}

/**
 * A recovery key in the match decides alone and the path is then ignored; with neither of the two,
 * nothing matches.
 */
const isMatch = (record: PendingPrecreatedWorktree, { sessionId, recoveryKey, path, createdAt }: WorktreeMatch) =>
  record.sessionId === sessionId &&
  (recoveryKey ? record.recoveryKey === recoveryKey : path !== undefined && record.path === path) &&
  (createdAt === undefined || record.createdAt === createdAt)

export type WorktreeLedger = ReturnType<typeof createWorktreeLedger>

/** The worktrees that no session owns yet, of each account, so that none is forgotten when the app ends in between. */
export function createWorktreeLedger(
  store: Pick<KeyValueStore, 'getItem' | 'setItem' | 'removeItem'>,
  now: () => number = Date.now,
) {
  // One queue for all accounts: a read and the write that follows from it must not mix with those
  // of another call, or one would undo the other.
  const enqueue = createSerialQueue()
  /** What was last known, for a store that fails. */
  const remembered = new Map<string, PendingPrecreatedWorktree[]>()
  // How many holds each session has; a session without any has no entry.
  const inFlight = new Map<string, number>()

  const remember = (key: string, records: PendingPrecreatedWorktree[]) => {
    if (records.length > 0) remembered.set(key, records)
    else remembered.delete(key)
  }

  // Merges memory with the disk, so a record whose write failed is still known. An unreadable text
  // adds no records here but is handed back, so that registering can save what is sound in it.
  async function read(key: string) {
    const held = remembered.get(key) ?? []
    // Undefined means the store failed, null that nothing is stored; the first is not readable,
    // the second is.
    const text = await store.getItem(key).catch(() => undefined)
    const stored = text ? parseJson(text) : null
    const isReadable = text !== undefined && (!text || isWhole(stored, now()))
    const records = isReadable ? ((asRecord(stored)?.records ?? []) as unknown[]) : []
    return { records: normalized([...held, ...records], now()), isReadable, text: text ?? null, stored }
  }

  // Normalizes once more before writing and turns a failure into false, so callers need not catch.
  async function write(key: string, records: readonly PendingPrecreatedWorktree[]): Promise<boolean> {
    const kept = normalized(records, now())
    try {
      if (kept.length === 0) await store.removeItem(key)
      else await store.setItem(key, JSON.stringify({ version: VERSION, records: kept }))
      return true
    } catch {
      return false
    }
  }

  /** Leaves the session's worktree alone until the returned function is called. */
  function holdPrecreatedWorktreeRegistration(id: string): () => void {
    const sessionId = id.trim()
    if (!sessionId) return () => undefined
    inFlight.set(sessionId, (inFlight.get(sessionId) ?? 0) + 1)
    // Makes a second call of the same release harmless: with two holds, releasing one of them
    // twice still leaves a count of 1.
    let isHeld = true
    return () => {
      if (!isHeld) return
      isHeld = false
      const left = (inFlight.get(sessionId) ?? 1) - 1
      if (left > 0) inFlight.set(sessionId, left)
      else inFlight.delete(sessionId)
    }
  }

  return {
    holdPrecreatedWorktreeRegistration,
    isPrecreatedWorktreeRegistrationInFlight: (sessionId: string): boolean => inFlight.has(sessionId.trim()),

    listPendingPrecreatedWorktrees: (accountId: string) =>
      enqueue(async (): Promise<PendingPrecreatedWorktree[]> => {
        const key = worktreeLedgerKey(accountId)
        if (!key) return []
        const { records, isReadable, text } = await read(key)
        remember(key, records)
        // Writes back what has been sorted, cut and freed of old records, but never over a text
        // that could not be read in full.
        if (isReadable && text) await write(key, records)
        return records
      }),

    /** True once it stands on the disk: only then may the computer be asked for the worktree. */
    async registerPendingPrecreatedWorktree(accountId: string, value: PendingPrecreatedWorktree): Promise<boolean> {
      const key = worktreeLedgerKey(accountId)
      const record = readWorktree(value, now())
      if (!key || !record) return false
      // Replaces the session's record whatever its time or phase, unlike normalized, so a creation
      // that is taken back can return to an earlier phase.
      const withRecord = (records: readonly PendingPrecreatedWorktree[]) =>
        [record, ...records.filter(({ sessionId }) => sessionId !== record.sessionId)].slice(0, MOST_RECORDS)
      // Done before queueing, so a listing that is already waiting its turn finds the record, and
      // it stays known even if the disk refuses it.
      remember(key, withRecord(remembered.get(key) ?? []))
      // Held from before the wait in the queue until the write is over, so others can see that
      // this session is still being registered.
      const release = holdPrecreatedWorktreeRegistration(record.sessionId)
      try {
        return await enqueue(async () => {
          const { records, isReadable, text, stored } = await read(key)
          let known = records
          if (!isReadable) {
            const document = asRecord(stored)
            // After a failed read nobody knows what would be overwritten, and a text of another
            // version is not ours to change.
            if (text === null || document?.version !== VERSION) return false
            // One bad entry must not end all worktrees: the text is set aside, and what is sound in it goes on.
            const isKept = await store.setItem(`${key}.damaged`, text).then(
              () => true,
              () => false,
            )
            // Without the copy set aside, writing below would destroy the one text there is.
            if (!isKept) return false
            // Entries that cannot be read drop out here; with one sound and one bad entry, the
            // sound one goes on beside the new record.
            known = normalized([...records, ...(Array.isArray(document.records) ? document.records : [])], now())
          }
          const next = withRecord(known)
          remember(key, next)
          return write(key, next)
        })
      } finally {
        release()
      }
    },

    forgetPendingPrecreatedWorktree: (accountId: string, match: WorktreeMatch) =>
      enqueue(async (): Promise<void> => {
        const key = worktreeLedgerKey(accountId)
        if (!key) return
        const { records, isReadable } = await read(key)
        const left = records.filter((record) => !isMatch(record, match))
        // Forgotten in memory even if the text is unreadable; the disk is then left as it is.
        remember(key, left)
        if (isReadable && left.length < records.length) await write(key, left)
      }),
  }
}

/**
 * The queue, the memory and the holds belong to one instance, so the app's code has to share this
 * one; a second over the same store would not wait for it.
 */
export const worktreeLedger = createWorktreeLedger(keyValueStore)

/** The computer's word that a worktree is gone; null for any other answer. */
export function parseDiscardPrecreatedAck(value: unknown): { discarded: true; branchDeleted?: boolean } | null {
  const answer = asRecord(value)
  if (answer?.discarded !== true) return null
  const { discarded, branchDeleted, ...others } = answer
  // An answer with a field that is not known here is not taken as a yes.
  if (Object.keys(others).length > 0) return null
  // Absent is allowed, but a branchDeleted that is there must be a boolean; even an explicit
  // undefined is refused.
  if (Object.hasOwn(answer, 'branchDeleted') && typeof branchDeleted !== 'boolean') return null
  return { discarded, ...(typeof branchDeleted === 'boolean' && { branchDeleted }) }
}
