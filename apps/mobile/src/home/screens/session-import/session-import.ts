/*
 * Keeps the state of one import from a device: the candidates read from it, the user's selection,
 * and the job that takes them over. load and start both run inside attempt, which keeps isBusy and
 * turns a failure into error text. start hands the job it gets to follow, which plans one look
 * after another until no item moves or the model is closed. Answers arrive as unknown and pass
 * through the read functions at the end, which return null for records without a key.
 */
import { SESSION_IMPORT_POLL_MS, SESSION_IMPORT_REF, sessionImportJobRef } from 'tamber-shared/remote-resources'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { type Clock, systemClock } from '@/lib/clock'
import { asRecord, readFitting, readName, readNumber, readText } from '@/lib/read-record'
import { formatRemoteError } from '@/lib/remote-error'
import { createStore } from '@/lib/store'
import { readRemoteResourceBlock } from '@/resources/read-remote-resource'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { invokeRemoteResourceAction } from '@/resources/remote-resource-client'
import { isExplicitRemoteNotFoundError } from '@/sessions/new-session/remote-not-found'

const PRIMITIVE = SESSION_IMPORT_REF.collectionId
/**
 * The most keys one request carries; start counts the rest in leftOut.
 */
const MAX_AT_ONCE = 400
/** Years of conversations. */
const BOUNDS = { blocks: 1, values: 500_000, listLength: 20_000 }
/** More than this takes a while: the user says twice that he wants it. */
const LARGE = { entries: 50, bytes: 1024 ** 3 }
/**
 * Items in these states are no longer polled for. Any other status counts as moving, an unknown
 * one or the '' of an item without a status included.
 */
const FINAL = new Set(['action', 'failed', 'cancelled', 'ready'])

/** A conversation of another agent that the computer could take over. */
export interface ImportCandidate {
  key: string
  source: string
  title: string
  groupName: string
  unsupported: boolean
  archived: boolean
  missingDir: boolean
  sizeBytes: number
}
export interface ImportGroup {
  key: string
  entries: readonly ImportCandidate[]
}
export interface ImportItem {
  key: string
  source: string
  title: string
  status: string
  step: string | null
  messagesWritten: number
  issue: string | null
  harness: string | null
  mode: string | null
  sessionId: string | null
}
export interface ImportJob {
  id: string | null
  items: readonly ImportItem[]
}

export interface SessionImportState {
  /** Null until the computer has answered. */
  groups: readonly ImportGroup[] | null
  /**
   * Keys of entries. The set is replaced at each change and never altered in place.
   */
  selected: ReadonlySet<string>
  /**
   * Set by the first start of a large selection; the next start then goes through, unless a toggle
   * has cleared it.
   */
  asksAgain: boolean
  isBusy: boolean
  /** What the last request failed with. */
  error: string | null
  job: ImportJob | null
  /** Chosen, but more than one import takes. */
  leftOut: number
}

export class SessionImport {
  readonly state = createStore<SessionImportState>({
    ...{ groups: null, selected: new Set<string>(), asksAgain: false, isBusy: false },
    ...{ error: null, job: null, leftOut: 0 },
  })
  private readonly invoke: DeviceInvoke
  private readonly host: RemoteResourceTarget
  private readonly locale: string
  private readonly clock: Clock
  /**
   * True from the beginning, so a model follows its job even if open() was never called.
   */
  private isOpen = true
  /**
   * The planned look, and also the mark of the current one: a look that finds another value here
   * is outdated and drops its result.
   */
  private nextLook: ReturnType<Clock['setTimeout']> | null = null

  constructor(invoke: DeviceInvoke, host: RemoteResourceTarget, locale: string, clock: Clock = systemClock) {
    this.invoke = invoke
    this.host = host
    this.locale = locale
    this.clock = clock
  }

  /** An import that still runs is followed on; after any other the user chooses anew. */
  open(): void {
    this.isOpen = true
    const { job } = this.state.get()
    if (job && isMoving(job)) this.follow(job)
    else this.change({ selected: new Set(), asksAgain: false, error: null, job: null, leftOut: 0 })
  }
  /**
   * Forgetting the handle matters as much as clearing the timer: a read already under way then no
   * longer matches and changes nothing. The job stays in the state so that open() can take it up
   * again.
   */
  close(): void {
    this.isOpen = false
    if (this.nextLook !== null) this.clock.clearTimeout(this.nextLook)
    this.nextLook = null
  }

  /**
   * Groups change only after a successful read, so a failed one leaves the earlier list standing.
   */
  load = (): Promise<void> =>
    this.attempt(async () => {
      const data = await this.read(SESSION_IMPORT_REF)
      this.change({ groups: readFitting(data?.groups, readGroup) })
    })

  toggle(key: string): void {
    const selected = new Set(this.state.get().selected)
    // delete returns false for a key that was not there, and only then is it added. Either way the
    // selection is a new one, so a second question already asked no longer holds.
    if (!selected.delete(key)) selected.add(key)
    this.change({ selected, asksAgain: false })
  }

  /**
   * Does nothing while busy or with nothing chosen. A large selection needs two calls: the first
   * only sets asksAgain, the second sends.
   */
  async start(): Promise<void> {
    const { groups, selected, asksAgain, isBusy } = this.state.get()
    // Taken from the groups, not from the set: the keys go out in list order, and a selected key
    // that is no longer listed is left out.
    const chosen = (groups ?? []).flatMap(({ entries }) => entries).filter(({ key }) => selected.has(key))
    if (isBusy || chosen.length === 0) return
    const bytes = chosen.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0)
    // Either limit is enough, and only going over it counts: 50 small entries go straight through,
    // 51 ask first. The bytes are those of the whole selection, before it is cut to MAX_AT_ONCE.
    if (!asksAgain && (chosen.length > LARGE.entries || bytes > LARGE.bytes)) return this.change({ asksAgain: true })
    const keys = chosen.slice(0, MAX_AT_ONCE).map(({ key }) => key)
    await this.attempt(async () => {
      const action = { collectionId: PRIMITIVE, actionId: 'import', input: { keys } }
      const answer = await invokeRemoteResourceAction(this.invoke, this.host, action, this.locale)
      const job = readJob(asRecord(answer)?.result)
      if (!job) return
      // With 449 chosen, 400 keys were sent and leftOut becomes 49.
      this.change({ job, selected: new Set(), asksAgain: false, leftOut: chosen.length - keys.length })
      // Only plans the first look and returns, so isBusy ends while the job still runs. If the
      // model was closed meanwhile, nothing is planned.
      this.follow(job)
    })
  }

  /** Looks again and again until nothing moves any more. */
  private follow(job: ImportJob): void {
    const { id, items } = job
    if (!this.isOpen || id === null || !isMoving(job)) return
    const look = this.clock.setTimeout(async () => {
      try {
        const data = await this.read(sessionImportJobRef(id))
        if (this.nextLook !== look) return
        // The block's data is given the kind that readJob insists on, and the id is carried over
        // from the job. If nothing readable came back, the old items stay and the looking goes on.
        const next = { id, items: (data && readJob({ ...data, kind: 'job' })?.items) ?? items }
        this.change({ job: next })
        this.follow(next)
      } catch (error) {
        // A failure other than not found is passed over without touching error: the same job is
        // looked at again after the next interval.
        if (this.nextLook !== look) return
        // The computer has forgotten the import: nothing more will be heard of it.
        if (isExplicitRemoteNotFoundError(error)) this.change({ job: null, error: formatRemoteError(error) })
        else this.follow(job)
      }
    }, SESSION_IMPORT_POLL_MS)
    this.nextLook = look
  }

  private read = (ref: typeof SESSION_IMPORT_REF) =>
    readRemoteResourceBlock(this.invoke, this.host, ref, PRIMITIVE, this.locale, BOUNDS)

  /**
   * Clears the last error first. A failure of run ends as text in the state instead of a
   * rejection, so callers may drop the promise; isBusy falls after success and failure alike.
   */
  private async attempt(run: () => Promise<void>): Promise<void> {
    this.change({ isBusy: true, error: null })
    try {
      await run()
    } catch (error) {
      this.change({ error: formatRemoteError(error) })
    }
    this.change({ isBusy: false })
  }
  /**
   * Merges only the top level: a field that is given replaces the old one whole, the others stay.
   */
  private change(more: Partial<SessionImportState>): void {
    this.state.set((state) => ({ ...state, ...more }))
  }
}

/**
 * A job without an id cannot be asked about, and one without items has nothing to wait for:
 * neither moves.
 */
const isMoving = ({ id, items }: ImportJob): boolean => id !== null && items.some(({ status }) => !FINAL.has(status))

/**
 * A group without a key or without a readable entry is null, so whoever shows a group can count on
 * its first entry.
 */
function readGroup(value: unknown): ImportGroup | null {
  const record = asRecord(value)
  const key = readName(record?.key)
  const entries = readFitting(record?.entries, readCandidate)
  return key && entries.length > 0 ? { key, entries } : null
}

/**
 * Flags hold only for a real true, and a missing size counts as 0 bytes towards the large limit.
 */
function readCandidate(value: unknown): ImportCandidate | null {
  const record = asRecord(value)
  const key = readName(record?.key)
  if (!record || !key) return null
  return {
    ...{ key, source: readText(record.source) ?? '', title: readText(record.title) ?? '' },
    groupName: readText(record.groupName) ?? '',
    ...{ unsupported: record.unsupported === true, archived: record.archived === true },
    ...{ missingDir: record.missingDir === true, sizeBytes: readNumber(record.sizeBytes) ?? 0 },
  }
}

/**
 * Anything but a record of kind 'job' gives null, and start then leaves the selection as it was.
 */
function readJob(value: unknown): ImportJob | null {
  const record = asRecord(value)
  if (record?.kind !== 'job') return null
  return { id: readName(record.jobId), items: readFitting(record.items, readItem) }
}

/**
 * Only the key is required. Missing texts become '' or null, and a missing count becomes 0.
 */
function readItem(value: unknown): ImportItem | null {
  const record = asRecord(value)
  const key = readName(record?.key)
  if (!record || !key) return null
  const text = (name: string) => readName(record[name])
  return {
    ...{ key, source: text('source') ?? '', title: text('title') ?? '', status: text('status') ?? '' },
    ...{ step: text('step'), messagesWritten: readNumber(record.messagesWritten) ?? 0, issue: text('issue') },
    ...{ harness: text('harness'), mode: text('mode'), sessionId: text('sessionId') },
  }
}
