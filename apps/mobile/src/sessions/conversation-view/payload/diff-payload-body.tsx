/*
 * Draws a tool's diff as sections, each with an old and a new pane side by side, under a header
 * with the path and the counts. The diff is first formatted into a view, whose sections supply the
 * lines of both panes and whose path feeds the preview hook. If that hook says the file can be
 * previewed, a button loads its current content, which appears between the header and the
 * sections. The diff itself does not depend on this load.
 */
import { useMemo, useState } from 'react'
import { ScrollView, StyleSheet, View } from 'react-native'
import { textPreviewStatusText } from '@/files/kinds/preview-kinds'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, monoFont, radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { type DiffPayloadLine, formatDiffPayloadView } from '../../presentation/tools/diff-payload'
import type { ToolDiff } from '../../presentation/tools/tool-diff'
import type { PayloadBodyLayout } from '../view-layouts'
import { createDiffColors } from './diff-colors'
import { PayloadActionButton, PayloadPathActions } from './payload-path-actions'
import { type TextFileReader, useRemoteTextFilePreview } from './use-remote-text-file-preview'

interface DiffPayloadBodyProps {
  diff: ToolDiff
  layout: PayloadBodyLayout
  /**
   * Handed to the preview hook together with the path. Whether the read button appears is decided
   * by the hook's canPreview.
   */
  onReadTextFilePreview?: TextFileReader
}

/** A file's changes, before and after side by side. */
export function DiffPayloadBody({ diff, layout, onReadTextFilePreview }: DiffPayloadBodyProps) {
  const styles = useThemedStyles(createStyles)
  // The memo below runs again for another diff object or another language. Steps of the file
  // preview leave the formatted view as it is.
  const { t, language } = useTranslation()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the texts follow the language
  const view = useMemo(() => formatDiffPayloadView(diff), [diff, language])
  // Set by the first press and not cleared again, so the block stays open while the file loads and
  // also when it turns out to be unavailable.
  const [showsFile, setShowsFile] = useState(false)
  // The hook owns the loading state. This component starts a load and draws whatever state comes
  // back.
  const { canPreview, loadPreview, previewKind, previewState } = useRemoteTextFilePreview(
    view.filePath,
    onReadTextFilePreview,
  )
  // Steers the button and the block alike: 'loading' marks the button busy, 'unavailable' turns
  // its label into a retry, and 'ready' lets the text appear.
  const { status } = previewState
  // Shown in each state of the open block, also above the loaded text; when the file is ready only
  // the test id of this line differs.
  const statusText = textPreviewStatusText(previewState, canPreview, previewKind)
  // Section labels are left out when there is just one section. Each section scrolls sideways by
  // itself: its negative margin cancels the body padding and the content adds it again, so with a
  // padding of 16 the panes start 16 from the edge but can scroll right up to it.
  return (
    <View testID="message.diffPayloadBody">
      <View style={[styles.header, { padding: layout.bodyPadding }]}>
        <Text selectable numberOfLines={2} style={styles.path}>
          {view.filePath}
        </Text>
        <Text style={styles.stats}>{view.stats}</Text>
        <PayloadPathActions path={view.filePath} layout={layout}>
          {canPreview ? (
            <PayloadActionButton
              accessibilityLabel={t('message.renderer.readCurrentRemoteFile')}
              busy={status === 'loading'}
              label={t(`message.renderer.${status === 'unavailable' ? 'retryFilePreview' : 'readCurrentFile'}`)}
              layout={layout}
              onPress={() => {
                // Opens the block along with starting the load, so that progress and failure have
                // a place to be seen.
                setShowsFile(true)
                // Not awaited, as the result arrives through previewState. The button remains
                // after a successful load, so another press asks for the file again.
                void loadPreview()
              }}
              testID="message.diffFilePreviewLoadButton"
            />
          ) : null}
        </PayloadPathActions>
      </View>
      {showsFile ? (
        <View style={{ gap: layout.diffContentGap, padding: layout.bodyPadding }} testID="message.diffFilePreviewBlock">
          <Text style={styles.label}>{t('message.renderer.currentFilePreview')}</Text>
          <Text style={styles.stats} testID={`message.diffFilePreview${status === 'ready' ? 'Ready' : 'Status'}`}>
            {statusText}
          </Text>
          {status === 'ready' ? (
            <ScrollView style={{ maxHeight: layout.filePreviewMaxHeight }}>
              <Text selectable style={styles.code} testID="message.diffFilePreviewText">
                {previewState.data}
              </Text>
            </ScrollView>
          ) : null}
        </View>
      ) : null}
      <View style={{ gap: layout.diffContentGap, padding: layout.bodyPadding }}>
        {view.sections.map((section) => (
          <View key={section.key} style={{ gap: spacing.sm }} testID="message.diffCompareSection">
            {view.sections.length > 1 ? <Text style={styles.label}>{section.label}</Text> : null}
            <ScrollView
              horizontal
              style={{ marginHorizontal: -layout.bodyPadding }}
              contentContainerStyle={{ paddingHorizontal: layout.bodyPadding }}
              testID="message.diffCompareScroll"
            >
              <View style={{ flexDirection: 'row', gap: layout.diffPaneGap, paddingBottom: layout.diffContentGap }}>
                <DiffPayloadPane
                  emptyText={t('message.renderer.diffNoOldContent')}
                  layout={layout}
                  lines={section.oldLines}
                  title={t('message.renderer.diffOldTitle')}
                  variant="old"
                />
                <DiffPayloadPane
                  emptyText={t('message.renderer.diffNoNewContent')}
                  layout={layout}
                  lines={section.newLines}
                  title={t('message.renderer.diffNewTitle')}
                  variant="new"
                />
              </View>
            </ScrollView>
          </View>
        ))}
      </View>
    </View>
  )
}

interface DiffPayloadPaneProps {
  /**
   * Takes the place of the lines when this side has none, as with the old side of a file that was
   * just created.
   */
  emptyText: string
  /**
   * Supplies fixed widths for the pane, the line number and the sign, which keeps the code of all
   * rows starting at the same place.
   */
  layout: PayloadBodyLayout
  lines: readonly DiffPayloadLine[]
  title: string
  /**
   * The lines do not say which side they are on. This alone picks the tint, the sign and the test
   * ids.
   */
  variant: 'old' | 'new'
}

/**
 * One side of a section. Each of its lines is tinted and signed alike, so an old line numbered 12
 * reads as 12, a minus sign, then its text.
 */
function DiffPayloadPane({ emptyText, layout, lines, title, variant }: DiffPayloadPaneProps) {
  const styles = useThemedStyles(createStyles)
  // Made from the palette like the other styles, so that the tints change with the theme.
  const tints = useThemedStyles(createDiffColors)
  const isOld = variant === 'old'
  // A blank line is drawn as a single space, so that its row still holds a character to lay out.
  // Long code wraps inside the pane: of a width of 300, with 30 for the number and 10 for the
  // sign, 260 remain, less the row's padding and the pane's border. The row then grows beyond its
  // least height.
  return (
    <View
      style={[styles.pane, { width: layout.diffPaneWidth }]}
      testID={`message.diffCompare${isOld ? 'Old' : 'New'}Pane`}
    >
      <Text style={styles.paneTitle}>{title}</Text>
      {lines.length === 0 ? <Text style={styles.empty}>{emptyText}</Text> : null}
      {lines.map((line) => (
        <View
          key={line.key}
          style={[styles.line, isOld ? tints.deleted : tints.added, { minHeight: layout.diffLineMinHeight }]}
          testID={`message.diffPayloadRow.${isOld ? 'delete' : 'add'}`}
        >
          <Text style={[styles.number, { width: layout.diffLineNumberWidth }]}>{line.lineNumber}</Text>
          <Text style={[styles.code, { width: layout.diffLinePrefixWidth }]}>{isOld ? '-' : '+'}</Text>
          <Text
            selectable
            style={[styles.code, styles.codeText]}
            testID={`message.diffCompare${isOld ? 'Old' : 'New'}Line`}
          >
            {line.text || ' '}
          </Text>
        </View>
      ))}
    </View>
  )
}

/**
 * Shared by the body and its panes. Rows align to the top so that the number and sign stay beside
 * the first line of wrapped code, and tabular figures give the digits equal width, so numbers do
 * not shift from row to row.
 */
const createStyles = (colors: Palette) =>
  ({
    header: { gap: spacing.sm, borderBottomWidth: StyleSheet.hairlineWidth, borderBottomColor: colors.border },
    path: { ...textStyles.footnote, fontFamily: monoFont, color: colors.textPrimary },
    stats: { ...textStyles.footnote, color: colors.textSecondary },
    label: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: colors.textPrimary },
    pane: {
      overflow: 'hidden',
      paddingBottom: spacing.sm,
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.chatCodeBorder,
      backgroundColor: colors.chatCodeSurface,
    },
    paneTitle: { ...textStyles.caption, padding: spacing.sm, color: colors.textSecondary },
    empty: { ...textStyles.footnote, paddingHorizontal: spacing.sm, color: colors.textTertiary },
    line: { flexDirection: 'row', alignItems: 'flex-start', paddingHorizontal: spacing.sm },
    number: { ...textStyles.caption, color: colors.textTertiary, fontVariant: ['tabular-nums'] },
    code: { ...textStyles.footnote, fontFamily: monoFont, color: colors.textPrimary },
    codeText: { flex: 1 },
  }) as const
