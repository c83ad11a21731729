import type { Ref } from 'react'
import type { StyleProp, ViewStyle } from 'react-native'

export interface EmbeddedPageRequest {
  url: string
  isTopFrame: boolean
}

export interface EmbeddedPageHandle {
  /** Arrives in the page as `window.hostPage.onmessage(text)`. Lost before the page has loaded. */
  post(text: string): void
  reload(): void
  /** Leads the page elsewhere. */
  open(url: string): void
  goBack(): void
  goForward(): void
  /** A phone shows its keyboard only for the view that has the focus, whatever has it within the page. */
  focus(): void
}

/** Where somebody has come to by the links of a page. */
export interface PageVisit {
  url: string
  title: string
  canGoBack: boolean
  canGoForward: boolean
}

/** What the page itself finds as `window.hostPage`. */
export interface HostPage {
  post(text: string): void
  onmessage: ((text: string) => void) | null
}

/** A page apart from the app, which it can reach only by text: `window.hostPage.post(text)` here, `onMessage` there. */
export interface EmbeddedPageProps {
  /** Some sites want to know which app shows them; from a browser they hear it anyway. */
  source: { url: string; namesApp?: boolean } | { html: string }
  onMessage(text: string): void
  onLoad?(): void
  /** The page could not be loaded, or its process has ended. */
  onError?(): void
  /** For pages that people walk through. A browser does not tell where the page of another site has gone. */
  onVisit?(visit: PageVisit): void
  /**
   * Asked before a frame goes anywhere; a browser enforces its own rules for frames instead. When absent, a page from
   * `html` stays where it is.
   */
  allowNavigation?(request: EmbeddedPageRequest): boolean
  /** One more entry in the menu over selected text; a browser's own menu takes none. */
  selectionAction?: { label: string; run(text: string): void }
  /** Works without being seen. */
  hidden?: boolean
  /** For a program from `html`: it keeps nothing, reads no files and gets no camera; a browser's frame never does. */
  isolated?: boolean
  /** It may play sound that no touch in it has begun, and show its picture over other windows. */
  playsSound?: boolean
  title?: string
  /** For a page from `url` that follows the scheme of its surroundings. */
  colorScheme?: 'light' | 'dark'
  style?: StyleProp<ViewStyle>
  testID?: string
  ref?: Ref<EmbeddedPageHandle>
}

export const hiddenPageStyle: ViewStyle = {
  position: 'absolute',
  width: 1,
  height: 1,
  opacity: 0,
  pointerEvents: 'none',
}
