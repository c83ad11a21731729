import { parse } from 'es-module-lexer/minimal/js'
import { createDeferred } from '@/lib/deferred'
import { documentAddress, filePathOf } from './file-addresses'

/** Modules name each other by these: `blob:` addresses could not stand in for two that need each other. */
const nameOf = (path: string) => `file-module:/${encodeURI(path)}`
/** Loads a module that a program asks for while it runs. */
const LATE_IMPORT = '__importFile'

/** The module with the names of others in place of their addresses, and which ones it needs at once. */
export function withModuleNames(source: string, path: string): { text: string; needs: string[] } {
  const needs = new Set<string>()
  let text = ''
  let end = 0
  const put = (from: number, to: number, replacement: string) => {
    text += source.slice(end, from) + replacement
    end = to
  }
  const here = JSON.stringify(documentAddress(path))
  for (const { n: specifier, s, e, ss, se, d } of parse(source)[0]) {
    if (d === -2) put(ss, se, `({url:${here}})`)
    else if (d >= 0) put(ss, d, `${LATE_IMPORT}(${here})`)
    else {
      // A bare name is one that the page's own list explains.
      const file = specifier && /^(?:[./]|https?:)/.test(specifier) ? filePathOf(specifier, path) : null
      if (file === null) continue
      needs.add(file)
      put(s, e, nameOf(file))
    }
  }
  return { text: text + source.slice(end), needs: [...needs] }
}

/** Programs in modules, each read when another first needs it. */
export function createPageModules(read: (path: string) => Promise<Blob | null>) {
  const known = new Map<string, Promise<string | null>>()
  const unlisted = new Map<string, string>()
  let bareNames: Record<string, string> = {}

  const loading = new Set<Promise<unknown>>()

  async function prepare(source: string, path: string): Promise<string> {
    const { text, needs } = withModuleNames(source, path)
    await Promise.all(needs.map(addressOf))
    return text
  }
  async function load(path: string, made: (address: string) => void): Promise<string | null> {
    const file = await read(path)
    if (!file) return null
    const { text, needs } = withModuleNames(await file.text(), path)
    const address = URL.createObjectURL(new Blob([text], { type: 'text/javascript' }))
    unlisted.set(nameOf(path), address)
    made(address)
    await Promise.all(needs.map(addressOf))
    return address
  }
  function addressOf(path: string): Promise<string | null> {
    const before = known.get(path)
    if (before) return before
    // Known before what it needs is read: that may need it in turn.
    const address = createDeferred<string | null>()
    known.set(path, address.promise)
    const whole = load(path, address.resolve).catch(() => null)
    loading.add(whole)
    void whole.then((found) => {
      loading.delete(whole)
      address.resolve(found)
    })
    return whole
  }
  /** The module can start: whatever it needs has its address too. */
  async function loadWhole(path: string): Promise<string | null> {
    const address = await addressOf(path)
    while (loading.size > 0) await Promise.all(loading)
    list()
    return address
  }

  /** A list of the names that came since the last one; null when there are none. */
  function takeList(): string | null {
    if (unlisted.size === 0) return null
    const imports = Object.fromEntries(unlisted)
    unlisted.clear()
    return JSON.stringify({ imports })
  }
  function list(): void {
    const imports = takeList()
    if (!imports) return
    const script = document.createElement('script')
    script.type = 'importmap'
    script.textContent = imports
    document.head.append(script)
  }

  return {
    prepare,
    addressOf,
    loadWhole,
    takeList,
    /** The page's own list: short names for files of its folder. */
    async explain(listed: string, path: string): Promise<void> {
      const { imports = {} } = JSON.parse(listed) as { imports?: Record<string, string> }
      bareNames = imports
      for (const [name, address] of Object.entries(imports)) {
        const file = filePathOf(address, path)
        const found = file && (await addressOf(file))
        if (found) unlisted.set(name, found)
      }
    },
    lend(): void {
      Object.defineProperty(window, LATE_IMPORT, {
        configurable: true,
        value: (from: string) => async (specifier: unknown) => {
          const address = bareNames[String(specifier)] ?? String(specifier)
          const file = filePathOf(new URL(address, from).href, '')
          const found = file === null ? address : await loadWhole(file)
          if (!found) throw new TypeError(`Failed to fetch dynamically imported module: ${address}`)
          return import(/* @vite-ignore */ found)
        },
      })
    },
  }
}
export type PageModules = ReturnType<typeof createPageModules>
