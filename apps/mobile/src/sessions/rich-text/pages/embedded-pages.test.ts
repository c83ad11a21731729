/*
 * Runs the page builders and their helpers outside a browser and looks at the strings, verdicts
 * and numbers they return. The library loader is the one generated program that is executed, with
 * a plain object as its `window`. The remaining tests cover the addresses a page may open, the
 * room a keyboard leaves, and the selections that turn into a quote.
 */
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { expect, test, vi } from 'vitest'
import { KATEX_SCRIPT } from '../libraries/katex.generated'
import { MERMAID_SCRIPT } from '../libraries/mermaid.generated'
import { browserViewport } from './browser-viewport'
import { loaderJs } from './library-loader'
import { buildMathWebViewHtml } from './math-page'
import { interceptHtmlNavigation, interceptSnapshotNavigation } from './page-navigation'
import { handleSelectionQuoteMenuAction } from './selection-quotes'

test('the libraries that pages carry are the installed ones', () => {
  // A mismatch reports one boolean instead of a diff of two whole libraries.
  const installed = (file: string) => readFileSync(createRequire(import.meta.url).resolve(file), 'utf8')
  expect(KATEX_SCRIPT === installed('katex/dist/katex.min.js')).toBe(true)
  expect(MERMAID_SCRIPT === installed('mermaid/dist/mermaid.min.js')).toBe(true)
})

test('no text ends the script of a formula, and no colour a rule', () => {
  const page = buildMathWebViewHtml(
    '</script>\u2028',
    { background: ' #123 ', textPrimary: 'red', textSecondary: 'red}*{x:url(a)' },
    '<b></script>',
  )
  // Two parts mean a single closing tag, the page's own, although the formula and the cached
  // markup each contain one.
  expect(page.split('</script>')).toHaveLength(2)
  // A named colour and a text that closes the rule both fail `pageColor`, so the light palette
  // stands in for them.
  expect(page).not.toMatch(/\u2028|url\(a\)|color: red/)
  expect(page).toContain('background: #123;')
  // A blank formula trims to nothing, and the page is then built without any typesetting code.
  expect(buildMathWebViewHtml(' ')).not.toContain('katex.render')
})

test.each([
  ['defines itself', 'window.lib = 1', 'ran()', ['ran']],
  ['is missing', '', 'ran()', ['failed']],
  ['fails', 'window.lib = 1', 'throw 1', ['failed']],
])('when a library %s', (_, elements, code, calls) => {
  vi.useFakeTimers()
  const told: string[] = []
  // The fallback throws after it was recorded; the loader has to swallow that as well.
  const program = loaderJs({ name: 'lib', timeoutMs: 10, elements }, code, 'failed(); throw 2')
  // `window` is a parameter here, so `window.lib = 1` defines the library on the empty object and
  // touches no global.
  new Function('window', 'ran', 'failed', program)(
    {},
    () => told.push('ran'),
    () => told.push('failed'),
  )
  // Runs whatever is still pending: a load timer left uncleared would add a 'failed' to the list.
  vi.runAllTimers()
  vi.useRealTimers()
  expect(told).toEqual(calls)
})

test('a page of the app loads itself and nothing else', () => {
  // The empty and the plain blank address pass until the page is loaded, the anchor passes before
  // and after, and the web address never does.
  const loads = (isLoaded: boolean) =>
    ['', 'about:blank', 'ABOUT:blank#a', 'https://a.b'].map((url) => interceptHtmlNavigation({ url }, isLoaded))
  expect([loads(false), loads(true)]).toEqual([
    [true, true, true, false],
    [false, false, true, false],
  ])
})

// Without browsing, the page itself and the listed paths pass, compared after decoding. With
// browsing, folders and HTML names in either case pass too, but `a%2F..%2Fb.html` decodes to a
// path with the segment `..` and is refused, as are an encoded backslash and a broken escape.
test.each([
  ['x/page.html', false, true],
  ['x/other%20page', false, true],
  ['x/else.html', false, false],
  ['x/else.HTML', true, true],
  ['folder/', true, true],
  ['a.png', true, false],
  ['.git/a.html', true, false],
  ['a%2F..%2Fb.html', true, false],
  ['a%5Cb.html', true, false],
  ['%E0.html', true, false],
])('a snapshot leads to %s (browsing: %s): %s', (path, isBrowsing, isAllowed) => {
  const document = 'https://snap.local/x/page.html'
  expect(interceptSnapshotNavigation(`https://snap.local/${path}`, document, ['/x/other page'], isBrowsing)).toBe(
    isAllowed,
  )
  // Another port makes another host, and a user name in the address is refused, even while
  // browsing.
  expect(interceptSnapshotNavigation(`https://snap.local:8/${path}`, document, [], true)).toBe(false)
  expect(interceptSnapshotNavigation(`https://me@snap.local/${path}`, document, [], true)).toBe(false)
})

test('a keyboard takes only what it covers', () => {
  const frame = { x: 0, y: 100, width: 400, height: 600 }
  const insets = { top: -5, bottom: 34, left: 0, right: 900 }
  // The frame reaches from 100 to 700, so a keyboard at 700 covers nothing and the inset of 34
  // stays, while one at 400 covers 700 - 400 = 300.
  const below = (y: number) => browserViewport(frame, insets, { x: 0, y, width: 400, height: 300 })
  expect([below(700).insets.bottom, below(400).insets.bottom]).toEqual([34, 300])
  // Odd insets are brought into range: -5 becomes 0 and 900 becomes the frame's width of 400,
  // which leaves no width at all.
  expect(below(400)).toMatchObject({
    controls: { top: 0, bottom: 34, right: 400 },
    availableWidth: 0,
    availableHeight: 300,
  })
})

test('a selection becomes a quote', () => {
  const handlers = { commitQuote: vi.fn() }
  // Joined, the parts read 'a bc': 1 to 99 is cut to ' bc', 1 to 2 is a lone blank and 2 to 2 is
  // empty, so just the first is committed.
  for (const [start, end] of [
    [1, 99],
    [1, 2],
    [2, 2],
  ] as const)
    handleSelectionQuoteMenuAction({ start, end }, ['a ', 'bc'], handlers)
  // For 'side-chat' the text must not arrive through `commitQuote`.
  handleSelectionQuoteMenuAction({ start: 0, end: 1 }, ['a'], handlers, 'side-chat')
  expect(handlers.commitQuote.mock.calls).toEqual([[' bc']])
})
