import { createContext, runInContext } from 'node:vm'
import type { Browser, Page } from '@playwright/test'
import { SANDBOX_ORIGIN } from 'tamber-shared/secure-url'
import { EventEmitter, SharedObject } from './context'
import { EmbeddedPages } from './embedded-pages'
import { createExpoModules } from './expo-modules'
import { createNetwork } from './network'
import { Screen } from './screen'
import { createSystemModules } from './system-modules'
import { isModal, textOf, type ViewNode } from './view-tree'

const PATIENCE_MS = 15_000
const TAP_MS = 50

type Work = (...args: unknown[]) => void

interface AppWorld extends Record<string, unknown> {
  Error: ErrorConstructor
}
interface CallableModules {
  AppRegistry(): { runApplication(name: string, parameters: object): void }
  RCTDeviceEventEmitter(): { emit(name: string, payload: unknown): void }
}

/**
 * A phone made of Node: it runs the program that is built for Android, lays its views out as a phone does, and gives it
 * storage, network and pages. It has no pictures, no keyboard and no gestures other than taps.
 */
export class Phone {
  /** What went wrong inside the app. */
  readonly problems: string[] = []
  /** The system's own button or gesture. */
  readonly pressBack: () => void
  private readonly screen: Screen
  private readonly pages: EmbeddedPages
  private readonly network: ReturnType<typeof createNetwork>
  private changes = 0
  private isOff = false

  /** What the app stores lies in `folder`, where another phone finds it again. */
  constructor(program: string, browser: Browser, origin: string, folder: string) {
    const inside = createContext({})
    const world = runInContext('globalThis', inside) as AppWorld
    const report = (problem: string) => void this.problems.push(problem)
    const whileOn =
      (work: Work) =>
      (...args: unknown[]) => {
        if (!this.isOff) work(...args)
      }
    const callable = {} as CallableModules
    const emit = (name: string, payload: unknown) => callable.RCTDeviceEventEmitter().emit(name, payload)
    this.pressBack = () => {
      const modal = this.screen.nodes.findLast(isModal)
      if (modal) this.screen.send(modal, 'topRequestClose', {})
      else emit('hardwareBackPress', null)
    }
    const context = {
      SharedObject,
      AppError: world.Error,
      toAppBytes: runInContext('(bytes) => new Uint8Array(bytes)', inside) as (
        bytes: Uint8Array,
      ) => Uint8Array<ArrayBuffer>,
      folder,
      reach: (url: string) =>
        url.replace(SANDBOX_ORIGIN, origin).replace(SANDBOX_ORIGIN.replace('http', 'ws'), origin.replace('http', 'ws')),
    }
    this.pages = new EmbeddedPages(browser, () => this.screen, report)
    this.screen = new Screen(
      { width: 412, height: 915 },
      (node, name, args) => {
        if (name === 'injectJavaScript') void this.pages.run(node, String(args[0]))
      },
      () => {
        this.changes += 1
        if (!this.isOff) this.pages.follow(this.screen.nodes)
      },
    )
    this.network = createNetwork(context, emit)
    const systemModule = createSystemModules(this.screen, this.network, report)
    Object.assign(world, {
      ...{ atob, btoa, clearInterval, clearTimeout, queueMicrotask, TextEncoder },
      setInterval: (work: Work, ms: number, ...args: unknown[]) => setInterval(whileOn(work), ms, ...args),
      setTimeout: (work: Work, ms: number, ...args: unknown[]) => setTimeout(whileOn(work), ms, ...args),
      global: world,
      RN$Bridgeless: true,
      RN$registerCallableModule: (name: keyof CallableModules, get: never) => {
        callable[name] = get
      },
      __turboModuleProxy: systemModule,
      nativeModuleProxy: new Proxy({}, { get: (_, name) => systemModule(String(name)) }),
      nativeFabricUIManager: this.screen.manager,
      nativeLoggingHook: (message: string, level: number) => {
        if (level > 2) report(message)
      },
      nativePerformanceNow: () => performance.now(),
      nativeRuntimeScheduler: createScheduler(),
      requestAnimationFrame: (draw: (at: number) => void) => setTimeout(() => draw(performance.now()), 16),
      cancelAnimationFrame: clearTimeout,
      // By this the animation libraries know that nobody draws their frames.
      jest: {},
      matchMedia: () => ({ matches: false, addEventListener: () => undefined }),
      expo: {
        EventEmitter,
        NativeModule: SharedObject,
        SharedObject,
        SharedRef: SharedObject,
        getViewConfig: () => ({ validAttributes: {}, directEventTypes: {} }),
        modules: createExpoModules(context, this.network),
      },
    })
    runInContext(program, inside, { filename: 'app.js' })
    callable.AppRegistry().runApplication('main', { rootTag: 1, initialProps: {} })
  }

  /** All texts on the screen, for a look at what went wrong. */
  get text(): string {
    return this.screen.nodes
      .filter(({ viewName }) => viewName === 'RCTText')
      .map(textOf)
      .join('\n')
  }

  /** The view with this test id, label or text, as soon as it stands still on the screen. */
  async see(what: string | RegExp): Promise<ViewNode> {
    const isIt = (text: unknown) =>
      typeof text === 'string' && (what instanceof RegExp ? what.test(text) : text === what)
    const giveUpAt = performance.now() + PATIENCE_MS
    for (;;) {
      const before = this.changes
      const found = this.screen.nodes.findLast(
        (node) =>
          (isIt(node.props.testID) ||
            isIt(node.props.accessibilityLabel) ||
            (node.viewName === 'RCTText' && isIt(textOf(node)))) &&
          this.screen.frameOf(node).width > 0,
      )
      await new Promise((resolve) => setTimeout(resolve, TAP_MS))
      if (found && this.changes === before) return found
      if (performance.now() > giveUpAt) {
        throw new Error(`The phone does not show ${what}:\n${this.text}\n${this.problems.join('\n')}`)
      }
    }
  }

  async tap(what: string | RegExp): Promise<void> {
    const node = await this.see(what)
    const { left, top, width, height } = this.screen.frameOf(node)
    const place = { locationX: width / 2, locationY: height / 2, pageX: left + width / 2, pageY: top + height / 2 }
    const touch = () => ({ identifier: 0, target: node.tag, force: 1, timestamp: performance.now(), ...place })
    const finger = touch()
    this.screen.send(node, 'topTouchStart', { ...finger, touches: [finger], changedTouches: [finger] })
    await new Promise((resolve) => setTimeout(resolve, TAP_MS))
    const lifted = touch()
    this.screen.send(node, 'topTouchEnd', { ...lifted, touches: [], changedTouches: [lifted] })
  }

  async fill(field: string, text: string): Promise<void> {
    this.screen.send(await this.see(field), 'topChange', { text, eventCount: this.changes })
  }

  /** The page that stands in the named view. */
  async page(view: string): Promise<Page> {
    return this.pages.within(await this.see(view))
  }

  async end(): Promise<void> {
    this.isOff = true
    this.network.end()
    await this.pages.end()
  }
}

function createScheduler() {
  const run = (task: { work: ((late: boolean) => unknown) | null }) => {
    const work = task.work
    task.work = null
    const rest = work?.(false)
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
