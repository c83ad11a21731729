import { CodedError } from '@/lib/coded-error'
import { Listeners } from '@/lib/listeners'
import { log } from '@/lib/log'
import { parseJson } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import type { KeyValueStore } from '@/platform/storage/key-value-store-types'
import { validChatDestination } from '../chat-destination'
import {
  DURABLE_OUTBOX_PREFIX,
  isDurableCreationDraft,
  type OutboxRecord,
  outboxStorageKey,
  readOutboxRecord,
} from './outbox-record'

export type OutboxStore = Omit<KeyValueStore, 'multiRemove'>
export type OutboxPatch = { [Field in keyof OutboxRecord]?: OutboxRecord[Field] | undefined }
/** Puts right what the composer holds after a send; `check` throws once the account has changed. */
export type DraftReconciler = (record: OutboxRecord, check: () => void) => Promise<void>
export type DurableOutbox = ReturnType<typeof createDurableOutbox>

const inOrder = (records: readonly OutboxRecord[]) => [...records].sort((a, b) => a.createdAt - b.createdAt)
const staleWrite = () => new CodedError('OUTBOX_STALE_WRITE')
const ownerChanged = () => new CodedError('OUTBOX_OWNER_CHANGED')

/**
 * Every input that was accepted and not yet delivered, one row each, for the account that is signed in. A writer hands in
 * the record that it saw: when somebody else wrote it since, the write fails and nothing is lost.
 */
export function createDurableOutbox(store: OutboxStore, reconcileDraft?: DraftReconciler) {
  const enqueue = createSerialQueue()
  const listeners = new Listeners()
  let account = ''
  /** One more at every activation: what began under another one writes nothing. */
  let generation = 0
  let hasFailed = false
  let activation: Promise<void> = Promise.resolve()
  let records: readonly OutboxRecord[] = []

  function publish(next: readonly OutboxRecord[]): void {
    records = next
    listeners.emit()
  }

  async function load(accountId: string): Promise<OutboxRecord[]> {
    const rows: OutboxRecord[] = []
    if (accountId === '') return rows
    const prefix = `${DURABLE_OUTBOX_PREFIX}${encodeURIComponent(accountId)}/`
    for (const key of await store.getAllKeys()) {
      const text = key.startsWith(prefix) ? await store.getItem(key) : null
      if (text === null) continue
      const row = readOutboxRecord(parseJson(text), accountId, key)
      if (row) rows.push(row)
      else log('warn', 'outbox', '[outbox] skipped unreadable ledger row', { key })
    }
    return rows
  }

  function activate(accountId: string): Promise<void> {
    if (accountId === account && !hasFailed) return activation
    account = accountId
    const own = ++generation
    hasFailed = false
    publish([])
    activation = enqueue(async () => {
      try {
        const rows = await load(accountId)
        if (own !== generation) throw ownerChanged()
        publish(inOrder(rows))
      } catch (error) {
        if (own === generation) hasFailed = true
        throw error
      }
    })
    activation.catch(() => undefined)
    return activation
  }
  const ready = () => activate(account)

  /** Who begins now works for the account that is active now. */
  async function begin(accountId: string): Promise<() => void> {
    const loading = ready()
    const own = generation
    await loading
    return () => {
      if (!accountId || accountId !== account || own !== generation) throw ownerChanged()
    }
  }

  async function write(
    record: OutboxRecord,
    change: (stored: OutboxRecord | undefined) => OutboxRecord | null,
    required: readonly OutboxRecord[] = [],
  ): Promise<OutboxRecord | null> {
    const check = await begin(record.accountId)
    return enqueue(async () => {
      check()
      const key = outboxStorageKey(record)
      const stored = records.find((candidate) => outboxStorageKey(candidate) === key)
      const next = change(stored)
      if (required.some((other) => !records.includes(other))) throw staleWrite()
      if (next === null && !stored) return null
      if (next) checkIdentity(record, next, key)
      if (next) await store.setItem(key, JSON.stringify(next))
      else await store.removeItem(key)
      try {
        check()
      } catch {
        // The row is safe on disk; the view belongs to somebody else by now.
        return next
      }
      const others = records.filter((candidate) => candidate !== stored)
      publish(next ? inOrder([...others, next]) : others)
      return next
    })
  }

  function checkIdentity(given: OutboxRecord, next: OutboxRecord, key: string): void {
    if (outboxStorageKey(next) !== key) throw new CodedError('OUTBOX_IDENTITY_CHANGED')
    if (next.item.sessionId === given.item.sessionId) return
    // Only a creation that was called off, and never sent, may go on in a session made anew.
    if (!given.creation?.cancelled || !next.creation || given.prepared)
      throw new CodedError('OUTBOX_CREATION_OWNERSHIP_UNRESOLVED')
  }

  const only = (record: OutboxRecord, next: OutboxRecord | null) => (stored: OutboxRecord | undefined) => {
    if (stored !== record) throw staleWrite()
    return next
  }

  return {
    getAccountId: () => account,
    getSnapshot: () => records,
    subscribe: (listener: () => void) => listeners.add(listener),
    activate,
    ready,

    async add(record: OutboxRecord): Promise<OutboxRecord> {
      const { accountId, deviceId, item, chat } = record
      const hasDestination = deviceId !== '' || validChatDestination(deviceId, chat, { ...item })
      if (!accountId || !hasDestination) throw new CodedError('OUTBOX_OWNER_REQUIRED')
      await ready()
      const key = outboxStorageKey(record)
      if (records.some((other) => outboxStorageKey(other) === key)) throw new CodedError('OUTBOX_DUPLICATE_ID')
      const added = await write(record, (stored) => {
        if (stored) throw staleWrite()
        // A clock that was set back must not put what is said now before what was said earlier.
        const latest = Math.max(0, ...records.map(({ createdAt }) => createdAt))
        return record.createdAt > latest ? record : { ...record, createdAt: latest + 1 }
      })
      return added as OutboxRecord
    },

    /** `required`: records that must still stand as they were seen. */
    async update(record: OutboxRecord, patch: OutboxPatch, required?: readonly OutboxRecord[]): Promise<OutboxRecord> {
      const { accountId, deviceId } = record
      const next = { ...record, ...patch, accountId, deviceId } as OutboxRecord
      return (await write(record, only(record, next), required)) as OutboxRecord
    },

    async remove(record: OutboxRecord): Promise<null> {
      await write(record, only(record, null))
      return null
    },

    /** Changes the newest version of a creation draft; null takes it away. */
    editCreationDraft: (
      record: OutboxRecord,
      edit: (stored: OutboxRecord) => OutboxRecord | null,
    ): Promise<OutboxRecord | null> =>
      write(record, (stored) => {
        if (!stored) return null
        if (stored.item.sessionId !== record.item.sessionId || !isDurableCreationDraft(stored)) throw staleWrite()
        return edit(stored)
      }),

    /** A failure leaves what was not reached for the next time. */
    async reconcileDrafts(sessionId?: string): Promise<void> {
      const check = await begin(account)
      if (!reconcileDraft) return
      await enqueue(async () => {
        check()
        for (const record of records) {
          if (!record.draftHandoff) continue
          const { scope = record.item.sessionId } = record.draftHandoff
          if (sessionId !== undefined && sessionId !== scope && sessionId !== record.item.sessionId) continue
          await reconcileDraft(record, check)
          check()
          const { draftHandoff: _, ...rest } = record
          await store.setItem(outboxStorageKey(record), JSON.stringify(rest))
          check()
          publish(records.map((other) => (other === record ? rest : other)))
        }
      })
    },
  }
}
