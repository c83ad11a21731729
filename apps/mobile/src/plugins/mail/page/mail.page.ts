/*
 * Runs inside the mail's page and exchanges JSON strings with the app through `host`. Typing marks
 * the piece at the caret in `changed`; the text itself is read and sent once typing pauses, or at
 * once when a flush asks for it. Messages from the app switch editing, fill in pictures or
 * recolour the page, and each ends in a new measurement, because any of them may change the
 * height. Measuring shrinks a mail that is too wide and posts the height it then has.
 */
import { MAIL_CID, MAIL_RUN, type ToMailPage } from './mail-messages'
import { mailReadingColor, type ReadingPalette } from './reading-colors'

/** The app's own program in the page of a mail: it measures, reports what was typed, and adapts colours. */
const RUN = `[${MAIL_RUN}]`
/**
 * Keeps an element's own inline style as JSON while dark colours cover it, so that `null`, no
 * style attribute at all, stays distinct from an empty one.
 */
const SAVED = 'data-zephyn-mail-reading-style'
const GATHER_MS = 400
/** Who never stops typing is heard all the same. */
const LONGEST_MS = 3_000
/**
 * The bridge must exist before this script runs, since `onmessage` is set on it at the top level.
 */
const host = (window as unknown as { hostPage: { post(text: string): void; onmessage: (text: string) => void } })
  .hostPage
const post = (message: object) => host.post(JSON.stringify(message))

/** Read only when they are reported: that takes as long as they are. */
const changed = new Map<string, HTMLElement>()
let gathering: ReturnType<typeof setTimeout> | undefined
let firstAt = 0
let isMeasuring = false

const runOf = (node: Node | null): HTMLElement | null => {
  const element = node instanceof Element ? node : node?.parentElement
  return element?.closest<HTMLElement>(RUN) ?? null
}
/** As it is written, not as the mail's style would have it look: "upper case" changes no letter. */
const textOf = (node: Node): string =>
  node.nodeName === 'BR' ? '\n' : (node.nodeValue ?? Array.from(node.childNodes, textOf).join(''))
function note(node: Node | null): void {
  const run = runOf(node)
  const id = run?.getAttribute(MAIL_RUN)
  if (run && id) changed.set(id, run)
}
/** Keys are gathered: the app reads the whole mail for every report. */
function report(asked?: number): void {
  // Drops the waiting timer, so a flush isn't followed by a second report. An undefined
  // `gathering` also tells `reportSoon` that the next key starts a new burst.
  clearTimeout(gathering)
  gathering = undefined
  const edits = Object.fromEntries(Array.from(changed, ([id, run]) => [id, textOf(run)]))
  changed.clear()
  // From the timer `asked` is undefined and JSON leaves it out. A flush gets its answer even when
  // `edits` is empty.
  post({ type: 'mail-text', edits, asked })
}
function reportSoon(): void {
  const now = performance.now()
  if (gathering === undefined) firstAt = now
  clearTimeout(gathering)
  // Each key restarts the wait, but never past `LONGEST_MS` after the burst's first key: a key at
  // 2,800 ms waits min(400, 200), so the report goes out at 3,000 ms.
  gathering = setTimeout(report, Math.max(0, Math.min(GATHER_MS, firstAt + LONGEST_MS - now)))
}

function measure(): void {
  const { body, documentElement: root } = document
  const { style } = body as HTMLElement & { style: CSSStyleDeclaration & { zoom: string } }
  // An earlier zoom has to go first, or the widths below would be those of the shrunken mail.
  if (style.zoom) style.zoom = ''
  if (!root.clientWidth) return
  const wide = Math.max(root.scrollWidth, body.scrollWidth)
  // A mail 720 wide on a page of 360 gets a zoom of 0.5. One pixel over is tolerated.
  if (wide > root.clientWidth + 1) style.zoom = String(root.clientWidth / wide)
  post({ type: 'mail-size', height: Math.ceil(body.getBoundingClientRect().bottom + scrollY + 4) })
}
function measureSoon(): void {
  if (isMeasuring) return
  // Many calls in one frame become one measurement. The flag falls before `measure` runs, so a
  // later change can ask again.
  isMeasuring = true
  requestAnimationFrame(() => {
    isMeasuring = false
    measure()
  })
}

function reportCaret(): void {
  const selection = getSelection()
  const run = runOf(selection?.anchorNode ?? null)
  if (!selection?.rangeCount || !run || run.contentEditable === 'false') return
  const range = selection.getRangeAt(0)
  const place = range.getClientRects()[0] ?? range.getBoundingClientRect()
  // A caret on an empty line may have no box of its own; the whole piece's box stands in.
  const { top, bottom } = place.height || place.top ? place : run.getBoundingClientRect()
  post({ type: 'mail-caret', top, bottom })
}

const setEditable = (on: boolean) => {
  for (const run of document.querySelectorAll<HTMLElement>(RUN)) {
    run.contentEditable = on ? 'plaintext-only' : 'false'
    run.spellcheck = true
  }
}
const setPictures = (pictures: Readonly<Record<string, string>>) => {
  for (const picture of document.querySelectorAll<HTMLImageElement>(`img[${MAIL_CID}]`)) {
    const url = pictures[picture.getAttribute(MAIL_CID) ?? '']
    if (url && picture.src !== url) picture.src = url
  }
}
function setTheme(dark: boolean, palette: ReadingPalette): void {
  const root = document.documentElement
  const elements = [root, document.body, ...document.body.querySelectorAll<HTMLElement>('*:not(img)')]
  // The mail's own styles come back first, for dark too: otherwise a second theme would adapt
  // colours that were already adapted.
  for (const element of elements) {
    const saved = element.getAttribute(SAVED)
    if (saved === null) continue
    const style = JSON.parse(saved) as string | null
    if (style === null) element.removeAttribute('style')
    else element.setAttribute('style', style)
    element.removeAttribute(SAVED)
  }
  if (!dark) return
  // All is read before anything changes: a child may have its parent's colour.
  const looks = elements.map((element) => {
    const { backgroundColor, color, borderTopColor, borderRightColor, borderBottomColor, borderLeftColor } =
      getComputedStyle(element)
    const background = { backgroundColor, borderTopColor, borderRightColor, borderBottomColor, borderLeftColor }
    return { element, color, background: Object.entries(background), style: element.getAttribute('style') }
  })
  for (const { element, color, background, style } of looks) {
    element.setAttribute(SAVED, JSON.stringify(style))
    const set = (name: string, value: string) =>
      element.style.setProperty(
        name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`),
        value,
        'important',
      )
    set('backgroundImage', 'none')
    set('color', mailReadingColor(color, 'text', palette))
    for (const [name, value] of background) set(name, mailReadingColor(value, 'background', palette))
  }
  // Set after the loop, so the page's ground is the palette's surface whatever the mail chose.
  // Both go again when the root's saved style is restored.
  root.style.setProperty('color-scheme', 'dark', 'important')
  root.style.setProperty('background-color', palette.surface, 'important')
}

host.onmessage = (text) => {
  const message = JSON.parse(text) as ToMailPage
  if (message.type === 'editable') setEditable(message.on)
  if (message.type === 'pictures') setPictures(message.pictures)
  if (message.type === 'theme') setTheme(message.dark, message.palette)
  if (message.type === 'flush') {
    // The last word of a keyboard that is still composing it counts too.
    if (gathering) note(getSelection()?.anchorNode ?? null)
    report(message.id)
  }
  // A style restored by `setTheme` may also bring back an old zoom on the body, which this
  // corrects.
  measureSoon()
}
addEventListener('input', () => {
  note(getSelection()?.anchorNode ?? null)
  reportSoon()
  measureSoon()
  requestAnimationFrame(reportCaret)
})
addEventListener('click', (event) => {
  if ((event.target as Element).closest('a')) event.preventDefault()
})
addEventListener('drop', (event) => event.preventDefault())
// Captured, because `load` and `error` of a picture don't bubble up to the window.
for (const event of ['resize', 'error', 'load']) addEventListener(event, measureSoon, true)
addEventListener('scroll', () => scrollTo(0, 0))
document.addEventListener('selectionchange', () => requestAnimationFrame(reportCaret))
addEventListener('load', () => post({ type: 'mail-ready' }))
