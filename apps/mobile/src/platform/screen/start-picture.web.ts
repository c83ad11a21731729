import type { StartPicture } from './start-picture-types'

// Both are named in public/index.html too, which shows the picture while the app's scripts are read.
const KEY = 'zephyn.start-picture'
const TAP_LASTS_MS = 5_000
const shownPicture = () => document.getElementById('start-picture') as (HTMLElement & { tapped?: Element }) | null

export const startPicture: StartPicture = {
  isShown: () => shownPicture() !== null,

  keep(view, accountKey) {
    const element = view as HTMLElement
    const parts = [...element.querySelectorAll('*')]
    // Where a list is not at its beginning, its first rows may be missing.
    if (parts.some(({ scrollTop }) => scrollTop > 0)) return
    const copy = element.cloneNode(true) as HTMLElement
    const copies = [...copy.querySelectorAll('*')]
    parts.forEach((part, at) => {
      const isSeen = part.getBoundingClientRect().top < innerHeight && !part.matches('script, style, iframe, noscript')
      if (!isSeen) copies[at]?.remove()
    })
    const { lang, style } = document.documentElement
    const picture = {
      accountKey,
      width: innerWidth,
      dark: matchMedia('(prefers-color-scheme: dark)').matches,
      background: document.body.style.backgroundColor,
      colorScheme: style.colorScheme,
      language: lang,
      fonts: document.getElementById('fonts')?.textContent,
      rules: `*{scrollbar-width:none}${rulesFor(copy)}`,
      html: copy.outerHTML,
    }
    try {
      localStorage.setItem(KEY, JSON.stringify(picture))
    } catch {
      // Without room for it the next start shows the splash.
    }
  },

  giveWay() {
    const picture = shownPicture()
    if (!picture) return
    picture.remove()
    const button = picture.tapped?.closest('[role=button]')
    if (button) tapTwinOf(button)
  },

  keepOnlyFor(accountKey) {
    const kept = localStorage.getItem(KEY)
    if (!kept || JSON.parse(kept).accountKey === accountKey) return
    localStorage.removeItem(KEY)
    shownPicture()?.remove()
  },
}

/** The rules of the classes that the copy uses, in their order: it decides between them. */
function rulesFor(copy: HTMLElement): string {
  const used = new Set([copy, ...copy.querySelectorAll('*')].flatMap(({ classList }) => [...classList]))
  const { sheet } = document.getElementById('react-native-stylesheet') as HTMLStyleElement
  const rules = [...(sheet?.cssRules ?? [])] as Partial<CSSStyleRule>[]
  // Asked of thousands while the page is being left: the text of a whole rule takes long to write.
  return rules
    .filter(({ selectorText }) => used.has(/^\.([\w-]+)/.exec(selectorText ?? '')?.[1] ?? ''))
    .map(({ cssText }) => cssText)
    .join('')
}

/** Taps it as soon as the app has it, unless the user goes on with something else. */
function tapTwinOf(button: Element): void {
  const end = Date.now() + TAP_LASTS_MS
  const look = setInterval(() => {
    const twin = twinOf(button)
    if (twin || Date.now() > end) stop()
    twin?.click()
  }, 50)
  const stop = () => {
    clearInterval(look)
    document.removeEventListener('pointerdown', stop)
  }
  document.addEventListener('pointerdown', stop)
}

/** The same button in the app. Rows may have changed their places and ages since the picture was taken. */
function twinOf(button: Element): HTMLElement | undefined {
  const ids = (element: Element) =>
    [element, ...element.querySelectorAll('[data-testid]')].map((part) => part.getAttribute('data-testid')).join()
  const twins = [...document.querySelectorAll<HTMLElement>('[role=button]')].filter((own) => ids(own) === ids(button))
  return twins.find((own) => own.ariaLabel === button.ariaLabel) ?? (twins.length === 1 ? twins[0] : undefined)
}
