import { createStore } from '@/lib/store'
import { appState } from '@/platform/device/app-state'
import type { PackageVerification } from '../packages/release-manifests'
import { type AndroidInstallOperations, DamagedPackageError, installOperations } from './install-operations'

export type AndroidInstallPhase =
  | 'idle'
  | 'offer'
  | 'permission'
  | 'permission-required'
  | 'permission-denied'
  | 'downloading'
  | 'installing'
  | 'ready'
  | 'error'

export interface AndroidInstallTarget {
  version: string
  installUrl: string
  releaseNotes?: string
  verification?: PackageVerification
}

export interface AndroidInstallState {
  phase: AndroidInstallPhase
  /** It goes on unseen: nobody has asked for it yet. */
  silent: boolean
  target: AndroidInstallTarget | null
  /** The share that has come; null while the whole is not known. */
  progress: number | null
}

interface StartOptions {
  /** The user is still to be asked. */
  confirm: boolean
  /** Found by the app itself: loaded on Wi-Fi only, and offered once it is there. */
  automatic?: true
}

const IDLE: AndroidInstallState = { phase: 'idle', silent: false, target: null, progress: null }

export const androidUpdateDismissAction = (phase: AndroidInstallPhase): 'cancel' | 'later' =>
  phase === 'downloading' || phase === 'installing' ? 'cancel' : 'later'

/** Loads a package and hands it to the system, one at a time and never without its check. */
export class AndroidInstallController {
  private readonly device: AndroidInstallOperations
  private readonly state = createStore(IDLE)
  private work = new AbortController()
  /** The whole package of the present target. */
  private path: string | null = null
  private isLoadingByItself = false

  constructor(device: AndroidInstallOperations) {
    this.device = device
  }

  readonly subscribe = this.state.subscribe
  readonly getSnapshot = this.state.get

  /** False when this device can't take the update: others have to. */
  start(target: AndroidInstallTarget, { confirm, automatic }: StartOptions): boolean {
    // Code from elsewhere runs only when it is known to be what was announced.
    if (!this.device.supported() || !target.verification) return false
    const { phase, silent, target: current } = this.state.get()
    const isSame = current?.installUrl === target.installUrl && current.version === target.version
    if (automatic && phase !== 'idle') return true
    if (isSame && phase !== 'idle' && phase !== 'error' && !silent) return true
    this.begin(target)
    if (automatic) void this.load({ wifiOnly: true })
    else if (confirm) this.show({ phase: 'offer' })
    else void this.askAndLoad()
    return true
  }

  /** The main button, whatever it says now. */
  readonly retry = (): void => {
    const { phase, target } = this.state.get()
    if (!target) return
    if (phase === 'offer' || phase === 'error') void this.askAndLoad()
    else if (phase === 'permission-required' || phase === 'permission-denied') void this.requestAndLoad()
    else if (phase === 'ready') void this.install()
  }

  readonly close = (): void => this.end()
  readonly cancel = (): void => this.end()

  readonly browser = (): void => {
    const { target } = this.state.get()
    this.end()
    if (target) this.device.openBrowser(target.installUrl).catch(() => undefined)
  }

  /** Also ends a download that waits for Wi-Fi: whoever taps does not wait for it. */
  private begin(target: AndroidInstallTarget): AbortSignal {
    this.work.abort()
    this.work = new AbortController()
    this.path = null
    this.isLoadingByItself = false
    this.state.set({ ...IDLE, target })
    return this.work.signal
  }

  private end(): void {
    this.work.abort()
    this.path = null
    this.state.set(IDLE)
  }

  private show(change: Partial<AndroidInstallState>): void {
    this.state.set((current) => ({ ...current, silent: false, progress: null, ...change }))
  }

  private async askAndLoad(): Promise<void> {
    const { signal } = this.work
    this.show({ phase: 'permission' })
    const isAllowed = await this.device.hasPermission().catch(() => false)
    if (signal.aborted) return
    if (isAllowed) await this.load({})
    else this.show({ phase: 'permission-required' })
  }

  /** Leads to the system's settings. Some devices tell when the user has left them, others at once. */
  private async requestAndLoad(): Promise<void> {
    const { signal } = this.work
    try {
      await this.device.requestPermission()
      await this.device.waitForForeground(signal)
      await this.loadOnceAllowed()
    } catch {
      // Whether it is allowed is seen below.
    }
    if (!signal.aborted && this.isAskingPermission()) this.show({ phase: 'permission-denied' })
  }

  private readonly isAskingPermission = () =>
    ['permission-required', 'permission-denied'].includes(this.state.get().phase)

  /** The user comes back, perhaps from the settings: what was allowed there goes on by itself. */
  readonly loadOnceAllowed = async (): Promise<void> => {
    const { signal } = this.work
    if (!this.isAskingPermission()) return
    const isAllowed = await this.device.hasPermission().catch(() => false)
    if (isAllowed && !signal.aborted && this.isAskingPermission()) await this.load({})
  }

  private async load({ wifiOnly = false }: { wifiOnly?: boolean }): Promise<void> {
    const { signal } = this.work
    const { target } = this.state.get()
    if (!target || this.isLoadingByItself) return
    this.isLoadingByItself = wifiOnly
    this.state.set((current) => ({ ...current, phase: 'downloading', silent: wifiOnly, progress: null }))
    try {
      const identity = target.verification?.sha256 ?? null
      this.path = await this.device.download(
        target.installUrl,
        signal,
        (progress) => {
          if (!signal.aborted) this.state.set((current) => ({ ...current, progress }))
        },
        identity,
        wifiOnly,
      )
      if (signal.aborted) return
      this.isLoadingByItself = false
      if (wifiOnly) this.show({ phase: 'ready' })
      else await this.install()
    } catch {
      if (signal.aborted) return
      // Nobody has asked for it: the next check tries again.
      if (wifiOnly) this.end()
      else this.show({ phase: 'error' })
    }
  }

  private async install(): Promise<void> {
    const { signal } = this.work
    const { target } = this.state.get()
    const { path } = this
    if (!target || !path) return
    if (!(await this.device.hasPermission().catch(() => false))) {
      if (!signal.aborted) this.show({ phase: 'permission-required' })
      return
    }
    if (signal.aborted) return
    this.show({ phase: 'installing', progress: 1 })
    try {
      await this.device.install(path, target.version, signal, target.verification)
      // The system has it now; should the user decline there, the package is still here.
      if (!signal.aborted) this.show({ phase: 'ready' })
    } catch (error) {
      // A damaged file would fail for ever.
      if (error instanceof DamagedPackageError) await this.device.remove(path).catch(() => undefined)
      if (!signal.aborted) this.show({ phase: 'error' })
    }
  }
}

export const androidInstaller = new AndroidInstallController(installOperations)
appState.subscribe(() => {
  if (appState.get() === 'active') void androidInstaller.loadOnceAllowed()
})
