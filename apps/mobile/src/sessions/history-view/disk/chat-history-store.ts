/*
 * Stores each conversation's state in a JSON file and refuses writes based on an outdated read.
 * Reads and writes of a file run one after another in a queue shared by the stores. A store
 * remembers the version and generation it last saw of a key, and a write must find the same in the
 * file. Clearing ends the existing stores first, waits for queued work, then deletes the files.
 */
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'
import { CodedError } from '@/lib/coded-error'
import { asRecord, parseJson, readInteger } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { sha256 } from '@/platform/device/crypto'
import { guardCacheWrite } from './cache-write-failures'
import { createHistoryDiskIO, type HistoryDiskIO } from './history-disk-io'

/** What the chat knows of one conversation's past. The store looks only at its two marks. */
export interface ChatHistoryState {
  /**
   * Both marks must be truthy, or the file is treated as absent when read back.
   */
  readonly snapshot: unknown
  readonly generation: unknown
}
export interface MobileChatHistoryStore<State extends ChatHistoryState> {
  read(key: string): Promise<State | undefined>
  /** Null takes the state away. Fails when another store wrote since this one read. */
  write(key: string, state: State | null): Promise<void>
}
interface StoredState<State> {
  version: number
  state: State
}
interface Mark {
  version: number | null
  generation: unknown
}

/**
 * Stands for a missing file as well as for a key this store never read, so a first write without a
 * read succeeds only where no valid file exists.
 */
const NOTHING: Mark = { version: null, generation: null }

let opened: HistoryDiskIO | null = null
const disk = () => {
  opened ??= createHistoryDiskIO('chat-history-v1')
  return opened
}
/**
 * Raised by each clearing; a store that was created under a lower number is refused from then on.
 */
let generation = 0
let clearing: Promise<void> | null = null
/** One chain for each file, shared by all stores. */
const queues = new Map<string, ReturnType<typeof createSerialQueue>>()

async function readFile<State extends ChatHistoryState>(name: string): Promise<StoredState<State> | null> {
  const record = asRecord(parseJson((await disk().read(name)) ?? ''))
  const state = asRecord(record?.state)
  const version = readInteger(record?.version)
  return version !== null && state?.snapshot && state.generation ? { version, state: state as unknown as State } : null
}
const markOf = (stored: StoredState<ChatHistoryState> | null): Mark =>
  stored ? { version: stored.version, generation: stored.state.generation } : NOTHING

/** Keeps the pasts of one account's conversations at one chat service, each in a file. */
export function createMobileChatHistoryStore<State extends ChatHistoryState>(
  userId: string,
  realm: string,
  baseUrl: string,
  historyScope: string,
  isCurrent: () => boolean,
): MobileChatHistoryStore<State> {
  const created = generation
  const seen = new Map<string, Mark>()
  const check = () => {
    // A store made while a clearing runs has the current number, so `clearing` must be tested too.
    if (!userId || !isCurrent() || created !== generation || clearing) throw new CodedError('OWNER_CHANGED')
  }
  const inOrder = <Result>(key: string, work: (name: string) => Promise<Result>): Promise<Result> => {
    // Encoding the parts as a JSON array keeps `["a","bc"]` and `["ab","c"]` apart, and the hash
    // gives a file name of fixed length whatever the key contains.
    const name = `${bytesToHex(sha256(utf8ToBytes(JSON.stringify([userId, realm, baseUrl, historyScope, key]))))}.json`
    const enqueue = queues.get(name) ?? createSerialQueue()
    queues.set(name, enqueue)
    // The owner may change while the job waits in the queue or works on the disk, hence a check on
    // both sides.
    return enqueue(async () => {
      check()
      const result = await work(name)
      check()
      return result
    })
  }
  return {
    read: (key) =>
      inOrder(key, async (name) => {
        const stored = await readFile<State>(name)
        seen.set(key, markOf(stored))
        return stored?.state
      }),
    write: (key, state) =>
      inOrder(key, async (name) => {
        const held = markOf(await readFile(name))
        const known = seen.get(key) ?? NOTHING
        // Two stores read version 3 and one writes version 4; the other then finds 4 where it
        // knows 3 and fails. Versions start again at 1 after a removal, so the generation is
        // compared too. It must be a primitive, since a parsed object would never be identical.
        if (held.version !== known.version || held.generation !== known.generation)
          throw new CodedError('CHAT_CACHE_CONFLICT')
        // Reading the file took time in which the owner may have changed, so this is asked again
        // right before the disk is touched.
        check()
        const version = (held.version ?? 0) + 1
        await guardCacheWrite(() =>
          state ? disk().write(name, JSON.stringify({ version, state })) : disk().remove(name),
        )
        // Lets this store write again without another read.
        seen.set(key, state ? { version, generation: state.generation } : NOTHING)
      }),
  }
}

/** Ends every store that exists and removes all files, as at sign-out. */
export function clearMobileChatHistoryStore(): Promise<void> {
  if (clearing) return clearing
  // Comes before the waiting, so that jobs still in a queue fail their check instead of writing
  // files anew.
  generation++
  // An empty job at the end of each queue finishes once those before it are done.
  const pending = [...queues.values()].map((enqueue) => enqueue(() => undefined))
  const clear = async () => {
    try {
      await Promise.all(pending)
      await guardCacheWrite(async () => {
        const names = await disk().files()
        // One file that can't be removed does not keep the others from being deleted; the failures
        // are reported together afterwards.
        const outcomes = await Promise.allSettled(names.map((name) => disk().remove(name)))
        const failures = outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason] : []))
        if (failures.length > 0) throw new AggregateError(failures, 'Chat cache cleanup failed')
      })
      queues.clear()
    } finally {
      clearing = null
    }
  }
  // `clear` runs up to its first await before this assignment, so its `finally` comes later and
  // the reset to null is not overwritten.
  clearing = clear()
  return clearing
}
