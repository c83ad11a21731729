import type { Browser, Page } from '@playwright/test'
import type { UpdateServerAddress } from 'sandbox/control'
import { SANDBOX_ORIGIN } from 'tamber-shared/secure-url'
import { AppProcess } from './app-process'
import { EventEmitter, SharedObject } from './context'
import { Dialogs } from './dialogs'
import { EmbeddedPages } from './embedded-pages'
import { createExpoModules, type OutsideApp, viewConfigOf } from './expo-modules'
import { Keyboard } from './keyboard'
import type { Size } from './layout'
import { createNetwork } from './network'
import { type PhoneFile, Pickers } from './pickers'
import { Pictures } from './pictures'
import { Screen } from './screen'
import { createSystemModules, pixelsOf } from './system-modules'
import { Tray } from './tray'
import { Updates } from './updates'
import { everyNode, type Frame, isModal, isScrollView, isStretch, isText, textOf, type ViewNode } from './view-tree'

/** As the program was built to know it. */
const UPDATE_SERVER = 'https://localhost:4790'
const PATIENCE_MS = 15_000
const USUAL_SIZE = { width: 412, height: 915 }
const TAP_MS = 50
const HOLD_MS = 600
const pause = (ms = TAP_MS) => new Promise((resolve) => setTimeout(resolve, ms))

export interface PhoneOptions {
  program: string
  browser: Browser
  /** Of the sandbox. */
  origin: string
  /** Where the app's storage lies. Another phone finds there what this one has stored. */
  folder: string
  /** The app is opened by it. */
  link?: string
  /** The app is opened by a tap on the notification with this title, which an earlier run has left. */
  notification?: string
  size?: Size
  /** Brings new packages and scripts. */
  updates?: UpdateServerAddress
}

/**
 * A phone made of Node: it runs the program that is built for Android, lays its views out as a phone does, and gives it
 * storage, network, pages, a keyboard and pickers. It draws no pictures, and of gestures it has taps and scrolling.
 */
export class Phone {
  /** What went wrong inside the app. */
  readonly problems: string[] = []
  /** False once Back has led out of the app. */
  isAppOpen = true
  readonly keyboard: Keyboard
  readonly dialogs = new Dialogs()
  readonly tray: Tray
  readonly updates: Updates
  readonly outside: OutsideApp = {
    clipboard: '',
    shared: [],
    browse: (url) => {
      this.tab = this.browse(url)
    },
  }
  private readonly app = new AppProcess()
  private readonly screen: Screen
  private readonly pages: EmbeddedPages
  private readonly network: ReturnType<typeof createNetwork>
  private readonly pickers: Pickers
  private readonly browser: Browser
  private tab: Promise<Page> | null = null
  private readonly reach: (url: string) => string
  private changes = 0
  private isInFront = true

  constructor({ program, browser, origin, folder, link, notification, size = USUAL_SIZE, updates }: PhoneOptions) {
    const { app } = this
    this.browser = browser
    const report = (problem: string) => {
      if (!app.hasEnded) this.problems.push(problem)
    }
    this.reach = (url) =>
      url
        .replace(UPDATE_SERVER, updates?.origin ?? UPDATE_SERVER)
        .replace(SANDBOX_ORIGIN, origin)
        .replace(SANDBOX_ORIGIN.replace('http', 'ws'), origin.replace('http', 'ws'))
    const context = {
      SharedObject,
      AppError: app.AppError,
      toAppBytes: app.toAppBytes,
      folder,
      hasEnded: () => app.hasEnded,
      reach: this.reach,
      certificate: updates?.certificate ?? null,
    }
    this.keyboard = new Keyboard(() => this.screen, app.emit)
    this.pages = new EmbeddedPages(browser, () => this.screen, this.keyboard, report)
    const pictures = new Pictures(() => this.screen)
    this.screen = new Screen(
      size,
      (node, name, args) => {
        if (name === 'injectJavaScript') void this.pages.run(node, String(args[0]))
        else if (name === 'focus' || name === 'requestFocus') this.keyboard.focus(node)
        else if (name === 'blur') this.keyboard.blur(node)
      },
      () => {
        this.changes += 1
        if (app.hasEnded) return
        this.pages.follow(this.screen.nodes)
        this.keyboard.follow(this.screen.nodes)
        pictures.follow(this.screen.nodes)
      },
      report,
    )
    this.network = createNetwork(context, app.emit)
    this.pickers = new Pickers(context, (isCovered) => this.setInFront(!isCovered))
    this.tray = new Tray(folder, () => this.isInFront && !app.hasEnded)
    if (notification) this.tray.open(this.tray.take(notification))
    this.updates = new Updates(folder, updates ? UPDATE_SERVER : null, (url, init) =>
      this.network.upload(url, { method: 'GET', ...init }),
    )
    this.network.onRequest = (url, headers) => {
      if (url.endsWith('.apk'))
        this.updates.downloads.push(Number(/bytes=(\d+)/.exec(headers.get('range') ?? '')?.[1] ?? 0))
    }
    const modules = createExpoModules(
      context,
      this.network,
      { ...this.pickers.modules, ...this.tray.modules, ...this.updates.modules },
      this.outside,
      updates ? `${updates.origin}/mobile/android/release.json` : '',
    )
    this.tray.connect(modules)
    const systemModule = createSystemModules(this.screen, this.network, {
      report,
      link: link ?? null,
      dialogs: this.dialogs,
      leave: () => {
        this.isAppOpen = false
      },
    })
    const startApp = (system: object) => {
      try {
        app.start(this.updates.choose(program), system)
      } catch (error) {
        // The system ends an app whose scripts fail, and takes others the next time.
        if (this.updates.runsEmbedded) throw error
        this.updates.noteFailedStart()
        this.isAppOpen = false
        app.end()
      }
    }
    startApp({
      __turboModuleProxy: systemModule,
      nativeModuleProxy: new Proxy({}, { get: (_, name) => systemModule(String(name)) }),
      nativeFabricUIManager: this.screen.manager,
      nativeLoggingHook: (message: string, level: number) => {
        if (level > 2) report(message)
      },
      expo: {
        EventEmitter,
        NativeModule: SharedObject,
        SharedObject,
        SharedRef: SharedObject,
        getViewConfig: viewConfigOf,
        modules,
      },
    })
  }

  /** All texts on the screen, for a look at what went wrong. */
  get text(): string {
    return this.screen.visible
      .filter(({ viewName }) => viewName === 'RCTText')
      .map(textOf)
      .join('\n')
  }

  /** The view with this test id, label or text, as soon as it stands still on the screen. */
  async see(what: string | RegExp): Promise<ViewNode> {
    const giveUpAt = performance.now() + PATIENCE_MS
    for (;;) {
      const before = this.changes
      const found = this.find(what)
      await pause()
      if (found && this.changes === before) return found
      if (performance.now() > giveUpAt) this.fail(`The phone does not show ${what}`)
    }
  }

  async seeNo(what: string | RegExp): Promise<void> {
    await this.until(() => !this.find(what), `The phone still shows ${what}`)
  }

  async frame(what: string | RegExp): Promise<Frame> {
    return this.screen.frameOf(await this.see(what))
  }

  async tap(what: string | RegExp): Promise<void> {
    await this.touch(what, TAP_MS)
  }

  /** Until the menu of what is held opens. */
  async hold(what: string | RegExp): Promise<void> {
    await this.touch(what, HOLD_MS)
  }

  private async touch(what: string | RegExp, ms: number): Promise<void> {
    const node = await this.uncover(what)
    const { left, top, width, height } = this.screen.frameOf(node)
    const place = { locationX: width / 2, locationY: height / 2, pageX: left + width / 2, pageY: top + height / 2 }
    const touched = (isStretch(node) ? null : this.screen.viewAt(place.pageX, place.pageY)) ?? node
    const touch = () => ({ identifier: 0, target: touched.tag, force: 1, timestamp: performance.now(), ...place })
    const finger = touch()
    this.screen.send(touched, 'topTouchStart', { ...finger, touches: [finger], changedTouches: [finger] })
    await pause(ms)
    const lifted = touch()
    this.screen.send(touched, 'topTouchEnd', { ...lifted, touches: [], changedTouches: [lifted] })
    if (touched.viewName === 'AndroidTextInput') this.keyboard.focus(touched)
  }

  async fill(field: string, text: string): Promise<void> {
    await this.tap(field)
    this.screen.send(await this.see(field), 'topChange', { text, eventCount: this.changes })
  }

  /** Answers a question of the system's own kind. */
  async answer(label: string): Promise<void> {
    await this.until(() => this.dialogs.press(label), `No question has the answer ${label}`)
  }

  /** Moves what scrolls in this view, as a finger does that is lifted at the end. */
  async scroll(view: string, by: { x?: number; y?: number }): Promise<void> {
    const area = [...everyNode([await this.see(view)])].find(isScrollView)
    if (!area) throw new Error(`Nothing scrolls in ${view}`)
    await this.screen.drag(area, { x: by.x ?? 0, y: by.y ?? 0 })
  }

  /** The page that stands in the named view. */
  async page(view: string): Promise<Page> {
    return this.pages.within(await this.see(view))
  }

  /** The system's own button or gesture. */
  pressBack(): void {
    const modal = this.screen.nodes.findLast(isModal)
    if (this.dialogs.text) this.dialogs.goBack()
    else if (this.keyboard.isUp) this.keyboard.hide()
    else if (modal) this.screen.send(modal, 'topRequestClose', {})
    else this.app.emit('hardwareBackPress', null)
  }

  /** From upright to lying, and back. */
  turn(): void {
    this.screen.turn()
    this.app.emit('didUpdateDimensions', pixelsOf(this.screen.size))
    this.keyboard.fit()
  }

  /** Another app comes in front of this one, or goes. */
  setInFront(isInFront: boolean): void {
    this.isInFront = isInFront
    if (isInFront) this.app.rest(false)
    this.app.emit('appStateDidChange', { app_state: isInFront ? 'active' : 'background' })
    if (!isInFront) this.app.rest(true)
  }

  /** A link in another app that this one opens. */
  openLink(url: string): void {
    this.setInFront(false)
    this.app.emit('url', { url })
    this.setInFront(true)
  }

  /** Taps the notification with this title. */
  openNotification(title: string): void {
    const event = this.tray.take(title)
    this.setInFront(true)
    this.tray.open(event)
  }

  /** What the system's browser shows, as soon as the app has opened it. */
  async browserPage(): Promise<Page> {
    return this.until(() => this.tab, 'The app has not opened the browser')
  }

  /** The system's browser, opened by the app. It goes when a page leads back to the app. */
  private async browse(url: string): Promise<Page> {
    this.setInFront(false)
    const page = await this.browser.newPage()
    page.on('response', (answer) => {
      const next = answer.headers().location
      if (!next?.startsWith('zephyn:')) return
      void page.close()
      this.openLink(next)
    })
    await page.goto(this.reach(url))
    return page
  }

  /** Answers the picker for photos or files that the app has opened. */
  async choose(files: readonly PhoneFile[]): Promise<void> {
    const pick = await this.until(() => this.pickers.choose, 'The app has opened no picker')
    pick(files)
  }

  /** The system ends the app, whatever it is doing. */
  async end(): Promise<void> {
    this.app.end()
    this.network.end()
    await this.pages.end()
  }

  private async until<Found>(look: () => Found | null | false, complaint: string): Promise<Found> {
    const giveUpAt = performance.now() + PATIENCE_MS
    for (;;) {
      const found = look()
      if (found) return found
      await pause()
      if (performance.now() > giveUpAt) this.fail(complaint)
    }
  }

  private find(what: string | RegExp): ViewNode | undefined {
    const isIt = (text: unknown) =>
      typeof text === 'string' && (what instanceof RegExp ? what.test(text) : text === what)
    return this.screen.visible.findLast(
      (node) =>
        (isIt(node.props.testID) || isIt(node.props.accessibilityLabel) || (isText(node) && isIt(textOf(node)))) &&
        this.screen.frameOf(node).width > 0,
    )
  }

  /** Scrolls to the view as a person does. Fails when a finger can't get at it even then. */
  private async uncover(what: string | RegExp): Promise<ViewNode> {
    const giveUpAt = performance.now() + PATIENCE_MS
    for (;;) {
      const node = await this.see(what)
      const { left, top, width, height } = this.screen.frameOf(node)
      const [x, y] = [left + width / 2, top + height / 2]
      const touched = this.screen.viewAt(x, y)
      const { tag: wanted } = this.screen.touchableOf(node)
      const isFree = touched && [...this.screen.ancestorsOf(touched)].some(({ tag }) => tag === wanted)
      if (isFree && y < this.keyboard.top) return node
      if (performance.now() > giveUpAt) {
        const above =
          y >= this.keyboard.top ? 'the keyboard' : (touched?.props.testID ?? touched?.viewName ?? 'nothing')
        this.fail(`${what} can't be touched at ${Math.round(x)}, ${Math.round(y)}: there is ${above}`)
      }
      const area = [...this.screen.ancestorsOf(node)].find(isScrollView)
      if (area) this.screen.reveal(area, node)
    }
  }

  private fail(reason: string): never {
    throw new Error(`${reason}:\n${this.text}\n${this.problems.join('\n')}`)
  }
}
