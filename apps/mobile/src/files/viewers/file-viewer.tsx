/*
 * Picks a viewer from the name and type of a file and passes the remaining props through to it.
 * Picture and text viewers come with this module, while the others are imported when first drawn,
 * with a loading notice in the meantime. A kind without a viewer gets a notice instead.
 */
import { lazy, Suspense } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { attachmentPreviewKind } from '../kinds/attachment-preview-kind'
import { PictureViewer } from './media/picture-viewer'
import { TextFileViewer } from './text/text-file-viewer'
import type { ViewerProps } from './viewer-props'
import { ViewerLoading, ViewerUnavailable } from './viewer-state'

/**
 * lazy expects a default export, and these modules export by name, hence the wrapping.
 */
const PlayerViewer = lazy(async () => ({ default: (await import('./media/player-viewer')).PlayerViewer }))
const PdfViewer = lazy(async () => ({ default: (await import('./pdf/pdf-viewer')).PdfViewer }))
const ModelViewer = lazy(async () => ({ default: (await import('./model/model-viewer')).ModelViewer }))
const PageViewer = lazy(async () => ({ default: (await import('./page/page-viewer')).PageViewer }))

interface FileViewerProps extends ViewerProps {
  mimeType?: string
  /** Of a page: what stands in its file. */
  showsSource?: boolean
}

/** Any file, by the viewer for its kind. What only some files need is loaded with the first of them. */
export function FileViewer({ mimeType, showsSource, ...props }: FileViewerProps) {
  const { t } = useTranslation()
  const { name } = props.file
  const kind = attachmentPreviewKind(name, mimeType)
  const viewer = () => {
    switch (kind) {
      case 'image':
        return <PictureViewer {...props} />
      case 'video':
      case 'audio':
        return <PlayerViewer {...props} kind={kind} />
      case 'pdf':
        return <PdfViewer {...props} />
      case 'model':
        return <ModelViewer {...props} />
      case 'html':
        // Source view bypasses the page and shows the markup as text.
        return showsSource ? <TextFileViewer {...props} as="text" /> : <PageViewer {...props} />
      case 'markdown':
      case 'diagram':
        // The text viewer handles both forms: a diagram goes in as "diagram", or as "text" when
        // its source is wanted.
        return <TextFileViewer {...props} as={showsSource ? 'text' : kind} />
      case 'text':
        return <TextFileViewer {...props} as="text" />
      default:
        return <ViewerUnavailable name={name} reason={t('files.preview.unsupportedType')} />
    }
  }
  // Called as a function, not used as a component: a function made anew at each render would count
  // as a new component type and remount the viewer, losing its state.
  return <Suspense fallback={<ViewerLoading label={t('files.preview.fetching')} />}>{viewer()}</Suspense>
}

/** Kinds that are drawn from a text which can be read too. */
export const hasReadableSource = (name: string): boolean =>
  ['html', 'markdown', 'diagram'].includes(attachmentPreviewKind(name))
