/*
 * Keeps a browser page for each web view in the app's view tree. `follow` compares the views with
 * the map by tag, opens what is new and closes what has gone. `open` serves the view's own HTML
 * and wires it up: messages from the page go to the screen as view events, and touches and focus
 * go to the keyboard. The map holds promises, so `within` and `run` can be called while a page
 * still loads and wait for it.
 */
import type { Browser, Page } from '@playwright/test'
import type { Keyboard } from './keyboard'
import type { Screen } from './screen'
import { everyNode, type ViewNode } from './view-tree'

interface Source {
  html?: string
  baseUrl?: string
}
const LOADED = { title: '', loading: false, canGoBack: false, canGoForward: false, lockIdentifier: 0 }

/** The pages inside the app, such as the text field of the composer: each in a tab of a real browser. */
export class EmbeddedPages {
  private readonly browser: Browser
  /**
   * Asked for at each use, so an event goes to the screen of that moment.
   */
  private readonly screen: () => Screen
  private readonly keyboard: Keyboard
  private readonly report: (problem: string) => void
  /**
   * The promise is stored before the page has loaded, so another `follow` in the meantime finds
   * the tag and opens no second page.
   */
  private readonly pages = new Map<number, Promise<Page>>()

  constructor(browser: Browser, screen: () => Screen, keyboard: Keyboard, report: (problem: string) => void) {
    this.browser = browser
    this.screen = screen
    this.keyboard = keyboard
    this.report = report
  }

  /** The page that stands in this view. */
  async within(node: ViewNode): Promise<Page> {
    // The node may only wrap the web view, so those beneath it are tried too; the first with a
    // page wins.
    for (const { tag } of everyNode([node])) {
      const page = this.pages.get(tag)
      if (page) return page
    }
    throw new Error(`No page in ${node.props.testID ?? node.viewName}`)
  }

  /** Opens the pages that have come and closes those that have gone. */
  follow(nodes: readonly ViewNode[]): void {
    const views = nodes.filter(({ viewName }) => viewName === 'RNCWebView')
    const present = new Set(views.map(({ tag }) => tag))
    for (const view of views) if (!this.pages.has(view.tag)) this.pages.set(view.tag, this.open(view))
    for (const [tag, page] of this.pages) {
      if (present.has(tag)) continue
      // Removed at once, while the closing waits until the page has finished opening.
      this.pages.delete(tag)
      void page.then((open) => open.close()).catch(() => undefined)
    }
  }

  async run(node: ViewNode, script: string): Promise<void> {
    // A page that has just been closed needs no more orders.
    await (await this.pages.get(node.tag))?.evaluate(script).catch(() => undefined)
  }

  async end(): Promise<void> {
    const open = [...this.pages.values()]
    this.pages.clear()
    // A page that failed to open or close doesn't keep the others from being closed.
    await Promise.allSettled(open.map(async (page) => (await page).close()))
  }

  private async open(view: ViewNode): Promise<Page> {
    const { html = '', baseUrl } = (view.props.newSource ?? {}) as Source
    const page = await this.browser.newPage({ viewport: { width: 360, height: 300 } })
    page.on('pageerror', ({ message }) => this.report(`A page failed: ${message}`))
    // A base that isn't a web address gets a made-up one, since the page needs an address to
    // navigate to. The route below answers it without a network.
    const url = baseUrl?.startsWith('http') ? baseUrl : 'https://page.invalid/'
    const tell = (data: string) => this.screen().send(view, 'topMessage', { data, url, ...LOADED })
    // The functions, scripts and route are all set before `goto`; the page's own scripts could
    // otherwise run without them.
    await page.exposeFunction('tellApp', tell)
    // A finger on the page gives its view the phone's focus. A script in the page can't.
    await page.exposeFunction('tellPhone', (event: string, isText: boolean) => {
      // `focusout` takes the second branch and gives false, whatever the element was.
      if (event === 'pointerdown') this.keyboard.focus(view)
      else this.keyboard.setPageWritable(view, event === 'focusin' && isText)
    })
    // Playwright sends this function to the page as text, so it can't use variables from outside.
    // `focusin` and `focusout` bubble up to the document; `focus` and `blur` don't.
    await page.addInitScript(() => {
      for (const event of ['pointerdown', 'focusin', 'focusout'])
        document.addEventListener(event, ({ target }) => {
          const isText = target instanceof HTMLElement && (target.isContentEditable || 'value' in target)
          void (window as unknown as { tellPhone(event: string, isText: boolean): void }).tellPhone(event, isText)
        })
    })
    await page.addInitScript('window.ReactNativeWebView = { postMessage: (text) => void tellApp(String(text)) }')
    await page.addInitScript(String(view.props.injectedJavaScriptBeforeContentLoaded ?? ''))
    // Each navigation gets the view's HTML and other requests are refused, so images or scripts
    // from elsewhere don't load.
    await page.route('**/*', (route) =>
      route.request().isNavigationRequest()
        ? route.fulfill({ contentType: 'text/html; charset=utf-8', body: html })
        : route.abort(),
    )
    await page.goto(url)
    // `goto` waits for the page's load event, so the app hears of the end of loading only after
    // it.
    this.screen().send(view, 'topLoadingFinish', { url, ...LOADED })
    return page
  }
}
