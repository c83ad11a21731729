/*
 * Runs a program in a separate vm context and lends it the timers, scheduler and native hooks it
 * finds on its global object. The constructor trims that world's `Intl` and takes out its `Error`
 * and a byte copier. `start` fills in the globals, evaluates the program and launches it through a
 * module that the program itself registered. Timer callbacks pass one gate with two flags: after
 * the end they are dropped, and during rest they are kept for `rest(false)`. `emit` reaches the
 * program through another registered module, so it needs `start` to have run.
 */
import { type Context, createContext, runInContext } from 'node:vm'

type Work = (...args: unknown[]) => void

interface AppWorld extends Record<string, unknown> {
  Error: ErrorConstructor
  Intl: object
}
interface CallableModules {
  AppRegistry(): { runApplication(name: string, parameters: object): void }
  RCTDeviceEventEmitter(): { emit(name: string, payload: unknown): void }
}

/** The phone's engine knows these parts of `Intl` and no others. */
const KNOWN_INTL = ['Collator', 'DateTimeFormat', 'NumberFormat', 'getCanonicalLocales']

/** Runs the app's program in a world of its own. Its timers rest while another app is in front, as on a phone. */
export class AppProcess {
  readonly AppError: ErrorConstructor
  readonly toAppBytes: (bytes: Uint8Array) => Uint8Array<ArrayBuffer>
  hasEnded = false
  private readonly inside: Context = createContext({})
  /**
   * Evaluated inside, this is the context's real global, with its own `Error` and `Intl` rather
   * than this process's.
   */
  private readonly world = runInContext('globalThis', this.inside) as AppWorld
  private readonly callable = {} as CallableModules
  private isResting = false
  /**
   * Each timer adds the same `run` every time it fires, so an interval that fires five times
   * during rest runs once afterwards.
   */
  private readonly due = new Set<() => void>()

  constructor() {
    // Built-in members of `Intl` aren't enumerable, so `Object.keys` would find none of them.
    for (const name of Object.getOwnPropertyNames(this.world.Intl))
      if (!KNOWN_INTL.includes(name)) Reflect.deleteProperty(this.world.Intl, name)
    this.AppError = this.world.Error
    // Compiled inside so that the copy is a `Uint8Array` of the app's world; an array of this
    // process would fail `instanceof` there.
    this.toAppBytes = runInContext('(bytes) => new Uint8Array(bytes)', this.inside) as AppProcess['toAppBytes']
  }

  /** `system` is what the program finds of the phone in its world. */
  start(program: string, system: object): void {
    const timed = (work: Work, args: unknown[]) => {
      const run = () => {
        if (this.hasEnded) return
        if (this.isResting) this.due.add(run)
        else work(...args)
      }
      return run
    }
    Object.assign(this.world, {
      ...{ atob, btoa, clearInterval, clearTimeout, queueMicrotask, TextEncoder },
      setInterval: (work: Work, ms: number, ...args: unknown[]) => setInterval(timed(work, args), ms),
      setTimeout: (work: Work, ms: number, ...args: unknown[]) => setTimeout(timed(work, args), ms),
      global: this.world,
      RN$Bridgeless: true,
      // Keeps the getter, not the module: it is called anew at each use.
      RN$registerCallableModule: (name: keyof CallableModules, get: never) => {
        this.callable[name] = get
      },
      nativePerformanceNow: () => performance.now(),
      nativeRuntimeScheduler: createScheduler(() => !this.hasEnded),
      // A frame is a timer of 16 ms behind the same gate, so `clearTimeout` can cancel it.
      requestAnimationFrame: (draw: (at: number) => void) =>
        setTimeout(
          timed(() => draw(performance.now()), []),
          16,
        ),
      cancelAnimationFrame: clearTimeout,
      // By this the animation libraries know that nobody draws their frames.
      jest: {},
      matchMedia: () => ({ matches: false, addEventListener: () => undefined }),
      ...system,
    })
    // The globals must be in place by now, and the program must register `AppRegistry` while it is
    // evaluated, because the next line calls it.
    runInContext(program, this.inside, { filename: 'app.js' })
    this.callable.AppRegistry().runApplication('main', { rootTag: 1, initialProps: {} })
  }

  readonly emit = (name: string, payload: unknown): void => {
    if (!this.hasEnded) this.callable.RCTDeviceEventEmitter().emit(name, payload)
  }

  rest(isResting: boolean): void {
    this.isResting = isResting
    if (isResting) return
    // Copied and cleared first: if a callback puts the app to rest again, the remaining ones add
    // themselves to `due` once more, and a later clear would lose them.
    const due = [...this.due]
    this.due.clear()
    for (const run of due) run()
  }

  /** What the program still waits for may come: it can do nothing with it. */
  end(): void {
    this.hasEnded = true
  }
}

function createScheduler(isOn: () => boolean) {
  const run = (task: { work: ((late: boolean) => unknown) | null }) => {
    const work = task.work
    // Null marks a task as cancelled or used up. A function that the work returns is its
    // continuation and becomes a new task.
    task.work = null
    const rest = isOn() ? work?.(false) : null
    if (typeof rest === 'function') schedule(0, rest as (late: boolean) => unknown)
  }
  const schedule = (_priority: number, work: (late: boolean) => unknown) => {
    const task: Parameters<typeof run>[0] = { work }
    setTimeout(() => run(task), 0)
    return task
  }
  return {
    unstable_scheduleCallback: schedule,
    unstable_cancelCallback: (task: Parameters<typeof run>[0]) => {
      task.work = null
    },
    // Work that asks is told to go on, so it isn't cut into slices.
    unstable_shouldYield: () => false,
    unstable_requestPaint: () => undefined,
    unstable_now: () => performance.now(),
    unstable_getCurrentPriorityLevel: () => 3,
    unstable_ImmediatePriority: 1,
    unstable_UserBlockingPriority: 2,
    unstable_NormalPriority: 3,
    unstable_LowPriority: 4,
    unstable_IdlePriority: 5,
  }
}
