/*
 * Runs inside the inner frame and shows one document of the folder at a time. `send` asks the page
 * around it for files, and `receive` hands the answers to `files`, or texts to
 * `hostPage.onmessage`. `show` reads a document, has `prepare` exchange its addresses and writes
 * the result over the current document; `follow` leads a tapped link back to `show` or reports it
 * outwards. `shown` holds the current path, against which relative addresses are resolved.
 */
import { documentAddress, filePathOf, type OwnAddresses, setOwnAddresses } from './file-addresses'
import { createPageFiles } from './page-files'
import type { PageAnswer, PageRequest } from './page-messages'
import { createPageModules } from './page-modules'
import { closeWaysOut, leadProgramsToFiles, lendStorage } from './page-surroundings'

/** Set by the page around this program. */
declare const PAGE: { entry: string; prelude: string; policy: string; own: OwnAddresses }
// Comes before any address is worked out, because `filePathOf` and `documentAddress` read these
// settings from their module's state.
setOwnAddresses(PAGE.own)

const send = (request: PageRequest) => parent.postMessage(JSON.stringify(request), '*')
const files = createPageFiles(send)
const modules = createPageModules(files.read)
let shown = PAGE.entry
/** For the page's own programs: texts to whoever shows the page, and back. */
const hostPage = {
  post: (text: unknown) => send({ type: 'message', text: String(text) }),
  onmessage: null as ((text: string) => void) | null,
}

/**
 * Registered for the capture phase before the page is written, and it stops the event, so the
 * page's own message listeners do not see file answers.
 */
function receive(event: MessageEvent): void {
  if (event.source !== parent || typeof event.data !== 'string') return
  event.stopImmediatePropagation()
  const answer = JSON.parse(event.data) as PageAnswer
  if (answer.type === 'message') hostPage.onmessage?.(answer.text)
  else files.receive(answer)
}

/** What blocks the first sight of a page is loaded before it; pictures and films follow. */
const LATER = 'img[src], source[src], video[src], audio[src], video[poster], track[src]'
const MARK = 'data-file-'
/** They would load what modules load in their own way, or ask the net. */
const IDLE_HINTS = 'base, link[rel~="preconnect"], link[rel~="dns-prefetch"], link[rel~="modulepreload"]'

async function prepare(html: string): Promise<{ text: string; later: number }> {
  const page = new DOMParser().parseFromString(html, 'text/html')
  const policy = page.createElement('meta')
  policy.httpEquiv = 'Content-Security-Policy'
  policy.content = PAGE.policy
  const base = page.createElement('base')
  base.href = documentAddress(shown)
  // Has to run before the new base goes in, since the selector matches any base.
  for (const other of page.querySelectorAll(IDLE_HINTS)) other.remove()
  // The policy stands first because one in a meta element governs only what follows it. The base
  // comes before anything with a relative address, and the prelude before the page's own scripts.
  page.head.prepend(policy, base)
  if (PAGE.prelude) {
    const prelude = page.createElement('script')
    prelude.textContent = PAGE.prelude
    base.after(prelude)
  }

  const replace = async (element: Element, name: string) => {
    const path = filePathOf(element.getAttribute(name) ?? '', shown)
    const address = path && (await files.addressOf(path))
    if (address) element.setAttribute(name, address)
  }
  const later = page.querySelectorAll(LATER)
  for (const element of later)
    for (const name of ['src', 'poster']) {
      const address = element.getAttribute(name)
      // An address that stays is set aside under the mark, so that writing the document does not
      // load it: `src="pic.png"` becomes `data-file-src="pic.png"`, and `show` puts it back
      // afterwards.
      if (!address || filePathOf(address, shown) === null || /^(?:data|blob):/i.test(address)) continue
      element.removeAttribute(name)
      element.setAttribute(MARK + name, address)
    }
  await Promise.all([
    ...[...page.querySelectorAll('link[href]')].map((link) => replace(link, 'href')),
    ...[...page.querySelectorAll('script[src]:not([type="module"])')].map((script) => replace(script, 'src')),
    prepareModules(page),
    ...[...page.querySelectorAll('style')].map(async (style) => {
      style.textContent = await files.cssOf(style.textContent ?? '', shown)
    }),
    ...[...page.querySelectorAll('[style*="url("]')].map(async (element) => {
      element.setAttribute('style', await files.cssOf(element.getAttribute('style') ?? '', shown))
    }),
  ])
  return { text: `<!doctype html>${page.documentElement.outerHTML}`, later: later.length }
}

async function prepareModules(page: Document): Promise<void> {
  const listed = page.querySelector('script[type="importmap"]')
  // A map that cannot be read is passed over, and the modules are prepared without it.
  if (listed) await modules.explain(listed.textContent ?? '', shown).catch(() => undefined)
  const programs = [...page.querySelectorAll('script[type="module"]')]
  await Promise.all(
    programs.map(async (script) => {
      const path = filePathOf(script.getAttribute('src') ?? '', shown)
      if (!script.hasAttribute('src')) script.textContent = await modules.prepare(script.textContent ?? '', shown)
      else if (path !== null) script.setAttribute('src', (await modules.addressOf(path)) ?? '')
    }),
  )
  // The list is taken only once all programs above are prepared. It goes right after the base,
  // ahead of the prelude and of every module script, because an import map has to be known before
  // the modules that rely on it are resolved.
  const list = listed ?? page.createElement('script')
  list.setAttribute('type', 'importmap')
  list.textContent = modules.takeList() ?? '{}'
  page.head.querySelector('base')?.after(list)
}

async function show(path: string): Promise<void> {
  const file = await files.read(path)
  if (!file) return send({ type: 'failed' })
  // Set before `prepare`, which resolves the addresses of the new document against it. When the
  // file is missing, `shown` keeps the old path and the old document stays.
  shown = path
  const { text } = await prepare(await file.text())
  document.open()
  // Opening a document takes away every listener of its window.
  listen()
  document.write(text)
  document.close()
  for (const name of ['src', 'poster'])
    for (const element of document.querySelectorAll(`[${MARK}${name}]`)) {
      const address = element.getAttribute(MARK + name) as string
      element.removeAttribute(MARK + name)
      Object.assign(element, { [name]: address })
    }
  send({ type: 'shown' })
}

/**
 * Listens in the bubbling phase, so a page's handler on the link runs first and can keep the tap
 * for itself. With `a.html` shown, `#top` means the same file and only scrolls, `b.html#top` shows
 * the other file and then scrolls, and an address outside the folder is sent out in full as a
 * `link` request.
 */
function follow(event: MouseEvent): void {
  const link = (event.target as Element | null)?.closest?.('a[href], area[href]')
  const address = link?.getAttribute('href')
  if (event.defaultPrevented || !address || /^javascript:/i.test(address)) return
  event.preventDefault()
  const path = filePathOf(address, shown)
  const place = address.includes('#') ? decodeURIComponent(address.slice(address.indexOf('#') + 1)) : ''
  const scroll = () => document.getElementById(place)?.scrollIntoView()
  if (path === shown) scroll()
  else if (path !== null) void show(path).then(scroll)
  else send({ type: 'link', url: new URL(address, documentAddress(shown)).href })
}

function listen(): void {
  addEventListener('message', receive, true)
  addEventListener('click', follow)
}

// All of this is in place before `show` writes the first document, so its programs find it from
// their first line. It need not be repeated for later documents, as `document.open` keeps the
// window and drops only its listeners.
closeWaysOut()
lendStorage()
leadProgramsToFiles(files, modules, () => shown)
modules.lend()
// A property defined this way cannot be reassigned: a page may set `hostPage.onmessage`, but not
// put another object in place of `hostPage`.
Object.defineProperty(window, 'hostPage', { value: hostPage })
listen()
void show(PAGE.entry)
