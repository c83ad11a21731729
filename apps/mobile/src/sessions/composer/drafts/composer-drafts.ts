/*
 * Keeps unsent drafts per session in three kinds: plain text, document and quotes. Each kind has
 * the same machinery: a save changes memory at once and the store after a quiet time, while a read
 * asks memory first. Queued work on the store runs in one queue per session, which lets a flush, a
 * full clear and the reconciling after a send wait for earlier writes or keep later ones out. The
 * set of unsent sessions is derived from the documents, and ids are trimmed at the public methods.
 */
import { cutUnits } from 'tamber-shared/cut-text'
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { KeyedListeners } from '@/lib/keyed-listeners'
import { asRecord, parseJson, readFitting, readName, readText } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { createStore, type ReadableStore } from '@/lib/store'
import type { KeyValueStore } from '@/platform/storage/key-value-store-types'
import {
  type ComposerDocument,
  composerDocumentHasContent,
  composerDocumentProjectedText,
  composerDocumentsEqual,
  parseStoredComposerDocument,
} from '../document/composer-document'
import { type ChatQuote, parseChatQuoteSegments } from '../quotes/chat-quotes'

const TEXT_PREFIX = 'zqt.mobileComposerDraft.v1'
const DOCUMENT_PREFIX = 'zqt.mobileComposerDocument.v1'
const QUOTES_PREFIX = 'zqt.chatQuotes.v1'
/**
 * Counted from the last save: each save of the same kind and session starts the wait again.
 */
const QUIET_MS = 400
const QUOTE_MAX_CHARS = 4_000
/** Always the same one: a new list would count as a change. */
const NO_QUOTES: readonly ChatQuote[] = []

export const truncateQuoteText = (text: string): string =>
  text.length > QUOTE_MAX_CHARS ? `${cutUnits(text, QUOTE_MAX_CHARS)}…` : text

/** What was written when an input left the composer, and what the composer holds from then on. */
export interface ComposerDraftHandoff {
  /** The composer that it left, if not the one of its own task. */
  scope?: string
  /**
   * Compared with what memory and the store hold, to tell the sent draft from one written since.
   */
  before: ComposerDocument
  after: ComposerDocument
}

/**
 * What differs between the kinds. `decode` gives null for a stored value it cannot use, and
 * `isEmpty` decides whether a save removes the row instead of writing it.
 */
interface DraftKind<Value> {
  prefix: string
  encode: (value: Value) => string
  decode: (stored: string) => Value | null
  isEmpty: (value: Value) => boolean
}
interface Pending {
  timer: Timer
  stored: string
}

/** What the user has written in each session and not sent. Held in memory, and on disk as soon as the keys rest. */
export function createComposerDrafts(store: KeyValueStore, clock: Clock = systemClock) {
  // A queue stays here only while it has work. `idle` settles once the work added last is done,
  // whether it succeeded or not.
  const queues = new Map<
    string,
    { run: ReturnType<typeof createSerialQueue>; waiting: number; idle: Promise<unknown> }
  >()

  /** A session's reads and writes of the store, one after the other. */
  function enqueue<Result>(sessionId: string, work: () => Promise<Result>): Promise<Result> {
    const queue = queues.get(sessionId) ?? { run: createSerialQueue(), waiting: 0, idle: Promise.resolve() }
    queues.set(sessionId, queue)
    queue.waiting += 1
    const result = queue.run(work)
    // The failure is swallowed for `idle` only; the caller still gets it through `result`.
    queue.idle = result
      .catch(() => undefined)
      .finally(() => {
        queue.waiting -= 1
        // Work added in the meantime keeps the count above zero, so a queue in use is not removed
        // and replaced by a second one running beside it.
        if (queue.waiting === 0 && queues.get(sessionId) === queue) queues.delete(sessionId)
      })
    return result
  }
  /** Memory keeps what the disk refused; the next change tries again. */
  const inBackground = (sessionId: string, work: () => Promise<unknown>) =>
    enqueue(sessionId, work).catch(() => undefined)

  function createKind<Value>({ prefix, encode, decode, isEmpty }: DraftKind<Value>) {
    const cache = new Map<string, Value>()
    // Sessions whose draft was emptied. Without this mark a read would go to the store and could
    // bring the old draft back before its row is removed.
    const cleared = new Set<string>()
    const pending = new Map<string, Pending>()
    // Encoding makes 'a/1' into 'a%2F1'; the search for unsent drafts decodes it again.
    const keyOf = (sessionId: string) => `${prefix}.${encodeURIComponent(sessionId)}`
    const cancel = (sessionId: string) => {
      clock.clearTimeout(pending.get(sessionId)?.timer)
      pending.delete(sessionId)
    }
    const persistIfCurrent = async (sessionId: string, value: Value, stored: string) => {
      // Compares by identity, so a document saved or removed since is not overwritten by an older
      // one. The check is made before the write joins the queue, and a later write joins behind
      // it.
      if (cleared.has(sessionId) || cache.get(sessionId) !== value) return
      await inBackground(sessionId, () => store.setItem(keyOf(sessionId), stored))
    }
    // Empties the memory at once and stops a waiting write. Removing the row is left to the
    // caller.
    const forget = (sessionId: string) => {
      cancel(sessionId)
      cache.delete(sessionId)
      cleared.add(sessionId)
    }
    return {
      prefix,
      cache,
      cleared,
      pending,
      keyOf,
      cancel,
      forget,
      save(sessionId: string, value: Value) {
        // An empty draft does not wait for the quiet time: its row is removed as soon as the queue
        // allows.
        if (isEmpty(value)) {
          forget(sessionId)
          void inBackground(sessionId, () => store.removeItem(keyOf(sessionId)))
          return
        }
        cache.set(sessionId, value)
        cleared.delete(sessionId)
        cancel(sessionId)
        // Encoded now and not when the timer fires, so the write holds the value as it was saved.
        const stored = encode(value)
        const timer = clock.setTimeout(() => {
          pending.delete(sessionId)
          void persistIfCurrent(sessionId, value, stored)
        }, QUIET_MS)
        pending.set(sessionId, { timer, stored })
      },
      readSync: (sessionId: string): Value | null => cache.get(sessionId) ?? null,
      async read(sessionId: string): Promise<Value | null> {
        if (!sessionId) return null
        // Known means that memory can answer, even if the answer is that there is no draft.
        const isKnown = () => cache.has(sessionId) || cleared.has(sessionId)
        if (isKnown()) return cache.get(sessionId) ?? null
        // A failed read looks like no draft. Null is not remembered, neither here nor for a value
        // that cannot be decoded, so the next read asks the store again.
        const stored = await store.getItem(keyOf(sessionId)).catch(() => null)
        // What was written or cleared meanwhile is newer than the disk.
        if (isKnown()) return cache.get(sessionId) ?? null
        const value = stored ? decode(stored) : null
        if (value !== null) cache.set(sessionId, value)
        return value
      },
      // Writes now what a timer was holding back. Without a waiting timer there is nothing to do
      // here, though an earlier write may still be in the queue.
      flush(sessionId: string): Promise<unknown> {
        const waiting = pending.has(sessionId)
        cancel(sessionId)
        const value = cache.get(sessionId)
        return waiting && value !== undefined ? persistIfCurrent(sessionId, value, encode(value)) : Promise.resolve()
      },
    }
  }

  const texts = createKind<string>({
    prefix: TEXT_PREFIX,
    encode: (text) => text,
    decode: (stored) => stored,
    isEmpty: (text) => text === '',
  })
  const documents = createKind<ComposerDocument>({
    prefix: DOCUMENT_PREFIX,
    encode: (document) => JSON.stringify(document),
    decode: (stored) => parseStoredComposerDocument(parseJson(stored)),
    isEmpty: ({ nodes }) => nodes.length === 0,
  })
  // The two forms of what the composer holds. Quotes are kept apart, so clearing a composer draft
  // leaves them in place.
  const kinds = [texts, documents]

  const unsent = createStore<ReadonlySet<string>>(new Set())
  function noteUnsent(sessionId: string, document: ComposerDocument | null): void {
    const isUnsent = document !== null && composerDocumentHasContent(document)
    // The same set is returned when nothing changes, and a new one otherwise, so a set that a
    // reader already holds is never altered.
    unsent.set((current) => {
      if (current.has(sessionId) === isUnsent) return current
      return new Set(isUnsent ? [...current, sessionId] : [...current].filter((id) => id !== sessionId))
    })
  }
  let isSearched = false
  async function findUnsent(): Promise<void> {
    const prefix = `${documents.prefix}.`
    const keys = await store.getAllKeys().catch(() => [])
    for (const key of keys.filter((one) => one.startsWith(prefix))) {
      const sessionId = decodeURIComponent(key.slice(prefix.length))
      // Goes through `read`, so a draft changed or cleared in memory counts as it is there and not
      // as the store has it.
      noteUnsent(sessionId, await documents.read(sessionId))
    }
  }
  /** What other screens have quoted for a session whose composer was not open. */
  const quotes = createKind<SessionQuotes>({
    prefix: QUOTES_PREFIX,
    // Without an ordered draft the bare list is stored; with one, a record holds both.
    // `decodeQuotes` accepts either form.
    encode: ({ list, orderedDraft }) =>
      JSON.stringify(orderedDraft ? { version: 2, quotes: list, orderedDraft } : list),
    decode: decodeQuotes,
    isEmpty: ({ list }) => list.length === 0,
  })
  const quoteListeners = new KeyedListeners()
  // Without an ordered draft given, the one kept before is dropped, since its text no longer
  // matches the new list. An empty list removes the row, and listeners hear of that as well.
  function setQuotes(id: string, list: readonly ChatQuote[], orderedDraft: OrderedQuoteDraft | null = null): void {
    const sessionId = id.trim()
    if (!sessionId) return
    quotes.save(sessionId, { list, orderedDraft })
    quoteListeners.emit(sessionId)
  }
  const everything = [...kinds, quotes]

  // Memory is emptied before this returns, so a synchronous read sees no draft at once; both rows
  // are removed in the background.
  function clearComposerDraft(id: string): void {
    const sessionId = id.trim()
    if (!sessionId) return
    for (const kind of kinds) kind.forget(sessionId)
    noteUnsent(sessionId, null)
    void inBackground(sessionId, () => store.multiRemove(kinds.map((kind) => kind.keyOf(sessionId))))
  }

  async function flushComposerDraftWrites(id?: string): Promise<void> {
    const sessionId = id?.trim()
    if (sessionId === '') return
    // Without an id, the sessions with a waiting timer in any of the kinds are flushed.
    const named = sessionId ? [sessionId] : [...new Set(everything.flatMap((kind) => [...kind.pending.keys()]))]
    await Promise.all(named.flatMap((one) => everything.map((kind) => kind.flush(one))))
    // Also waits for writes whose timers had fired before. Because `idle` does not reject, a
    // refused write does not make the flush fail.
    await Promise.all((sessionId ? [queues.get(sessionId)] : [...queues.values()]).map((queue) => queue?.idle))
  }

  /** The sessions in which something is written but not sent. Whoever looks first has the disk searched for them. */
  const unsentDrafts: ReadableStore<ReadonlySet<string>> = {
    get: unsent.get,
    subscribe(listener) {
      // The search runs once per instance. Reading the set without subscribing does not start it,
      // so sessions known only to the store are missing until then.
      if (!isSearched) void findUnsent()
      isSearched = true
      return unsent.subscribe(listener)
    },
  }

  return {
    unsentDrafts,
    saveComposerDraft(id: string, text: string | null | undefined): void {
      // Null and undefined count as an empty text and so remove the draft.
      if (id.trim()) texts.save(id.trim(), text ?? '')
    },
    saveComposerDocumentDraft(id: string, document: ComposerDocument): void {
      if (!id.trim()) return
      documents.save(id.trim(), document)
      noteUnsent(id.trim(), document)
    },
    readComposerDraftSync: (id: string) => texts.readSync(id.trim()),
    readComposerDocumentDraftSync: (id: string) => documents.readSync(id.trim()),
    readComposerDraft: (id: string) => texts.read(id.trim()),
    readComposerDocumentDraft: (id: string) => documents.read(id.trim()),
    clearComposerDraft,
    async consumeComposerDraft(id: string): Promise<string | null> {
      // Has to come before the clearing, after which the draft reads as null.
      const text = await texts.read(id.trim())
      clearComposerDraft(id)
      return text
    },
    // The order matters: timers are stopped and memory is emptied, then the running work is
    // awaited, and only then are the keys listed. Listed earlier, they could miss a row that a
    // running write adds.
    async clearComposerDrafts(): Promise<void> {
      for (const kind of everything) {
        for (const sessionId of [...kind.pending.keys()]) kind.cancel(sessionId)
        kind.cache.clear()
        kind.cleared.clear()
      }
      unsent.set(new Set())
      await Promise.all([...queues.values()].map((queue) => queue.idle))
      const keys = await store.getAllKeys().catch(() => [])
      // The dot after the prefix keeps keys out that merely begin with the same characters.
      const drafts = keys.filter((key) => everything.some(({ prefix }) => key.startsWith(`${prefix}.`)))
      await store.multiRemove(drafts).catch(() => undefined)
    },
    flushComposerDraftWrites,

    async appendQuote(id: string, quote: ChatQuote): Promise<void> {
      const sessionId = id.trim()
      if (!sessionId || !quote.text) return
      // Those of an earlier run are still on disk only, and would be written over.
      await quotes.read(sessionId)
      // The list is read again after the wait and saved without another one. Of two calls waiting
      // together, the second therefore sees the quote of the first.
      setQuotes(sessionId, [...(quotes.readSync(sessionId)?.list ?? []), quote])
    },
    getQuotes: (id: string): readonly ChatQuote[] => quotes.readSync(id.trim())?.list ?? NO_QUOTES,
    setQuotes: (id: string, list: readonly ChatQuote[]) => setQuotes(id, list),
    /** With the text around them, as long as that holds exactly these quotes. */
    setOrderedQuoteDraft(id: string, list: readonly ChatQuote[], orderedDraft: OrderedQuoteDraft): void {
      // If the encoded text holds other quotes, or the same ones in another order, only the list
      // is kept.
      setQuotes(id, list, holdsQuotes(orderedDraft, list) ? orderedDraft : null)
    },
    /** The text in which the quotes have their places; null for another text or other quotes. */
    resolveOrderedQuoteDraft(id: string, text: string, list: readonly ChatQuote[]): OrderedQuoteDraft | null {
      const orderedDraft = quotes.readSync(id.trim())?.orderedDraft
      return orderedDraft?.projectedText === text && holdsQuotes(orderedDraft, list) ? orderedDraft : null
    },
    /** Loads what an earlier run has left. */
    hydrateQuotes: async (id: string): Promise<readonly ChatQuote[]> => (await quotes.read(id.trim()))?.list ?? [],
    clearQuotes: (id: string) => setQuotes(id, []),
    subscribeQuotes: (id: string, listener: () => void): (() => void) => quoteListeners.add(id.trim(), listener),

    /**
     * After a send: wherever the sent input still stands as a draft, what remained in the composer takes its place. What
     * the user has written since is left alone.
     */
    async reconcileCommittedComposerDraft(id: string, handoff: ComposerDraftHandoff, check: () => void): Promise<void> {
      const sessionId = id.trim()
      // `check` can stop the work by throwing. It is called again after each wait on the store,
      // before the next step is taken.
      check()
      // Brings newer drafts to the store first, so that the comparison below meets them there too.
      await flushComposerDraftWrites(sessionId)
      // Reading, comparing and writing are one piece of work in the queue, so no other queued
      // write of this session falls between them. The writes inside go straight to the store,
      // since awaiting the same queue here would never end.
      await enqueue(sessionId, async () => {
        check()
        const [storedDocument, storedText] = await Promise.all([
          store.getItem(documents.keyOf(sessionId)),
          store.getItem(texts.keyOf(sessionId)),
        ])
        check()
        const stored = storedDocument === null ? null : parseStoredComposerDocument(parseJson(storedDocument))
        // Thrown before memory or store is touched, so a draft that cannot be read is not
        // replaced.
        if (storedDocument !== null && !stored) throw new Error('COMPOSER_DRAFT_INVALID')
        const { before, after } = handoff
        const isSent = (document: ComposerDocument) => composerDocumentsEqual(document, before)
        const cached = documents.cache.get(sessionId)
        // Takes the first draft that differs from the sent one, memory before store, else what
        // remained in the composer. With 'newer' in memory and 'sent' stored it is 'newer'; with
        // 'sent' in both it is `after`.
        const next = [cached, stored].find((document) => document && !isSent(document)) ?? after
        const beforeText = composerDocumentProjectedText(before)
        const cachedText = texts.cache.get(sessionId)
        // A text that is not in memory counts as sent, so the new text then comes from `next`.
        const isTextSent = cachedText === undefined || cachedText === beforeText
        const nextText = isTextSent ? composerDocumentProjectedText(next) : cachedText
        noteUnsent(sessionId, next)
        // Memory is changed only where it still holds the sent document. The timer goes too, as it
        // belongs to the replaced value.
        if (cached && isSent(cached)) {
          documents.cache.set(sessionId, next)
          documents.cancel(sessionId)
        }
        if (cachedText === beforeText) {
          texts.cache.set(sessionId, nextText)
          texts.cancel(sessionId)
        }
        // An empty `next` is written like any other document and its row is not removed. A write
        // that fails here rejects the whole call, unlike those in the background.
        if (stored && isSent(stored)) {
          await store.setItem(documents.keyOf(sessionId), JSON.stringify(next))
          check()
        }
        // Compared apart from the document, as either row may be missing or hold something else.
        if (storedText === beforeText) {
          await store.setItem(texts.keyOf(sessionId), nextText)
          check()
        }
      })
    },
  }
}

/** A text as it is sent, quotes included, and the same text as the field showed it without them. */
export interface OrderedQuoteDraft {
  encodedBody: string
  projectedText: string
}
/**
 * `orderedDraft` is null when only the quotes are known and not the text between them.
 */
interface SessionQuotes {
  list: readonly ChatQuote[]
  orderedDraft: OrderedQuoteDraft | null
}

/**
 * Makes the four fields comparable as one string. Other fields of a quote do not count, and a
 * missing one is the same as null.
 */
const faceOf = ({ text, sourcePath, startLine, endLine }: ChatQuote) =>
  JSON.stringify([text, sourcePath, startLine, endLine])

/**
 * True only for the same quotes in the same order: a body with B before A does not hold the list
 * A, B. An empty list is never held.
 */
function holdsQuotes({ encodedBody }: OrderedQuoteDraft, list: readonly ChatQuote[]): boolean {
  const held = parseChatQuoteSegments(encodedBody).flatMap((part) => (part.kind === 'quote' ? part.quote : []))
  return (
    list.length > 0 &&
    held.length === list.length &&
    held.every((quote, at) => faceOf(quote) === faceOf(list[at] as ChatQuote))
  )
}

/** A list, or a record around it when the text between the quotes is known. */
function decodeQuotes(stored: string): SessionQuotes {
  const value = parseJson(stored)
  const record = asRecord(value)
  // An entry needs a text, and its `sourcePath` must be a string if there is one; for others the
  // callback gives null.
  const list = readFitting(Array.isArray(value) ? value : record?.quotes, (entry) => {
    const quote = asRecord(entry)
    const isQuote = readName(quote?.text) && (quote?.sourcePath === undefined || typeof quote.sourcePath === 'string')
    return isQuote ? (quote as unknown as ChatQuote) : null
  })
  const ordered = asRecord(record?.orderedDraft)
  const encodedBody = readText(ordered?.encodedBody)
  const projectedText = readText(ordered?.projectedText)
  const orderedDraft = encodedBody !== null && projectedText !== null ? { encodedBody, projectedText } : null
  // Checked again after loading: if the stored text does not hold exactly the quotes that were
  // read, the list is used without it.
  return { list, orderedDraft: orderedDraft && holdsQuotes(orderedDraft, list) ? orderedDraft : null }
}
