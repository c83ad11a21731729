import type { MarkdownPageSwipe } from '@/sessions/rich-text/pages/page-swipes'
import type { LightboxAnnotation } from '../lightbox/lightbox-types'
import type { FileSource } from '../transfers/file-source'

export interface ViewerProps {
  file: FileSource
  /** It may be fetched: somebody looks at it, or is about to. */
  isActive: boolean
  /** It is the one in front; others keep still. */
  isVisible?: boolean
  /** The line of a text to begin with. */
  targetLine?: number
  /** A page keeps the touches on it: it tells when they mean the next file. */
  onPageSwipe?: (swipe: MarkdownPageSwipe) => void
  /** Pictures can be drawn on. */
  annotation?: LightboxAnnotation
  /** Passages can be taken into a message. */
  onQuoteSelection?: (text: string) => void
}
