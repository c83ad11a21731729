/*
 * Shows a file payload: its kind, its path unless it is a stored copy, a status line, the actions
 * for it and, once loaded, its text. The preview hook holds the loading state, and the status
 * line, the load button and the reader below follow from it. Stored copies start loading by
 * themselves, other files wait for the button. Loaded text goes to the Markdown reader or to a
 * plain monospaced view, depending on the ending of the path.
 */
import { useEffect, useState } from 'react'
import { ScrollView, useWindowDimensions, View } from 'react-native'
import { textPreviewStatusText } from '@/files/preview-kinds'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { monoFont, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { summarizeMessagePayloadBody } from '../../presentation/media/payload-summary'
import type { FilePayload } from '../../presentation/messages/message-payload'
import { MarkdownFileReader } from '../markdown/markdown-file-reader'
import type { PayloadBodyLayout } from '../view-layouts'
import { PayloadActionButton, PayloadPathActions } from './payload-path-actions'
import { type TextFileReader, useRemoteTextFilePreview } from './use-remote-text-file-preview'

/** What stands above a document that is read here. */
const HEADER_ROOM = 280
/**
 * Lower bound for the Markdown reader, whose height is the window height less HEADER_ROOM. A
 * window 800 high gives 520; one 400 high would leave 120, so 320 is used.
 */
const MIN_READER_HEIGHT = 320

interface FilePayloadBodyProps {
  payload: FilePayload
  layout: PayloadBodyLayout
  /**
   * The preview hook gets this as it is, even when undefined; whether a load button may appear is
   * then read from `canPreview`.
   */
  onReadTextFilePreview?: TextFileReader
  onShareFile?: (path: string, title: string) => Promise<void>
}

/** A file of the computer: where it lies and, for those who ask, what it says. */
export function FilePayloadBody({ payload, layout, onReadTextFilePreview, onShareFile }: FilePayloadBodyProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // A payload without a path becomes '', which hides the share button and the copy button alike.
  const sourcePath = payload.sourcePath ?? ''
  // `loadPreview` has two callers: the effect below, which runs again only when the path changes,
  // and the button, which stays until the status is 'ready' and is labelled as a retry after
  // 'unavailable'.
  const { canPreview, loadPreview, previewKind, previewState } = useRemoteTextFilePreview(
    sourcePath,
    onReadTextFilePreview,
  )
  const { height } = useWindowDimensions()
  const body = summarizeMessagePayloadBody(payload)
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each file
  useEffect(() => {
    // There is nothing else to show of it, not even a place.
    if (payload.isStoredCopy) void loadPreview()
  }, [sourcePath])
  const { status } = previewState
  const [isSharing, setIsSharing] = useState(false)
  // The rejection is caught on the promise itself, so the line after the await still runs and the
  // button is freed after a failed share too. Without `onShareFile` the whole chain, catch
  // included, is skipped.
  const share = async () => {
    setIsSharing(true)
    await onShareFile?.(sourcePath, payload.title).catch(() => showAlert({ title: t('files.browser.shareFailed') }))
    setIsSharing(false)
  }
  // A stored copy passes '' to the path actions, so its path cannot be copied, while sharing it is
  // still offered. The Markdown test ignores case and is tied to the end of the path: 'README.MD'
  // matches, 'notes.mdx' does not and is shown as plain text that scrolls sideways.
  return (
    <View testID="message.filePayloadBody">
      <View style={{ gap: layout.diffContentGap, padding: layout.bodyPadding }}>
        <Text style={styles.note}>{t('message.renderer.fileKind')}</Text>
        {payload.isStoredCopy ? null : (
          <Text selectable style={styles.code}>
            {body?.file?.displayPath || body?.emptyText}
          </Text>
        )}
        <Text style={styles.note} testID="message.filePreviewStatus">
          {textPreviewStatusText(previewState, canPreview, previewKind)}
        </Text>
        <PayloadPathActions path={payload.isStoredCopy ? '' : sourcePath} layout={layout}>
          {onShareFile && sourcePath ? (
            <PayloadActionButton
              busy={isSharing}
              label={t('files.browser.exportShare')}
              layout={layout}
              onPress={share}
              testID="message.fileExportButton"
            />
          ) : null}
          {canPreview && status !== 'ready' ? (
            <PayloadActionButton
              accessibilityLabel={t('message.renderer.loadRemoteTextPreview')}
              busy={status === 'loading'}
              label={t(`message.renderer.${status === 'unavailable' ? 'retryPreview' : 'loadPreview'}`)}
              layout={layout}
              onPress={loadPreview}
              testID="message.filePreviewLoadButton"
            />
          ) : null}
        </PayloadPathActions>
      </View>
      {status === 'ready' && /\.(?:md|markdown)$/i.test(sourcePath) ? (
        <View style={{ height: Math.max(MIN_READER_HEIGHT, height - HEADER_ROOM) }}>
          <MarkdownFileReader markdown={previewState.data} testID="message.filePreviewMarkdown" />
        </View>
      ) : status === 'ready' ? (
        <ScrollView horizontal contentContainerStyle={{ padding: layout.bodyPadding }}>
          <Text selectable style={styles.code} testID="message.filePreviewText">
            {previewState.data}
          </Text>
        </ScrollView>
      ) : null}
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    note: { ...textStyles.footnote, color: colors.textSecondary },
    code: { ...textStyles.footnote, fontFamily: monoFont, color: colors.textPrimary },
  }) as const
