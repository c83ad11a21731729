import { filePathOf } from './file-addresses'
import type { PageFiles } from './page-files'
import type { PageModules } from './page-modules'

/** The ways in which programs load files, each led to the files of the folder. `document` is the page that is shown. */
export function leadProgramsToFiles(files: PageFiles, modules: PageModules, document: () => string): void {
  const pathOf = (address: unknown) => filePathOf(String(address), document())

  const browserFetch = window.fetch.bind(window)
  window.fetch = async (input, init) => {
    const path = pathOf(input instanceof Request ? input.url : input)
    if (path === null) return browserFetch(input, init)
    const file = await files.read(path)
    return file
      ? new Response(file, { headers: { 'content-type': file.type } })
      : new Response(null, { status: 404, statusText: 'Not Found' })
  }

  const { open, send, setRequestHeader } = XMLHttpRequest.prototype
  const asked = new WeakMap<XMLHttpRequest, string>()
  XMLHttpRequest.prototype.open = function (this: XMLHttpRequest, method: string, address: string | URL) {
    const path = pathOf(address)
    if (path === null) return open.call(this, method, String(address), true)
    asked.set(this, path)
  } as typeof open
  XMLHttpRequest.prototype.setRequestHeader = function (name, value) {
    if (!asked.has(this)) setRequestHeader.call(this, name, value)
  }
  XMLHttpRequest.prototype.send = function (body) {
    const path = asked.get(this)
    if (path === undefined) return send.call(this, body)
    const { responseType, timeout } = this
    void files.addressOf(path).then((address) => {
      // Of a file that is not there nothing can be loaded: the request fails as it would on the net.
      open.call(this, 'GET', address ?? 'blob:null/missing', true)
      Object.assign(this, { responseType, timeout })
      send.call(this)
    })
  }

  for (const [type, names] of LOADING) {
    for (const name of names) {
      const property = Object.getOwnPropertyDescriptor(type.prototype, name)
      if (!property?.set) continue
      const { set } = property
      Object.defineProperty(type.prototype, name, {
        ...property,
        set(this: Element, address: string) {
          const path = /^(?:blob|data|about):/i.test(String(address)) ? null : pathOf(address)
          if (path === null) return set.call(this, address)
          const isModule = this instanceof HTMLScriptElement && this.type === 'module'
          void (isModule ? modules.loadWhole(path) : files.addressOf(path)).then((found) => {
            if (found) set.call(this, found)
            else this.dispatchEvent(new Event('error'))
          })
        },
      })
    }
  }
  const { setAttribute } = Element.prototype
  Element.prototype.setAttribute = function (name, value) {
    const isLoading = LOADING.some(([type, names]) => this instanceof type && names.includes(name.toLowerCase()))
    if (isLoading) Object.assign(this, { [name.toLowerCase()]: value })
    else setAttribute.call(this, name, value)
  }
}

const LOADING: [type: { new (): Element; prototype: Element }, properties: string[]][] = [
  [HTMLImageElement, ['src']],
  [HTMLScriptElement, ['src']],
  [HTMLLinkElement, ['href']],
  [HTMLSourceElement, ['src']],
  [HTMLMediaElement, ['src']],
  [HTMLVideoElement, ['poster']],
  [HTMLTrackElement, ['src']],
]

/** Pages often keep small things. Without an origin they have no place for them, and would stop at the first try. */
export function lendStorage(): void {
  for (const name of ['localStorage', 'sessionStorage']) {
    const texts = new Map<string, string>()
    const storage = {
      getItem: (key: string) => texts.get(String(key)) ?? null,
      setItem: (key: string, text: string) => void texts.set(String(key), String(text)),
      removeItem: (key: string) => void texts.delete(String(key)),
      clear: () => texts.clear(),
      key: (at: number) => [...texts.keys()][at] ?? null,
      get length() {
        return texts.size
      },
    }
    Object.defineProperty(window, name, { value: storage, configurable: true })
  }
  history.pushState = () => undefined
  history.replaceState = () => undefined
}

const GONE = { value: undefined, writable: false, configurable: false }

/** Ways out that no policy of a page closes, and the phone's camera and microphone. */
export function closeWaysOut(): void {
  const take = (owner: object | undefined, names: string[]) => {
    for (const name of names) {
      try {
        if (owner) Object.defineProperty(owner, name, GONE)
      } catch {
        // It was never there, or is gone already.
      }
    }
  }
  const cameras = ['mediaDevices', 'getUserMedia', 'webkitGetUserMedia', 'mozGetUserMedia']
  take(navigator, cameras)
  take(Navigator.prototype, cameras)
  take(window, ['RTCPeerConnection', 'webkitRTCPeerConnection', 'RTCDataChannel', 'open'])
  // A frame inside would bring all of them back.
  for (const type of [HTMLIFrameElement, HTMLObjectElement, HTMLEmbedElement])
    for (const name of ['contentWindow', 'contentDocument'])
      try {
        Object.defineProperty(type.prototype, name, { get: () => null, configurable: false })
      } catch {
        // As above.
      }
}
