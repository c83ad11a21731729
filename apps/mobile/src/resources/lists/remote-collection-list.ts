import type { DeviceLinkContextValue } from '@/device-link/provider/device-link-types'
import { createFollowedReads } from '@/device-link/remote-sync/followed-reads'
import { startBoundedStartupRead } from '@/device-link/remote-sync/startup-read'
import type { RemoteSyncRun } from '@/device-link/remote-sync/sync-coordinator'
import { retryRemoteSyncRead } from '@/device-link/remote-sync/sync-reads'
import { i18n } from '@/i18n/i18n'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { type Clock, systemClock } from '@/lib/clock'
import { WordedError } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { isAutoRecoveringRemoteError } from '@/lib/remote-error'
import { createStore } from '@/lib/store'
import {
  keepSameRows,
  mergeRemoteCollectionHostShards,
  normalizeRemoteCollectionItems,
  type RemoteCollectionRow,
  type RemoteResourceTarget,
  toRemoteCollectionRow,
} from '../remote-collection-rows'
import { listRemoteCollection } from '../remote-resource-client'
import { cacheRemoteCollectionRows, readRemoteResourceSnapshot } from '../remote-resource-snapshot'
import { EMPTY_REMOTE_RESOURCE_SNAPSHOT } from '../snapshot-record'

/** How long a list may be shown again without asking. */
export const REMOTE_DISPLAY_REUSE_MS = 30_000
const READS_AT_ONCE = 2
const SHOWN_ERRORS = 2

export type RemoteCollectionLink = Pick<
  DeviceLinkContextValue,
  'status' | 'connectionEpoch' | 'invoke' | 'openLink' | 'getPresenceAvailability'
>
export interface RemoteCollectionListState {
  readonly items: readonly RemoteCollectionRow[]
  /** What was kept of the last run is among the items, or took too long to read. */
  readonly remembered: boolean
  /** The connection on which each computer answered last. */
  readonly replies: ReadonlyMap<string, number>
  readonly loading: boolean
  /** The computers of the last reading that came to its end, whatever each of them said. */
  readonly asked: ReadonlySet<string>
  readonly refreshing: boolean
  readonly error: string | null
}

/** One collection across several computers: remembered rows at once, then each computer's own as it answers. */
export class RemoteCollectionList {
  readonly state = createStore<RemoteCollectionListState>({
    items: [],
    remembered: false,
    replies: new Map(),
    loading: true,
    asked: new Set(),
    refreshing: false,
    error: null,
  })
  private readonly collectionId: string
  private readonly userId: string
  private readonly link: () => RemoteCollectionLink
  private readonly clock: Clock
  private readonly reads
  private targets: readonly RemoteResourceTarget[] = []
  /** Computers whose last read failed in a way that heals: only they are asked again. */
  private failing = new Set<string>()
  private answered = new Set<string>()
  private readonly seeded: Promise<void>
  private lastSuccess = Number.NEGATIVE_INFINITY

  constructor(collectionId: string, userId: string, link: () => RemoteCollectionLink, clock: Clock = systemClock) {
    this.collectionId = collectionId
    this.userId = userId
    this.link = link
    this.clock = clock
    this.reads = createFollowedReads(
      (run) => this.read(run),
      () => this.link().status === 'online',
      clock,
    )
    this.seeded = this.seed()
  }

  /** Until the returned function is called, the list follows its computers. */
  activate(): () => void {
    const deactivate = this.reads.follow()
    if (this.clock.now() - this.lastSuccess >= REMOTE_DISPLAY_REUSE_MS) void this.request('changed')
    return deactivate
  }

  /** `areAll`: every computer is among them that has any rows; what is shown and kept of others goes at once. */
  setTargets(targets: readonly RemoteResourceTarget[], areAll = false): void {
    this.targets = targets
    if (areAll) this.forgetOthers()
    void this.request('changed')
  }

  /** "visible": the user asked for it. */
  request(reason: 'changed' | 'visible'): Promise<void> {
    // Nobody looks now; whoever does next must not see the list of before.
    if (!this.reads.isFollowed()) this.lastSuccess = Number.NEGATIVE_INFINITY
    return this.reads.request(reason)
  }

  private async seed(): Promise<void> {
    const snapshot = readRemoteResourceSnapshot(this.userId)
    const read = startBoundedStartupRead(snapshot, EMPTY_REMOTE_RESOURCE_SNAPSHOT, undefined, this.clock)
    const { timedOut, value } = await read.initial
    this.showRemembered(value.items[this.collectionId])
    this.state.set((state) => ({ ...state, remembered: true }))
    if (timedOut) this.showRemembered((await read.completion).value.items[this.collectionId])
  }

  private showRemembered(rows: readonly RemoteCollectionRow[] = []): void {
    this.state.set((state) => {
      const listed = new Set(state.items.map(({ host }) => host.deviceId))
      const isNews = ({ host }: RemoteCollectionRow) => !listed.has(host.deviceId) && !this.answered.has(host.deviceId)
      const remembered = rows.filter(isNews)
      return remembered.length > 0 ? { ...state, items: [...state.items, ...remembered] } : state
    })
  }

  private async read(run: RemoteSyncRun): Promise<void> {
    // Whoever asks for it hears that there is no connection; otherwise the next one brings the read.
    if (this.link().status !== 'online' && !run.reasons.includes('visible')) return
    // A run that somebody leaves behind, or that fails, is no reason to trust the list.
    this.lastSuccess = Number.NEGATIVE_INFINITY
    const isRetry = run.reasons.every((reason) => reason === 'retry')
    const { failing, targets } = this
    const queue = targets.filter(({ deviceId }) => !isRetry || failing.has(deviceId))
    this.failing = new Set()
    this.state.set((state) => ({ ...state, loading: true, refreshing: run.reasons.includes('visible'), error: null }))
    const errors: unknown[] = []
    const work = async () => {
      for (let host = queue.shift(); host && !run.isStale(); host = queue.shift()) {
        await this.readHost(host, run).catch((error) => {
          if (run.isStale()) return
          errors.push(error)
          if (isAutoRecoveringRemoteError(error)) this.failing.add((host as RemoteResourceTarget).deviceId)
        })
      }
    }
    await Promise.all(Array.from({ length: READS_AT_ONCE }, work))
    if (!run.isStale()) this.finish(errors, targets)
  }

  private async readHost(host: RemoteResourceTarget, run: RemoteSyncRun): Promise<void> {
    const { deviceId } = host
    if (this.link().status !== 'online') throw new WordedError(i18n.t('devices.resources.hostOffline'))
    if (this.link().getPresenceAvailability(deviceId) === false) return
    const reply = await retryRemoteSyncRead(run, async () => {
      const { invoke, openLink } = this.link()
      await openLink(deviceId)
      return listRemoteCollection(invoke, host, this.collectionId, i18n.language)
    })
    if (run.isStale()) return
    if (!Array.isArray(asRecord(reply)?.items)) throw new WordedError(i18n.t('devices.resources.loadFailed'))
    const items = normalizeRemoteCollectionItems(reply, this.collectionId)
    const rows = items.map((item) => toRemoteCollectionRow(host, item))
    this.answered.add(deviceId)
    const { connectionEpoch } = this.link()
    this.state.set((state) => ({
      ...state,
      items: mergeRemoteCollectionHostShards(
        state.items,
        keepSameRows(state.items, rows),
        new Set([deviceId]),
        this.targets,
      ),
      replies: new Map(state.replies).set(deviceId, connectionEpoch),
    }))
    this.remember()
  }

  private forgetOthers(): void {
    const kept = mergeRemoteCollectionHostShards(this.state.get().items, [], new Set(), this.targets)
    if (kept.length === this.state.get().items.length) return
    this.state.set((state) => ({ ...state, items: kept }))
    this.remember()
  }

  /** After each answer: another computer may never give one, and the next start must not begin without this. */
  private remember(): void {
    void this.seeded.then(() => cacheRemoteCollectionRows(this.userId, this.collectionId, this.state.get().items))
  }

  private finish(errors: readonly unknown[], asked: readonly RemoteResourceTarget[]): void {
    const noHosts = this.targets.length === 0 ? i18n.t('devices.resources.noHosts') : null
    const error = [...new Set(errors.slice(0, SHOWN_ERRORS).map(humanizeRemoteError))].join('\n') || noHosts
    this.state.set((state) => ({
      ...state,
      items: mergeRemoteCollectionHostShards(state.items, [], new Set(), this.targets),
      loading: false,
      asked: new Set(asked.map(({ deviceId }) => deviceId)),
      refreshing: false,
      error,
    }))
    this.reads.settle(errors)
    if (errors.length > 0) return
    this.lastSuccess = this.clock.now()
    this.remember()
  }
}
