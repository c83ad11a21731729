/*
 * Reads a file as text and shows it as markdown, a diagram or plain text, depending on `as`.
 * `useFileText` ends in one of three ways: text, a refusal with a code, or an error. The refusal
 * gets a reason of its own through `reasonOf`, and the error a general one. Until one of them is
 * there, the loading view shows.
 */
import { lazy, Suspense } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { formatByteSize } from '../../kinds/preview-kinds'
import type { FileText } from '../../transfers/read-file-text'
import type { ViewerProps } from '../viewer-props'
import { ViewerLoading, ViewerUnavailable } from '../viewer-state'
import { TextViewer } from './text-viewer'
import { useFileText } from './use-file-text'

/**
 * `lazy` expects a default export, so the named one is wrapped. The module loads on first use, and
 * the `Suspense` below covers that wait.
 */
const MarkdownViewer = lazy(async () => ({ default: (await import('./markdown-viewer')).MarkdownViewer }))
const DiagramViewer = lazy(async () => ({ default: (await import('../diagram/diagram-viewer')).DiagramViewer }))

/** A file that is text, as what it says: a document, a diagram, or the text itself. */
export function TextFileViewer({ as, ...props }: ViewerProps & { as: 'text' | 'markdown' | 'diagram' }) {
  const { file, isActive, targetLine } = props
  const { t } = useTranslation()
  const { text: read, error, retry } = useFileText(file, isActive)
  if (read?.ok) {
    // Text that was cut off is still shown, with a note beneath it.
    const { text, truncated } = read
    return (
      <View style={{ flex: 1 }}>
        <Suspense fallback={<ViewerLoading label={t('files.preview.fetching')} />}>
          {as === 'markdown' ? (
            <MarkdownViewer {...props} text={text} />
          ) : as === 'diagram' ? (
            <DiagramViewer source={text} name={file.name} />
          ) : (
            <TextViewer text={text} name={file.name} targetLine={targetLine} />
          )}
        </Suspense>
        {truncated ? <TruncatedNote /> : null}
      </View>
    )
  }
  if (read) {
    // A file that is too large or binary would be refused again, so no retry is offered; the other
    // codes may pass on a second try.
    const isFinal = read.code === 'OVERSIZE' || read.code === 'BINARY_FILE'
    return <ViewerUnavailable name={file.name} reason={t(...reasonOf(read))} onRetry={isFinal ? undefined : retry} />
  }
  if (error) return <ViewerUnavailable name={file.name} reason={t('files.preview.readFailed')} onRetry={retry} />
  return <ViewerLoading label={t('files.preview.fetching')} />
}

/**
 * The result is spread into `t`, so it holds the key and, where the text needs them, the values.
 */
function reasonOf({ code, size }: Extract<FileText, { ok: false }>): [key: string, values?: { size: string }] {
  if (code === 'BINARY_FILE') return ['files.preview.binaryFile']
  if (code === 'NOT_FOUND' || code === 'ENOENT' || code === 'MEDIA_SOURCE_MISSING')
    return ['files.presentation.preview.failure.notFound']
  if (code !== 'OVERSIZE') return ['files.preview.readFailed']
  // The size may be missing or 0, and then the text without a number is used.
  return size ? ['files.preview.oversize', { size: formatByteSize(size) }] : ['files.preview.oversizeUnknown']
}

/**
 * Sits below the viewer, outside its scrolling content.
 */
function TruncatedNote() {
  const { colors } = useTheme()
  const { t } = useTranslation()
  return (
    <Text style={{ ...textStyles.footnote, padding: spacing.sm, textAlign: 'center', color: colors.textSecondary }}>
      {t('files.preview.truncated')}
    </Text>
  )
}
