/*
 * Shows a block of suggested first tasks, either as the whole of an empty home or as a shorter
 * footer below existing tasks. A local index picks one batch of suggestion ids, and the id of a
 * row yields its icon, its translated label and hint, and its test id. Shuffling moves that index
 * and nothing else. Presses on a row or on the new-task button go straight to the callbacks, so
 * the parent decides what a task start means.
 */
import { BookOpen, FileText, FolderDown, Gauge, HardDrive, type LucideIcon, Shuffle } from 'lucide-react-native'
import { useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { REMOTE_TASK_SUGGESTION_BATCHES, type RemoteTaskSuggestionId } from '@/sessions/new-session/task-suggestions'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Touchable } from '@/ui/buttons/touchable'
import { StatusDot } from '@/ui/notices/status-dot'
import { Text } from '@/ui/text/text'
import { LinkRow } from '../rows/link-row'

/**
 * The full Record type makes the compiler ask for an icon as soon as RemoteTaskSuggestionId gains
 * a member. Two ids may share a picture, as findFile and summarizeDocument do.
 */
const ICONS: Record<RemoteTaskSuggestionId, LucideIcon> = {
  findFile: FileText,
  computerStatus: Gauge,
  projectProgress: BookOpen,
  downloads: FolderDown,
  summarizeDocument: FileText,
  storageUsage: HardDrive,
}

interface SuggestionsProps {
  /** The whole of an empty home, or below its first few tasks. */
  mode: 'empty' | 'footer'
  /**
   * Called from the primary button, which exists in 'empty' mode alone; a footer never calls it.
   */
  onNewSession(): void
  /**
   * Gets the id rather than the translated label, so the caller does not depend on the language
   * shown.
   */
  onSelect(id: RemoteTaskSuggestionId): void
}

/** First tasks that anybody can ask a computer for. */
export function RemoteTaskSuggestions({ mode, onNewSession, onSelect }: SuggestionsProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Position in the list of batches, kept for as long as the component is mounted; a new mount
  // begins at the first batch again. The modulo on shuffle wraps it: with three batches it goes 0,
  // 1, 2 and back to 0. If there were no batches, the lookup would give undefined and the optional
  // call would draw no rows.
  const [batch, setBatch] = useState(0)
  // Both modes share the caption, the shuffle button and the rows. This flag adds the status line,
  // the new-task button and the sync hint, and picks the longer set of heading texts.
  const isEmpty = mode === 'empty'
  // Keys are relative to this prefix: text('items.downloads.label') reads
  // devices.list.taskSuggestions.items.downloads.label. A new suggestion id therefore needs a
  // label and a hint under items.
  const text = (key: string) => t(`devices.list.taskSuggestions.${key}`)
  return (
    <View style={styles.block} testID={`home.taskSuggestions.${mode}`}>
      {isEmpty ? (
        <View style={styles.line}>
          <StatusDot tone="ready" />
          <Text style={styles.note}>{text('connected')}</Text>
        </View>
      ) : null}
      <Text accessibilityRole="header" style={isEmpty ? styles.headline : styles.title}>
        {text(isEmpty ? 'title' : 'footerTitle')}
      </Text>
      <Text style={styles.copy}>{text(isEmpty ? 'copy' : 'footerCopy')}</Text>
      {isEmpty ? (
        <MainWindowActionButton
          style={styles.start}
          action={{
            label: text('newTask'),
            tone: 'primary',
            onPress: onNewSession,
            testID: 'home.taskSuggestions.newTask',
          }}
        />
      ) : null}
      <View style={styles.heading}>
        <Text style={styles.caption}>{text('tryThese')}</Text>
        <Touchable
          accessibilityLabel={text('shuffle')}
          onPress={() => setBatch((batch + 1) % REMOTE_TASK_SUGGESTION_BATCHES.length)}
          testID="home.taskSuggestions.shuffle"
          style={styles.shuffle}
        >
          <Shuffle size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
          <Text style={styles.note}>{text('shuffle')}</Text>
        </Touchable>
      </View>
      {REMOTE_TASK_SUGGESTION_BATCHES[batch]?.map((id) => (
        <LinkRow
          key={id}
          icon={ICONS[id]}
          title={text(`items.${id}.label`)}
          onPress={() => onSelect(id)}
          testID={`home.taskSuggestions.${id}`}
          style={styles.row}
        >
          <Text style={styles.note}>{text(`items.${id}.hint`)}</Text>
        </LinkRow>
      ))}
      {isEmpty ? <Text style={styles.foot}>{text('syncHint')}</Text> : null}
    </View>
  )
}

/**
 * The const assertion keeps values such as 'row' as literal types; widened to string they would no
 * longer fit the style types.
 */
const createStyles = (colors: Palette) =>
  ({
    block: { gap: spacing.sm, padding: spacing.lg, paddingTop: spacing.xxl },
    line: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    note: { ...textStyles.footnote, color: colors.textSecondary },
    headline: { ...textStyles.headline, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    title: { ...textStyles.title, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    copy: { ...textStyles.bodySmall, color: colors.textSecondary },
    start: { alignSelf: 'flex-start', marginTop: spacing.lg },
    heading: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', marginTop: spacing.xl },
    caption: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.textSecondary },
    shuffle: { minHeight: 44, flexDirection: 'row', alignItems: 'center', gap: spacing.xs },
    row: { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.border },
    foot: { ...textStyles.footnote, marginTop: spacing.xl, textAlign: 'center', color: colors.textSecondary },
  }) as const
