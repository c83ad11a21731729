/*
 * Drives the plugin operations of one computer and publishes their progress in a store. A start
 * checks the release and the installed plugins afresh, keeps an id and sends the request; the
 * receipt then leads either to polling or, in a final phase, to a new snapshot. When a request may
 * have arrived without an answer, the outcome becomes 'unknown' and further starts are blocked
 * until reconcile learns the truth. Counters shared by the async paths let late results be
 * dropped.
 */
import {
  type InstalledPlugin,
  isFinalPluginPhase,
  marketItemMatchesPlugin,
  type PluginManagementDetail,
  type PluginManagementReceipt,
  type PluginManagementSnapshot,
  type PluginOperationPhase,
  pluginApprovalToken,
} from 'tamber-shared/plugin-records/management'
import { PLUGIN_OPERATION_POLL_MS } from 'tamber-shared/plugins'
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { createStore, type ReadableStore } from '@/lib/store'
import { randomUuid } from '@/platform/device/crypto'
import {
  type PluginManagementClient,
  PluginManagementRequestError,
  type PluginOperation,
  pluginManagementErrorCode,
} from './management-client'

export interface PluginManagementState {
  readonly online: boolean
  /** Something was asked of the computer and is not answered yet. */
  readonly busy: boolean
  /**
   * Undefined until a refresh has found out. A start is refused with PLUGIN_MANAGEMENT_NOT_READY
   * until then.
   */
  readonly capability?: 'supported' | 'unsupported'
  readonly snapshot: PluginManagementSnapshot | null
  /**
   * Set only once the checks before sending have passed, and left in place after the end until the
   * next start clears it.
   */
  readonly operationId: string | null
  readonly receipt: PluginManagementReceipt | null
  /** "unknown": the computer may have done it, and has not said so. */
  readonly outcome: 'idle' | 'unknown' | PluginOperationPhase
  /**
   * Independent of the outcome: an operation may have succeeded while the snapshot read after it
   * failed and left its code here.
   */
  readonly errorCode: string | null
}
export interface PluginManagementDisplay {
  capability: 'supported' | 'unsupported'
  snapshot: PluginManagementSnapshot | null
}
/** Remembers an operation that was under way, for whoever comes after this controller. */
export interface UnfinishedOperation {
  /**
   * A rejected read counts as if nothing were kept.
   */
  read(): Promise<string | null>
  /**
   * Null forgets the operation. This happens once its end is known or it is certain that it never
   * began.
   */
  keep(operationId: string | null): void
}
interface ControllerOptions {
  online: boolean
  /**
   * When given, a refresh takes capability and snapshot from here and doesn't ask the client for
   * them. Operations still read their own snapshot from the client.
   */
  readDisplay?: () => Promise<PluginManagementDisplay>
  unfinished?: UnfinishedOperation
  createOperationId?: () => string
  clock?: Clock
}
/**
 * What the user asked for, before start adds the operation id and the consent version.
 */
type Wanted =
  | { kind: 'install'; detail: PluginManagementDetail; installed?: InstalledPlugin }
  | { kind: 'uninstall' | 'approve-ui' | 'defer-ui'; installed: InstalledPlugin }

const ASKING_POLL_MS = 10 * PLUGIN_OPERATION_POLL_MS
/**
 * 'unknown' is neither idle nor final, so it counts as unfinished and holds back new operations.
 */
const isFinished = ({ outcome }: PluginManagementState) => outcome === 'idle' || isFinalPluginPhase(outcome)
/** The computer says that it never heard of it. */
const isNeverBegun = (error: unknown) => pluginManagementErrorCode(error) === 'NOT_FOUND'

export interface PluginManagementController {
  readonly state: ReadableStore<PluginManagementState>
  getState(): PluginManagementState
  setOnline(online: boolean): void
  /** The computer went out of reach: what was asked of it may be done, and the answer may never come. */
  loseConnection(): void
  refresh(): Promise<void>
  /** With an installed plugin: an update of it. */
  install(detail: PluginManagementDetail, installed?: InstalledPlugin): Promise<void>
  uninstall(installed: InstalledPlugin): Promise<void>
  approveUi(installed: InstalledPlugin): Promise<void>
  deferUi(installed: InstalledPlugin): Promise<void>
  answer(accepted: boolean): Promise<void>
  /** Finds out what became of an operation whose end nobody has heard of. */
  reconcile(): Promise<void>
  dispose(): void
}

/** Has one computer install, update and remove plugins: one operation at a time, and none of them twice. */
export function createPluginManagementController(
  client: PluginManagementClient,
  options: ControllerOptions,
): PluginManagementController {
  const { readDisplay, unfinished, createOperationId = randomUuid, clock = systemClock } = options
  const state = createStore<PluginManagementState>({
    ...{ online: options.online, busy: false, snapshot: null },
    ...{ operationId: null, receipt: null, outcome: 'idle', errorCode: null },
  })
  let isDisposed = false
  // Raised by each start that goes ahead. Async work remembers the value it began with, and
  // isCurrent drops its result once another operation has taken over.
  let operation = 0
  // Lets only the newest refresh publish when several overlap.
  let refreshes = 0
  // Counts snapshot reads from all paths. If read 1 returns after read 2 was begun, its snapshot
  // is not published, so an older list can't replace a newer one.
  let snapshotReads = 0
  let poll: Timer | null = null
  /** What the present operation is about: it is not begun on anything else. */
  let subject: { installed?: InstalledPlugin; detail?: PluginManagementDetail } = {}
  // True from the outset when there is no store, as there is nothing to look up.
  let hasLooked = !unfinished

  // After disposal this does nothing, so work still in flight can't alter the state.
  const publish = (change: Partial<PluginManagementState>) => {
    if (!isDisposed) state.set((before) => ({ ...before, ...change }))
  }
  const isCurrent = (own: number) => !isDisposed && own === operation && client.isCurrent()
  const stopPolling = () => {
    clock.clearTimeout(poll)
    poll = null
  }

  // Tells whether the snapshot still fits what the user decided on. For a fresh install that means
  // the plugin is not there yet: if 'notes' has been installed meanwhile, the result is false.
  function isSubjectThere(snapshot: PluginManagementSnapshot): boolean {
    const { installed, detail } = subject
    if (!installed) return !detail || !snapshot.wisps.some((plugin) => marketItemMatchesPlugin(detail, plugin))
    // An installed plugin must still have the same key, id, namespace and approval token. If it is
    // gone, the optional access yields undefined and the first comparison fails before `now` is
    // read further.
    const now = snapshot.wisps.find(({ instanceKey }) => instanceKey === installed.instanceKey)
    return (
      now?.manifest.id === installed.manifest.id &&
      now.namespace === installed.namespace &&
      pluginApprovalToken(now) === pluginApprovalToken(installed)
    )
  }

  // Returns the snapshot even when it is too old to publish, so callers must check isCurrent
  // themselves before acting on it.
  async function readSnapshot(own: number): Promise<PluginManagementSnapshot> {
    snapshotReads += 1
    const read = snapshotReads
    const snapshot = await client.snapshot()
    if (isCurrent(own) && read === snapshotReads) publish({ snapshot })
    return snapshot
  }

  async function refresh(): Promise<void> {
    if (isDisposed || !state.get().online || !client.isCurrent()) return
    const own = operation
    refreshes += 1
    const refreshed = refreshes
    const isLatest = () => isCurrent(own) && refreshed === refreshes
    // Not awaited, so the lookup doesn't hold up the refresh. It runs its course only once per
    // controller.
    void takeUpUnfinished()
    try {
      if (readDisplay) {
        // The display brings a snapshot along, so it takes part in the same count: a snapshot read
        // begun after it wins.
        snapshotReads += 1
        const read = snapshotReads
        const display = await readDisplay()
        if (isLatest() && read === snapshotReads) publish({ ...display, errorCode: null })
        return
      }
      const capability = await client.capability()
      if (!isLatest()) return
      // An unsupported computer loses its old snapshot as well, or the list would go on showing
      // plugins that can't be managed.
      publish({ capability, errorCode: null, ...(capability === 'unsupported' && { snapshot: null }) })
      if (capability === 'supported') await readSnapshot(own)
    } catch (error) {
      if (isLatest()) publish({ errorCode: pluginManagementErrorCode(error) })
    }
  }

  /** The user left while the computer was at work: its question may be waiting for them. */
  async function takeUpUnfinished(): Promise<void> {
    if (hasLooked) return
    // Set before the await, so a second refresh in the meantime doesn't look again.
    hasLooked = true
    const own = operation
    const operationId = await unfinished?.read().catch(() => null)
    // A start during the read raises the counter, and the leftover is then not taken up over the
    // user's new operation.
    if (!operationId || !isCurrent(own) || state.get().operationId) return
    // The outcome must be set first: reconcile treats 'idle' as nothing to find out and would
    // merely refresh.
    publish({ operationId, outcome: 'running' })
    await reconcile()
  }

  // Common path of install, uninstall and both UI decisions. It never rejects for a failed
  // request; the failure is published as an error code with an outcome.
  async function start(wanted: Wanted): Promise<void> {
    if (isDisposed || !client.isCurrent()) return
    const { online, busy, operationId: last, capability } = state.get()
    if (!online) return publish({ errorCode: 'DEVICE_OFFLINE' })
    // Returns silently, leaving the running operation's state untouched. This covers 'running',
    // 'confirmation' and 'unknown' alike.
    if (busy || (last && !isFinished(state.get()))) return
    if (capability !== 'supported')
      return publish({
        errorCode: capability === 'unsupported' ? 'PLUGIN_MANAGEMENT_UNSUPPORTED' : 'PLUGIN_MANAGEMENT_NOT_READY',
      })
    operation += 1
    const own = operation
    // Happens before the first await, which is what makes a quick second tap find `busy` already
    // true.
    publish({ busy: true, errorCode: null, operationId: null, receipt: null, outcome: 'idle' })
    subject = { installed: wanted.installed, ...(wanted.kind === 'install' && { detail: wanted.detail }) }
    let isSent = false
    try {
      if (wanted.kind === 'install') {
        const detail = await client.detail(wanted.detail.pluginId)
        if (!isCurrent(own)) return
        // The user agreed to what was shown, so a release that differs from it is refused instead
        // of being installed unseen.
        if (!isSameRelease(detail, wanted.detail)) throw new PluginManagementRequestError('PLUGIN_RELEASE_CHANGED')
        wanted = { ...wanted, detail }
      }
      const snapshot = await readSnapshot(own)
      if (!isCurrent(own)) return
      if (!isSubjectThere(snapshot)) throw new PluginManagementRequestError('PLUGIN_INSTALL_CHANGED')
      const isAboutUi = wanted.kind === 'approve-ui' || wanted.kind === 'defer-ui'
      if (isAboutUi && !snapshot.uiCapabilityApproval)
        throw new PluginManagementRequestError('PLUGIN_UI_APPROVAL_UNSUPPORTED')
      const operationId = createOperationId()
      publish({ operationId, outcome: 'running' })
      // Kept before the request leaves. If the app closes while waiting, the next controller can
      // still ask about this id.
      unfinished?.keep(operationId)
      // From here on a failure may hide a success. An error before this point is certain to have
      // had no effect.
      isSent = true
      const request: PluginOperation = {
        ...wanted,
        operationId,
        ...(snapshot.uiCapabilityApproval && { uiConsentVersion: 1 }),
      }
      // Asked by the client right before sending. It reads the state and not the local snapshot,
      // so a refresh that has shown a changed plugin in the meantime, or a lost connection, still
      // stops the request.
      const mayLeave = () => {
        const { online: isOnline, snapshot: now } = state.get()
        return isCurrent(own) && isOnline && now !== null && isSubjectThere(now)
      }
      await acceptReceipt(await client.begin(request, mayLeave), own)
    } catch (error) {
      if (!isCurrent(own)) return
      // Only the client's own error with `outcomeUnknown` false proves that nothing happened.
      // CONNECTION_LOST marked true gives 'unknown', a stale request gives 'failed', and an error
      // of any other type after sending counts as unknown too.
      const mayBeDone = isSent && !(error instanceof PluginManagementRequestError && !error.outcomeUnknown)
      // While the outcome is unknown the id stays kept, because reconcile or a later controller
      // needs it.
      if (!mayBeDone) unfinished?.keep(null)
      publish({ busy: false, errorCode: pluginManagementErrorCode(error), outcome: mayBeDone ? 'unknown' : 'failed' })
    }
  }

  // All receipts, whether from begin, a poll, reconcile or an answer, enter the state here. This
  // is also where `busy` ends on success.
  async function acceptReceipt(receipt: PluginManagementReceipt, own: number): Promise<void> {
    // A receipt that arrives late, after loseConnection, is still accepted, as the counter and the
    // id are unchanged; one for another operation is dropped.
    if (!isCurrent(own) || receipt.operationId !== state.get().operationId) return
    const { phase, errorCode = null } = receipt
    publish({ receipt, outcome: phase, busy: false, errorCode })
    stopPolling()
    // A phase that isn't final schedules the next question. Only a final one goes on to forget the
    // id and read the plugins anew.
    if (!isFinalPluginPhase(phase)) return followOn(own)
    unfinished?.keep(null)
    try {
      await readSnapshot(own)
    } catch (error) {
      // The operation's outcome stands even if this read fails; only the error code tells of it.
      if (isCurrent(own)) publish({ errorCode: pluginManagementErrorCode(error) })
    }
  }

  // While the computer waits for an answer, only another phone can change anything.
  const pollMs = () => (state.get().outcome === 'confirmation' ? ASKING_POLL_MS : PLUGIN_OPERATION_POLL_MS)

  // Keeps at most one timer. Each round sets up the next, either through acceptReceipt or, when
  // the question failed, directly, so one lost answer doesn't end the polling.
  function followOn(own: number, wait = pollMs()): void {
    stopPolling()
    poll = clock.setTimeout(async () => {
      const { online, busy, operationId, outcome } = state.get()
      // Ends without a new timer when offline or busy. Going online again restarts the polling,
      // and a running request resumes it with its own receipt.
      if (!isCurrent(own) || !online || !operationId || busy || (outcome !== 'running' && outcome !== 'confirmation'))
        return
      const receipt = await client.operation(operationId).catch(() => null)
      // An answer of the user's may have gone out meanwhile: what was read before it is old.
      if (!isCurrent(own) || state.get().busy) return
      if (receipt) await acceptReceipt(receipt, own)
      else followOn(own)
    }, wait)
  }

  async function reconcile(): Promise<void> {
    const { online, busy, operationId } = state.get()
    if (isDisposed || !online || busy || !client.isCurrent()) return
    // With no operation or a finished one there is nothing to find out, so this becomes an
    // ordinary refresh.
    if (!operationId || isFinished(state.get())) return refresh()
    const own = operation
    stopPolling()
    // Blocks starts and answers while the question is out, so they can't act on a state that is
    // about to change.
    publish({ busy: true })
    try {
      await acceptReceipt(await client.operation(operationId), own)
    } catch (error) {
      if (!isCurrent(own)) return
      // The computer doesn't know the id, so the request never arrived. The outcome 'failed' lets
      // the user start again, whereas any other error leaves it 'unknown' and reconcile can be
      // called once more.
      if (isNeverBegun(error)) {
        unfinished?.keep(null)
        publish({ busy: false, outcome: 'failed', errorCode: null })
      } else publish({ busy: false, outcome: 'unknown', errorCode: pluginManagementErrorCode(error) })
      // The installed plugins may tell the user what happened even when the operation can't. A
      // failure here is ignored, to keep the error code set above.
      await readSnapshot(own).catch(() => undefined)
    }
  }

  // Needs the request id from the latest receipt. Without an open question, or while busy or
  // offline, the call does nothing.
  async function answer(accepted: boolean): Promise<void> {
    const { operationId, receipt, busy, online } = state.get()
    const requestId = receipt?.consent?.requestId
    if (!operationId || !requestId || busy || !online) return
    const own = operation
    // A poll still waiting could bring back the question that is just being answered.
    stopPolling()
    publish({ busy: true, errorCode: null })
    try {
      await acceptReceipt(await client.answer(operationId, requestId, accepted), own)
    } catch (error) {
      if (!isCurrent(own)) return
      // True if the answer may have reached the computer, and the outcome is then 'unknown'. If it
      // certainly didn't, the outcome stays 'confirmation', the user can answer again and polling
      // goes on.
      const isOpen = !(error instanceof PluginManagementRequestError && !error.outcomeUnknown)
      publish({ busy: false, errorCode: pluginManagementErrorCode(error), ...(isOpen && { outcome: 'unknown' }) })
      if (!isOpen) followOn(own)
    }
  }

  return {
    state,
    getState: state.get,
    setOnline(online) {
      if (state.get().online === online) return
      publish({ online })
      // Read after publishing. The timer checks `online` in the state, so the new value has to be
      // there before it is set.
      const { operationId, outcome, busy } = state.get()
      if (!online) return stopPolling()
      // A wait of 0 asks at once instead of after a full interval. An 'unknown' outcome isn't
      // taken up here; that is left to reconcile.
      if (operationId && !busy && (outcome === 'running' || outcome === 'confirmation')) followOn(operation, 0)
    },
    loseConnection() {
      const { busy, operationId } = state.get()
      // Without an id nothing that changes the computer has been sent, so the state is left alone.
      if (busy && operationId) publish({ busy: false, outcome: 'unknown' })
    },
    refresh,
    install: (detail, installed) => start({ kind: 'install', detail, installed }),
    uninstall: (installed) => start({ kind: 'uninstall', installed }),
    approveUi: (installed) => start({ kind: 'approve-ui', installed }),
    deferUi: (installed) => start({ kind: 'defer-ui', installed }),
    answer,
    reconcile,
    // The kept id is not cleared, so an operation still under way can be taken up by the next
    // controller.
    dispose() {
      isDisposed = true
      stopPolling()
    },
  }
}

/** Releases of the store never change; what a folder or repository offers may. */
function isSameRelease(fresh: PluginManagementDetail, seen: PluginManagementDetail): boolean {
  const isSame =
    fresh.releaseId === seen.releaseId && fresh.namespace === seen.namespace && fresh.sourceType === seen.sourceType
  // Manifests are compared as JSON text, so a different order of keys counts as a change too and
  // the install is refused.
  return isSame && (fresh.sourceType === 'server' || JSON.stringify(fresh.manifest) === JSON.stringify(seen.manifest))
}
