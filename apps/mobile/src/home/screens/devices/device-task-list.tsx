/*
 * Shows one computer's tasks under their section headings, using the same rows and list component
 * as the home list. Entries arrive already flattened; this code works out their heights, picks a
 * heading or a task row for each, and chooses what stands in for an empty list. Selection, swiping
 * and handlers belong to the caller and are passed through.
 */
import { useMemo } from 'react'
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { MainWindowEmptyState, RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { Text } from '@/ui/text/text'
import { EntryList } from '../list/entry-list'
import { type HomeListHandlers, HomeListRow } from '../rows/home-list-row'
import type { SessionSwipeControls } from '../swipe/swipeable-session-row'
import { type DeviceHeadingEntry, type DeviceTaskEntry, deviceEntryHeight } from './device-task-entries'

interface ListProps {
  entries: readonly DeviceTaskEntry[]
  /** Null while nothing is being selected. */
  selected: readonly string[] | null
  swipe: SessionSwipeControls
  handlers: HomeListHandlers
  /** What an empty list says; null while that is not known yet. */
  empty: { title: string; copy: string } | null
  onRefresh(): Promise<void>
}

export function DeviceTaskList({ entries, selected, swipe, handlers, empty, onRefresh }: ListProps) {
  // One height per entry at the same index, so both arrays must come from the same entries.
  const heights = useMemo(() => entries.map(deviceEntryHeight), [entries])
  const renderEntry = (entry: DeviceTaskEntry) => {
    if (entry.kind === 'heading') return <Heading entry={entry} />
    // Three answers are possible: null when nothing is being selected or the line isn't a task,
    // otherwise true or false for whether its session is chosen. Testing for null matters, since
    // an empty selection still means that selecting is on.
    const isChosen = entry.kind === 'task' && selected !== null ? selected.includes(entry.item.session.id) : null
    return <HomeListRow current={false} drag={null} selected={isChosen} {...{ entry, swipe, handlers }} />
  }
  return (
    <EntryList
      {...{ entries, heights, renderEntry, swipe, onRefresh }}
      ListEmptyComponent={
        empty ? (
          <MainWindowEmptyState centered {...empty} style={{ paddingTop: spacing.xxl }} testID="deviceDetail.empty" />
        ) : (
          <RemoteListSyncingPlaceholder testID="deviceDetail.syncing" />
        )
      }
      testID="deviceDetail.list"
    />
  )
}

function Heading({ entry }: { entry: DeviceHeadingEntry }) {
  const styles = useThemedStyles(createStyles)
  // Takes its height from the function that also fills the heights array, so the drawn heading
  // can't differ from the space reckoned for it.
  return (
    <View style={[styles.heading, { height: deviceEntryHeight(entry) }]}>
      <Text accessibilityRole="header" numberOfLines={1} style={styles.title}>
        {entry.title}
      </Text>
      <Text style={styles.count}>{entry.count}</Text>
    </View>
  )
}

/**
 * The count uses the smaller footnote text but the line height of the title, which keeps the two
 * level when aligned at their lower ends.
 */
const createStyles = (colors: Palette) =>
  ({
    heading: {
      flexDirection: 'row',
      alignItems: 'flex-end',
      gap: spacing.sm,
      paddingHorizontal: spacing.lg,
      paddingBottom: spacing.xs,
    },
    title: { ...textStyles.body, flexShrink: 1, color: colors.textSecondary },
    count: { ...textStyles.footnote, lineHeight: textStyles.body.lineHeight, color: colors.textSecondary },
  }) as const
