/*
 * Shows in a sheet what a rewind would undo, driven by the state in the given Rewind. While the
 * preview is being read there is a placeholder; then comes a note, or the changed files with the
 * counts of added and removed lines. The confirm button appears only for a preview that is ready
 * to commit, and pressing it hands over to rewind.commit.
 */
import { useRef } from 'react'
import { useWindowDimensions, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { monoFont, radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { Text } from '@/ui/text/text'
import { isCommitReadyRewindState } from '../../outbox/editing/message-edit'
import { buildRewindPreviewLayout } from '../../outbox/editing/rewind-preview-layout'
import type { Rewind } from './use-rewind'

/** What going back would undo, and the way to do it. */
export function RewindSheet({ rewind }: { rewind: Rewind }) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  // While the sheet closes it still shows what it showed.
  const last = useRef(rewind.preview)
  // Only a real preview is remembered. When it turns null on closing, the ref keeps the old one,
  // so the sheet does not go empty on its way out.
  if (rewind.preview) last.current = rewind.preview
  // A new reading hides the remembered preview, and with it the confirm button: otherwise the
  // numbers of an earlier rewind could be confirmed for this one.
  const shown = rewind.isReading ? null : last.current
  // Other kinds carry no file list here, so the layout below is then computed for zero files.
  const files = shown?.kind === 'default' ? shown.filesChanged : []
  const { width } = useWindowDimensions()
  // The width of the screen limits how many names are drawn. With 9 files and a visible count of
  // 4, four names appear and the line under them speaks of 5 more.
  const { visibleFileCount } = buildRewindPreviewLayout({ screenWidth: width, fileCount: files.length })
  // An error and an empty result share one line of text; a default preview has no note and shows
  // its files instead.
  const note = shown?.kind === 'error' ? shown.errorText : shown?.kind === 'empty' ? shown.note : null
  return (
    <ContextSheet
      visible={rewind.isReading || rewind.preview !== null}
      title={t('interaction.rewind.title')}
      onClose={rewind.close}
      footer={
        shown && isCommitReadyRewindState(shown) ? (
          <MainWindowActionButton
            action={{
              label: t('interaction.rewind.confirm'),
              tone: 'danger-solid',
              busy: rewind.isBusy,
              onPress: () => void rewind.commit(),
              testID: 'session.rewindConfirm',
            }}
          />
        ) : undefined
      }
      testID="session.rewindSheet"
    >
      <View style={styles.body}>
        {rewind.isReading ? <RemoteListSyncingPlaceholder /> : null}
        {note ? <Text style={styles.note}>{note}</Text> : null}
        {shown?.kind === 'default' ? (
          <>
            <View style={styles.line}>
              <Text style={styles.note}>{t('interaction.rewind.files', { count: files.length })}</Text>
              <Text style={styles.added}>+{shown.insertions}</Text>
              <Text style={styles.removed}>−{shown.deletions}</Text>
            </View>
            <View style={styles.files}>
              {files.slice(0, visibleFileCount).map((file) => (
                <Text key={file} numberOfLines={1} ellipsizeMode="head" style={styles.file}>
                  {file}
                </Text>
              ))}
              {files.length > visibleFileCount ? (
                <Text style={styles.note}>
                  {t('interaction.rewind.moreFiles', { count: files.length - visibleFileCount })}
                </Text>
              ) : null}
            </View>
          </>
        ) : null}
      </View>
    </ContextSheet>
  )
}

const createStyles = (colors: Palette) =>
  ({
    body: { gap: spacing.md, paddingVertical: spacing.sm },
    line: { flexDirection: 'row', alignItems: 'baseline', gap: spacing.sm },
    note: { ...textStyles.bodySmall, color: colors.textSecondary, flexShrink: 1 },
    added: { ...textStyles.footnote, color: colors.statusDone },
    removed: { ...textStyles.footnote, color: colors.errorText },
    files: {
      gap: spacing.xs,
      padding: spacing.md,
      borderRadius: radius.control,
      backgroundColor: colors.surfaceListRow,
    },
    file: { ...textStyles.footnote, fontFamily: monoFont, color: colors.textPrimary },
  }) as const
