/** Scroll bars, form controls and dialogs are the browser's own: they follow the app, not the device. */
export function matchSurroundings(mode: 'light' | 'dark', background: string): void {
  const { style } = document.documentElement
  // Said again, even the same would make the browser go through the whole page.
  if (style.colorScheme !== mode) style.colorScheme = mode
  document.body.style.backgroundColor = background
}

/** For screen readers, hyphenation and the shapes of Chinese characters. */
export function tellLanguage(tag: string): void {
  if (document.documentElement.lang !== tag) document.documentElement.lang = tag
}
