/*
 * Keeps a store of one computer's provider list and repeats reads whose failure may pass. Results
 * do not come back through the promises of the fetch calls: the shared cache tells its
 * subscribers, and accept or fail turns that into state, so a read by another screen updates this
 * one too. That is why start subscribes before it reads. Retries share one timer, which needs a
 * failure that may pass, a computer within reach and an active app. The owner calls start, then
 * setWithinReach as reach changes, and finally the function that start returned.
 */
import { connectionRecoverySyncRetryDelayMs } from '@/device-link/notice/connection-copy'
import {
  type DeviceProviderDirectory,
  fetchDeviceProviders,
  fetchDeviceProvidersFresh,
  getCachedDeviceProviders,
  getDeviceFetchEpoch,
  isDeviceProvidersUnsupportedError,
  isDeviceProvidersVisibilityNotReadyError,
  markDeviceFetchEpoch,
  type ReadDeviceProviders,
  subscribeDeviceProviders,
  subscribeDeviceProvidersError,
  subscribeDeviceProvidersGen,
} from '@/device-link/provider/device-providers'
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { errorCode } from '@/lib/coded-error'
import { formatRemoteError, isAutoRecoveringRemoteError } from '@/lib/remote-error'
import { createStore } from '@/lib/store'
import { appState } from '@/platform/device/app-state'

export interface WatchedProviders {
  directory: DeviceProviderDirectory
  loading: boolean
  error: string | null
  /** The computer does not tell phones of its providers. */
  unsupported: boolean
  /** The directory was confirmed on this connection. */
  ready: boolean
}

const NO_DIRECTORY: DeviceProviderDirectory = { providers: [] }
const LOADING: WatchedProviders = {
  ...{ directory: NO_DIRECTORY, loading: true, error: null, unsupported: false, ready: false },
}

interface WatchOptions {
  deviceId: string
  connectionEpoch: unknown
  read: ReadDeviceProviders
  clock?: Clock
}

/** A computer's providers on one connection: what the phone has at once, and again after failures that may pass. */
export class ProviderWatch {
  readonly state
  private readonly options: Required<WatchOptions>
  private isWithinReach = false
  /**
   * Whether the last failure is worth another try. False before any failure and again once a list
   * arrives; while it is false, changes of reach or app state cause no read.
   */
  private mayPass = false
  private attempts = 0
  private timer: Timer | null = null

  constructor(options: WatchOptions) {
    // Has to be set before the store is built, since isOutdated reads it.
    this.options = { clock: systemClock, ...options }
    const directory = getCachedDeviceProviders(options.deviceId)
    this.state = createStore<WatchedProviders>(
      directory ? { ...LOADING, directory, loading: this.isOutdated(), ready: !this.isOutdated() } : LOADING,
    )
  }

  start(): () => void {
    const { deviceId } = this.options
    const ends = [
      subscribeDeviceProviders(deviceId, this.accept),
      subscribeDeviceProvidersError(deviceId, this.fail),
      subscribeDeviceProvidersGen(deviceId, (reason) => {
        // Whoever wants a newer directory reads it; the old one stays in sight until then.
        if (reason === 'fresh-invalidate') this.state.set((shown) => ({ ...shown, ready: false }))
        else this.load()
      }),
      appState.subscribe(() => this.retryAfter(0)),
    ]
    // A list that is not outdated needs no read. One from another connection stays on show while a
    // fresh read confirms it. With no list at all, the state starts over as loading.
    const known = getCachedDeviceProviders(deviceId)
    if (known && !this.isOutdated()) this.accept(known)
    else if (known) this.readAgain()
    else this.load()
    return () => {
      for (const end of ends) end()
      // This also cancels a pending retry, which would otherwise read for a screen that has
      // closed.
      this.setWithinReach(false)
    }
  }

  /** Nothing is asked of a computer that cannot answer. */
  setWithinReach(isWithinReach: boolean): void {
    this.isWithinReach = isWithinReach
    // Each report of reach starts the delays over, so a computer that comes back is not left
    // waiting out a long one.
    this.attempts = 0
    this.retryLater()
  }

  private isOutdated(): boolean {
    const { deviceId, connectionEpoch } = this.options
    const epoch = getDeviceFetchEpoch(deviceId)
    // A list without a known epoch counts as current; accept then marks it with this connection's.
    return epoch !== undefined && epoch !== connectionEpoch
  }

  private load(): void {
    const { deviceId, read } = this.options
    // Empties the list on show, unlike readAgain, which leaves the state to whatever the read
    // brings.
    this.state.set(LOADING)
    fetchDeviceProviders(deviceId, read).catch(reported)
  }

  private readonly readAgain = (): void => {
    const { deviceId, read } = this.options
    fetchDeviceProvidersFresh(deviceId, read).catch(reported)
  }

  private readonly accept = (directory: DeviceProviderDirectory): void => {
    const { deviceId, connectionEpoch } = this.options
    this.mayPass = false
    this.attempts = 0
    // The mark lets the next watch on this connection take the cached list without a read.
    markDeviceFetchEpoch(deviceId, connectionEpoch)
    this.state.set({ ...LOADING, directory, loading: false, ready: true })
  }

  private readonly fail = (error: unknown): void => {
    if (errorCode(error) === 'SUPERSEDED') {
      // Screens share a read. The one that began it has left; this one still wants it.
      this.mayPass = true
      this.retryLater()
      return
    }
    // Three outcomes: too early empties the list and retries, a failure that recovers by itself
    // keeps the list and retries, anything else empties it and sets no retry. Too early wins where
    // both apply.
    const isTooEarly = isDeviceProvidersVisibilityNotReadyError(error)
    const keeps = !isTooEarly && isAutoRecoveringRemoteError(error)
    this.mayPass = isTooEarly || keeps
    this.state.set(({ directory }) => ({
      directory: keeps ? directory : NO_DIRECTORY,
      ...{ loading: false, ready: false, error: formatRemoteError(error) },
      unsupported: isDeviceProvidersUnsupportedError(error),
    }))
    this.retryLater()
  }

  private retryLater(): void {
    // The delay is taken before the count rises, so the first failure waits as attempt 0 and the
    // next as attempt 1.
    this.retryAfter(connectionRecoverySyncRetryDelayMs(this.attempts))
    if (this.mayPass) this.attempts += 1
  }

  private retryAfter(ms: number): void {
    const { clock } = this.options
    // Cancelling before the checks keeps at most one timer, and is what stops a waiting retry when
    // the app leaves the foreground.
    clock.clearTimeout(this.timer)
    if (!this.mayPass || !this.isWithinReach || appState.get() !== 'active') return
    this.timer = clock.setTimeout(this.readAgain, ms)
  }
}

/** The directory's own listeners are told of failures. */
const reported = () => undefined
