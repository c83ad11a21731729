/*
 * Keeps the newest known list-state record of each conversation in memory and tells subscribers
 * about every record it accepts. Synced pages, replies to a change and records handed in by a
 * caller all go through merge, which lets in only a higher revision. setHidden syncs first, so
 * that the revision it sends along is fresh, then posts the change and merges the reply.
 */
import { type ConversationListStateRecord, isChatId } from 'tamber-shared/chat-records'
import { CodedError } from '@/lib/coded-error'
import { Listeners } from '@/lib/listeners'
import { asRecord, readFlag, readInteger } from '@/lib/read-record'

type ListRequest = (path: string, method?: string, body?: object) => Promise<unknown>
const PAGE = 100
const PATH = '/conversation-list-state'

export type ConversationListState = ReturnType<typeof createConversationListState>

function readRecord(value: unknown): ConversationListStateRecord {
  const record = asRecord(value)
  const hidden = readFlag(record?.hidden)
  const revision = readInteger(record?.revision, 1)
  if (!isChatId(record?.conversationId) || hidden === null || revision === null)
    throw new CodedError('INVALID_CHAT_LIST_STATE')
  return { conversationId: record.conversationId, hidden, revision }
}

/** Which rooms the user keeps out of their list, on every device of theirs. */
export function createConversationListState() {
  const records = new Map<string, ConversationListStateRecord>()
  const listeners = new Listeners<[ConversationListStateRecord]>()
  let isSynced = false
  let running: Promise<void> | null = null

  function merge(value: unknown): void {
    const record = readRecord(value)
    // An unknown conversation counts as revision 0 and real ones start at 1, so a first record
    // gets in. With revision 4 held, a record with 4 or 3 is dropped and listeners hear nothing.
    if ((records.get(record.conversationId)?.revision ?? 0) >= record.revision) return
    records.set(record.conversationId, record)
    listeners.emit(record)
  }
  async function readAll(request: ListRequest): Promise<void> {
    isSynced = false
    for (let after: string | null = null; ; ) {
      const reply = await request(`${PATH}?limit=${PAGE}${after ? `&after=${after}` : ''}`)
      if (!Array.isArray(reply)) throw new CodedError('INVALID_CHAT_LIST_STATE')
      for (const record of reply) merge(record)
      // A short page is the last one. Exactly 200 records take three requests, the third of them
      // empty, so the line below only sees a full page.
      if (reply.length < PAGE) break
      const next = readRecord(reply.at(-1)).conversationId
      // Ids must grow from page to page as strings; a server that repeats a page would otherwise
      // keep this loop running for ever.
      if (after !== null && next <= after) throw new CodedError('INVALID_CHAT_PAGE')
      after = next
    }
    isSynced = true
  }
  const sync = (request: ListRequest, force = true): Promise<void> => {
    if (!running && !force && isSynced) return Promise.resolve()
    // Callers that arrive during a run share its promise, and its failure too. Clearing it
    // afterwards lets the next call start over.
    running ??= readAll(request).finally(() => {
      running = null
    })
    return running
  }
  const hidden = (id: string): boolean => records.get(id)?.hidden === true

  return {
    merge,
    hidden,
    get: (id: string): ConversationListStateRecord | undefined => records.get(id),
    revision: (id: string): number => records.get(id)?.revision ?? 0,
    ids: (): string[] => [...records.keys()],
    subscribe: (listener: (record: ConversationListStateRecord) => void): (() => void) => listeners.add(listener),
    sync,
    ensureSynced: (request: ListRequest): Promise<void> => sync(request, false),
    async resync(request: ListRequest): Promise<void> {
      // The run under way may have read its pages before the latest change, so it is waited out
      // instead of joined. If it fails, its error ends this call as well.
      await running
      await sync(request)
    },
    async setHidden(request: ListRequest, id: string, wanted: boolean, operationId: string): Promise<void> {
      if (!isChatId(id)) throw new CodedError('INVALID_CHAT_ID')
      await sync(request)
      if (hidden(id) === wanted) return
      const body = { operationId, hidden: wanted, expectedRevision: records.get(id)?.revision ?? 0 }
      const reply = readRecord(await request(`/conversations/${id}/list-state`, 'POST', body))
      if (reply.conversationId !== id || reply.hidden !== wanted) throw new CodedError('INVALID_CHAT_LIST_STATE')
      merge(reply)
      // merge drops a reply that is not newer than the record held. If a newer record with the
      // opposite value came in during the request, that shows here.
      if (hidden(id) !== wanted) throw new CodedError('REVISION_CONFLICT')
    },
  }
}
