/*
 * Builds one box for each PDF page inside the scrolling `#pages` element and fills a box with a
 * canvas and selectable text only while it is near the visible part. The observer calls `draw`
 * when a box comes near and `clear` when it leaves; both work on the shared `pages` array, where
 * page n sits at index n - 1. Zooming and a change of width go through `refit`, which empties and
 * resizes the boxes, goes back to the place kept from the last scroll and has the observer report
 * anew.
 */
import type * as PdfJs from 'pdfjs-dist'

type Library = typeof PdfJs
interface Shown {
  element: HTMLElement
  /** Width and height at scale 1. */
  width: number
  height: number
  /**
   * Set from the start of a drawing until `clear`, also after it is finished, so it doubles as the
   * sign that the page needs no drawing.
   */
  drawing: { cancel(): void } | null
}
export type PageList = Awaited<ReturnType<typeof createPageList>>

const GAP = 8
const MIN_ZOOM = 1
const MAX_ZOOM = 5
/** Of the sharpest drawing: a larger one is refused by some browsers. */
const MAX_PIXELS = 12_000_000

/** The pages below each other. Only those near the eye are drawn, the others keep their place. */
export async function createPageList(lib: Library, pdf: PdfJs.PDFDocumentProxy, onPage: (page: number) => void) {
  const root = document.getElementById('pages') as HTMLElement
  const first = (await pdf.getPage(1)).getViewport({ scale: 1 })
  const pages: Shown[] = []
  let zoom = 1
  let marked = ''
  let inSight = 1
  // At zoom 1 a page fills the width less a gap on both sides: a root of 376 px and a page 600
  // wide give (376 - 16) / 600 = 0.6.
  const scaleOf = ({ width }: Shown) => ((root.clientWidth - 2 * GAP) / width) * zoom

  const layOut = (page: Shown) => {
    const scale = scaleOf(page)
    page.element.style.width = `${page.width * scale}px`
    page.element.style.height = `${page.height * scale}px`
  }
  const clear = (page: Shown) => {
    page.drawing?.cancel()
    page.drawing = null
    page.element.replaceChildren()
  }

  async function draw(number: number): Promise<void> {
    const page = pages[number - 1]
    if (!page || page.drawing) return
    let isWanted = true
    // Set before the first await, so that a second call returns early and `clear` can call off a
    // drawing that has no render task yet.
    page.drawing = { cancel: () => (isWanted = false) }
    const source = await pdf.getPage(number)
    const size = source.getViewport({ scale: 1 })
    // Boxes start with the size of page 1; a page that differs gets its own size here, before the
    // scale is worked out from it.
    if (size.width !== page.width || size.height !== page.height) {
      Object.assign(page, { width: size.width, height: size.height })
      layOut(page)
    }
    const scale = scaleOf(page)
    const viewport = source.getViewport({ scale })
    // Lowers the pixel density until the canvas fits the limit: a viewport of 2000 by 3000 has 6
    // million pixels, so the density is at most the root of 2, about 1.41, even on a screen with
    // 3.
    const sharpness = Math.min(devicePixelRatio || 1, Math.sqrt(MAX_PIXELS / (viewport.width * viewport.height)))
    const canvas = document.createElement('canvas')
    canvas.width = Math.floor(viewport.width * sharpness)
    canvas.height = Math.floor(viewport.height * sharpness)
    if (!isWanted) return
    const task = source.render({ canvas, viewport, transform: [sharpness, 0, 0, sharpness, 0, 0] })
    page.drawing = {
      cancel() {
        isWanted = false
        task.cancel()
      },
    }
    // A cancelled task rejects here, which ends `draw`; the observer's catch swallows it.
    await task.promise
    const layer = document.createElement('div')
    layer.className = 'textLayer'
    layer.style.setProperty('--total-scale-factor', String(scale))
    layer.style.setProperty('--scale-factor', String(scale))
    await new lib.TextLayer({ textContentSource: await source.getTextContent(), container: layer, viewport }).render()
    // The box may have been cleared while the text was loading, and filling it now would bring
    // back an outdated drawing.
    if (!isWanted) return
    page.element.replaceChildren(canvas, layer)
    // The spans are new, so a search made before this drawing has to be marked on them again.
    mark(page)
  }

  function mark(page: Shown): void {
    for (const span of page.element.querySelectorAll('.textLayer span'))
      span.classList.toggle('found', marked !== '' && (span.textContent ?? '').toLowerCase().includes(marked))
  }

  const near = new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) {
        const number = Number((target as HTMLElement).dataset.page)
        if (isIntersecting) draw(number).catch(() => undefined)
        else clear(pages[number - 1] as Shown)
      }
    },
    { root, rootMargin: '60% 0px' },
  )
  for (let number = 1; number <= pdf.numPages; number++) {
    const element = document.createElement('div')
    element.className = 'page'
    element.dataset.page = String(number)
    const page = { element, width: first.width, height: first.height, drawing: null }
    pages.push(page)
    layOut(page)
  }
  root.append(...pages.map(({ element }) => element))
  for (const { element } of pages) near.observe(element)

  /** The page at the top, and how much of it has passed. */
  const place = () => {
    // Binary search for the last page that starts at or above the top edge, give or take the gap.
    // The middle is rounded up because `low = middle` would otherwise repeat forever with two
    // pages left.
    let low = 0
    let high = pages.length - 1
    while (low < high) {
      const middle = Math.ceil((low + high) / 2)
      if ((pages[middle] as Shown).element.offsetTop <= root.scrollTop + GAP) low = middle
      else high = middle - 1
    }
    const { element } = pages[low] as Shown
    return { number: low + 1, passed: (root.scrollTop - element.offsetTop) / element.offsetHeight }
  }
  let kept = place()
  const goTo = ({ number, passed }: { number: number; passed: number }) => {
    const { element } = pages[number - 1] as Shown
    root.scrollTop = element.offsetTop + passed * element.offsetHeight
  }
  function refit(): void {
    // The place is a page and a share of its height, not pixels, so it still holds after the scale
    // changes. The boxes need their new sizes before `goTo` reads them.
    const before = kept
    for (const page of pages) {
      clear(page)
      layOut(page)
    }
    goTo(before)
    // Who was in sight before and still is would not be told again.
    for (const { element } of pages) {
      near.unobserve(element)
      near.observe(element)
    }
  }
  let width = root.clientWidth
  new ResizeObserver(() => {
    // A change of height alone leaves the scale as it is, and so does the observer's first report.
    if (root.clientWidth === width) return
    width = root.clientWidth
    refit()
  }).observe(root)
  root.addEventListener('scroll', () => {
    // A turned phone scrolls by itself before anybody can say where it stood.
    if (root.clientWidth !== width) return
    kept = place()
    // The page at the top counts as in sight until it ends above the middle: scrolled to 1000 in a
    // view 800 high, a page that ends at 1300 gives way to the next, as 1300 < 1400.
    const middle = root.scrollTop + root.clientHeight / 2
    const { element } = pages[kept.number - 1] as Shown
    const shown =
      element.offsetTop + element.offsetHeight < middle ? Math.min(pages.length, kept.number + 1) : kept.number
    if (shown !== inSight) onPage(shown)
    inSight = shown
  })

  return {
    show: (number: number) => goTo({ number, passed: 0 }),
    markText(text: string): void {
      marked = text.toLowerCase()
      for (const page of pages) mark(page)
    },
    zoom(by: number): void {
      zoom = Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, zoom * by))
      refit()
    },
    current: () => inSight,
  }
}
