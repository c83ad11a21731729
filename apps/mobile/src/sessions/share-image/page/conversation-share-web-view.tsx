/*
 * Keeps a hidden, isolated page with the given HTML and lets a parent ask it for a PNG through the
 * ref. Messages from the page go to a PageExport, which matches them to the waiting requests.
 */
import { type Ref, useEffect, useImperativeHandle, useRef, useState } from 'react'
import { EmbeddedPage } from '@/platform/views/embedded-page'
import type { EmbeddedPageHandle } from '@/platform/views/embedded-page-types'
import { interceptHtmlNavigation } from '../../rich-text/pages/page-navigation'
import { PageExport } from './page-export'

export interface ConversationShareWebViewHandle {
  /** The page as a PNG, in base64. */
  exportPng(options?: { scale?: number }): Promise<string>
}

/** Holds the share page out of sight. */
export function ConversationShareWebView({ html, ref }: { html: string; ref: Ref<ConversationShareWebViewHandle> }) {
  const page = useRef<EmbeddedPageHandle>(null)
  const isLoaded = useRef(false)
  // Made once per mount. It gets a function rather than the page's post, because the page is
  // mounted only after this runs.
  const [work] = useState(() => new PageExport(() => page.current?.post ?? null))
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text is another page
  useEffect(
    () => () => {
      // New HTML loads as a navigation too, so the page counts as not loaded until onLoad comes
      // again.
      isLoaded.current = false
      work.pageChanged()
    },
    [html, work],
  )
  useEffect(() => () => work.close(), [work])
  useImperativeHandle(ref, () => ({ exportPng: (options) => work.exportPng(options) }), [work])
  return (
    <EmbeddedPage
      ref={page}
      hidden
      isolated
      allowNavigation={(request) => interceptHtmlNavigation(request, isLoaded.current)}
      onLoad={() => {
        isLoaded.current = true
      }}
      onMessage={(text) => work.receive(text)}
      source={{ html }}
    />
  )
}
