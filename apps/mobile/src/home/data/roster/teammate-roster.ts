/*
 * Keeps a store of what each computer adds to the home and derives from it the computers for
 * teammates, for making new ones and for groups. activate and request feed one series of reads,
 * and each read is a pass: it shows what was remembered, trims it to the computers still
 * reachable, asks them for their manifests and shows the result as it grows. After every wait a
 * pass checks whether it has gone stale, so that an older one does not write over a newer one. The
 * computers that failed are kept for the next retry.
 */
import { REMOTE_RESOURCE_MANIFEST_CHANNEL } from 'tamber-shared/remote-resource-requests'
import { hasBotGroupCollection } from '@/chat/bot-group-collection'
import type { DeviceListItem } from '@/device-link/devices/device-list-items'
import type { DeviceInvoke, DeviceLinkContextValue } from '@/device-link/provider/device-link-types'
import { revokedDevicesStore } from '@/device-link/provider/revoked-devices'
import { createFollowedReads } from '@/device-link/remote-sync/followed-reads'
import { startBoundedStartupRead } from '@/device-link/remote-sync/startup-read'
import type { RemoteSyncRun } from '@/device-link/remote-sync/sync-coordinator'
import { retryRemoteSyncRead } from '@/device-link/remote-sync/sync-reads'
import { i18n } from '@/i18n/i18n'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { type Clock, systemClock } from '@/lib/clock'
import { WordedError } from '@/lib/coded-error'
import { log } from '@/lib/log'
import { isAutoRecoveringRemoteError } from '@/lib/remote-error'
import { createStore } from '@/lib/store'
import type { RemoteHomeCollection, RemoteResourceTarget } from '@/resources/remote-collection-rows'
import {
  discoverRemoteHomeCollections,
  normalizeManifest,
  remoteResourceDiscoveryTargets,
} from '@/resources/remote-resource-client'
import { cacheRemoteResourceHome, readRemoteResourceSnapshot } from '@/resources/remote-resource-snapshot'
import { EMPTY_REMOTE_RESOURCE_SNAPSHOT } from '@/resources/snapshot-record'

export const TEAMMATE_COLLECTION_ID = 'teammates'
const CREATE_ACTION = 'open-create'
const NO_TARGETS: readonly RemoteResourceTarget[] = []

/** Which computers hold the user's teammates, where new ones can be made, and which hold groups of them. */
export interface TeammateRosterState {
  readonly home: readonly RemoteHomeCollection[]
  readonly targets: readonly RemoteResourceTarget[]
  readonly createTargets: readonly RemoteResourceTarget[]
  readonly groupTargets: readonly RemoteResourceTarget[]
  /** What was remembered is shown. */
  readonly ready: boolean
  readonly loading: boolean
  /** The account's directory has been compared: a computer that is not among the targets has no teammates any more. */
  readonly compared: boolean
  /** The computers have been asked once. */
  readonly settled: boolean
  readonly error: string | null
}
export interface TeammateRosterSource {
  link: () => Pick<DeviceLinkContextValue, 'status' | 'invoke' | 'openLink'>
  /** The account's computers as the home knows them, null before it does. */
  devices: () => readonly DeviceListItem[] | null
  userId: string
}
type TargetLists = Pick<TeammateRosterState, 'targets' | 'createTargets' | 'groupTargets'>

/** Asks the computers what they add to the home, from memory first, and again only those that failed. */
export class TeammateRoster {
  readonly state = createStore<TeammateRosterState>({
    home: [],
    targets: NO_TARGETS,
    createTargets: NO_TARGETS,
    groupTargets: NO_TARGETS,
    ready: false,
    loading: false,
    compared: false,
    settled: false,
    error: null,
  })
  private readonly source: TeammateRosterSource
  private readonly clock: Clock
  private readonly reads
  /**
   * The computers whose last failure can heal by itself. A pass made only of retries asks just
   * these.
   */
  private failing: ReadonlySet<string> = new Set()

  constructor(source: TeammateRosterSource, clock: Clock = systemClock) {
    this.source = source
    this.clock = clock
    this.reads = createFollowedReads(
      (run) => this.pass(run),
      () => source.link().status === 'online',
      clock,
    )
  }

  /**
   * Follows first and then asks for a pass at once, so the caller need not request one. The
   * returned function ends the following.
   */
  activate(): () => void {
    const deactivate = this.reads.follow()
    void this.request('focus')
    return deactivate
  }

  request = (reason: 'focus' | 'changed' | 'visible'): Promise<void> => this.reads.request(reason)

  private async pass(run: RemoteSyncRun): Promise<void> {
    this.state.set((state) => ({ ...state, loading: true }))
    // ready is set by showHome, so memory is read until one pass has shown it, and not again after
    // that.
    if (!this.state.get().ready) await this.showRemembered(run)
    const { status } = this.source.link()
    const devices = this.source.devices()
    // Without devices there is nothing to compare with, and going on would take every computer for
    // a removed one. Leaving here also keeps failing as it was.
    if (run.isStale() || status === 'stopped' || status === 'connecting' || !devices) return
    // One other reason among the retries, such as 'focus', makes it a full pass in which all
    // reachable computers are asked.
    const isRetry = run.reasons.every((reason) => reason === 'retry') && this.failing.size > 0
    const asked = isRetry ? this.failing : null
    // Emptied before the work: if discover does not get as far as setting it again, the next retry
    // finds no names here and asks everybody.
    this.failing = new Set()
    const errors: unknown[] = []
    try {
      // Thrown so that the catch below turns it into the error of the state. The remembered home
      // has been shown by then and stays.
      if (status !== 'online') throw new WordedError(i18n.t('devices.resources.hostOffline'))
      await this.discover(run, devices, asked, errors)
    } catch (error) {
      if (!run.isStale()) logFailure('computer-directory')
      // invoke in discover has already noted its error before throwing it on, so the same object
      // must not be counted twice.
      if (!errors.includes(error)) errors.push(error)
    }
    if (run.isStale()) return
    const [first] = errors
    const error = first === undefined ? null : humanizeRemoteError(first)
    this.state.set((state) => ({ ...state, loading: false, settled: true, error }))
    // The state words only the first error, while the reads get them all.
    this.reads.settle(errors)
  }

  private async showRemembered(run: RemoteSyncRun): Promise<void> {
    const snapshot = readRemoteResourceSnapshot(this.source.userId)
    const read = startBoundedStartupRead(snapshot, EMPTY_REMOTE_RESOURCE_SNAPSHOT, undefined, this.clock)
    const { home } = (await read.initial).value
    // A stale pass shows nothing and leaves ready false, so the next one reads memory again.
    if (!run.isStale()) this.showHome(home)
  }

  /** `asked` names the only computers to ask; the others keep what was known of them. */
  private async discover(
    run: RemoteSyncRun,
    devices: readonly DeviceListItem[],
    asked: ReadonlySet<string> | null,
    errors: unknown[],
  ): Promise<void> {
    // Taken once, before show changes the state: what a silent computer had is looked up here.
    const before = this.state.get()
    const entries = devices.map(({ device, canOpen, state }) => ({ ...device, canOpen, state }))
    const reachable = remoteResourceDiscoveryTargets(entries, before.home)
    const isKnown = ({ deviceId }: RemoteResourceTarget) => asked !== null && !asked.has(deviceId)
    // Marked offline, a computer is passed over but keeps its place. With a and b reachable and
    // asked holding only b, a goes in as offline and b unchanged; when asked is null, no mark is
    // added.
    const targets = reachable.map((target) => (isKnown(target) ? { ...target, offline: true } : target))
    const answers = new Map<string, unknown>()
    const failing = new Set<string>()
    const invoke: DeviceInvoke = async <Result>(deviceId: string, channel: string, args?: unknown[]) => {
      const { link } = this.source
      try {
        // Each attempt opens the link anew and calls link() again, so a retry works with the link
        // as it is then.
        const reply = await retryRemoteSyncRead(run, async () => {
          await link().openLink(deviceId)
          return link().invoke<Result>(deviceId, channel, args)
        })
        // The raw manifests are kept because the home does not tell which computers can create
        // teammates.
        if (channel === REMOTE_RESOURCE_MANIFEST_CHANNEL) answers.set(deviceId, reply)
        return reply
      } catch (error) {
        if (!run.isStale()) logFailure('computer-manifest')
        errors.push(error)
        // Other errors are still reported through errors, but do not put the computer among those
        // to retry alone.
        if (isAutoRecoveringRemoteError(error)) failing.add(deviceId)
        throw error
      }
    }
    const show = (home: readonly RemoteHomeCollection[]) => {
      if (run.isStale()) return
      this.showHome(home)
      void cacheRemoteResourceHome(this.source.userId, home)
    }
    // Before any computer answers: one that the user removed or may no longer reach need not wait for the others.
    const within = new Set(reachable.map(({ deviceId }) => deviceId))
    // A collection whose computers are all gone stays, with an empty list of targets.
    const known = before.home.map((collection) => ({
      ...collection,
      targets: collection.targets.filter(({ deviceId }) => within.has(deviceId)),
    }))
    show(known)
    // Set after the trimmed home is shown: whoever reads compared as true must find the removed
    // computers gone from the targets.
    if (!run.isStale()) this.state.set((state) => ({ ...state, compared: true }))
    const home = await discoverRemoteHomeCollections(invoke, targets, i18n.language, known, show)
    if (run.isStale()) return
    // Behind the stale check, so that a superseded pass does not replace the names that a newer
    // one has noted.
    this.failing = failing
    show(home)
    /** Those that have it now, and those that did not answer and had it before. */
    const having = (test: (manifest: unknown) => boolean, known: readonly RemoteResourceTarget[]) =>
      reachable.filter(({ deviceId }) =>
        answers.has(deviceId) ? test(answers.get(deviceId)) : known.some((target) => target.deviceId === deviceId),
      )
    // A computer passed over in a retry counts like one that failed, as neither is in answers. If
    // a and b could create before, a now answers without the action and b fails, createTargets
    // becomes b alone.
    this.showTargets({
      createTargets: having(canCreateTeammates, before.createTargets),
      groupTargets: having(hasBotGroupCollection, before.groupTargets),
    })
  }

  private showHome(home: readonly RemoteHomeCollection[]): void {
    this.state.set((state) => ({ ...state, home, ready: true }))
    // Without a teammate collection the list becomes empty. The other two lists are not named here
    // and so stay as they are.
    this.showTargets({ targets: home.find(isTeammates)?.targets ?? NO_TARGETS })
  }

  /** Unchanged lists stay the same lists: what depends on them is not read again. */
  private showTargets(lists: Partial<TargetLists>): void {
    this.state.set((state) => {
      const next = { ...state }
      for (const name of Object.keys(lists) as (keyof TargetLists)[]) {
        // Revoked computers are dropped at every write, so neither memory nor a late answer brings
        // one back.
        const targets = lists[name]?.filter(({ deviceId }) => !revokedDevicesStore.has(deviceId)) ?? NO_TARGETS
        // Compared by content, order included. Equal lists keep the old array, and with it the
        // identity that dependents compare.
        if (JSON.stringify(targets) !== JSON.stringify(state[name])) next[name] = targets
      }
      return next
    })
  }
}

const logFailure = (source: string) => log('warn', 'recovery', 'companion-roster-refresh', { source })
const isTeammates = ({ id, resourceKind }: { id: string; resourceKind: string }): boolean =>
  id === TEAMMATE_COLLECTION_ID && resourceKind === 'bot'
/**
 * A manifest that cannot be normalized counts as one without the action.
 */
const canCreateTeammates = (manifest: unknown): boolean =>
  normalizeManifest(manifest)?.collections.some(
    (collection) => isTeammates(collection) && collection.actions?.some(({ id }) => id === CREATE_ACTION) === true,
  ) === true
