/** Scroll bars, form controls and dialogs are the browser's own: they follow the app, not the device. */
export function matchSurroundings(mode: 'light' | 'dark', background: string): void {
  document.documentElement.style.colorScheme = mode
  document.body.style.backgroundColor = background
}

/** For screen readers, hyphenation and the shapes of Chinese characters. */
export function tellLanguage(tag: string): void {
  document.documentElement.lang = tag
}
