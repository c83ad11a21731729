/*
 * Builds the share page's HTML, mounts it in a hidden view and hands the finished PNG to onDrawn,
 * or calls onFailed if either step fails.
 */
import { useEffect, useRef, useState } from 'react'
import { useTheme } from '@/theme/theme-provider'
import { brandMarkup } from './brand-markup'
import { ConversationShareWebView, type ConversationShareWebViewHandle } from './conversation-share-web-view'
import { buildConversationShareHtml, type SharePage } from './share-page'

interface PagePictureProps extends Omit<SharePage, 'footer'> {
  onDrawn(png: string): void
  onFailed(): void
}

/** The picture as a page draws it: with formulas, diagrams and lines that end between words. */
export function PagePicture({ onDrawn, onFailed, ...page }: PagePictureProps) {
  const { colors } = useTheme()
  // Keeps the props and colours of the first render, so later changes don't start the picture
  // anew.
  const [given] = useState({ ...page, footer: brandMarkup(colors) })
  const [html, setHtml] = useState<string | null>(null)
  useEffect(() => void buildConversationShareHtml(given).then(setHtml, onFailed), [given, onFailed])
  const view = useRef<ConversationShareWebViewHandle>(null)
  // Pass callbacks with a stable identity: a new one runs this again and asks for another picture.
  useEffect(() => {
    if (html) view.current?.exportPng().then(onDrawn, onFailed)
  }, [html, onDrawn, onFailed])
  return html && <ConversationShareWebView ref={view} html={html} />
}
