/*
 * Draws a task, or a group of automation runs, as one pressable row with a mark, a title, facts
 * beside it and often a second line. The entry brings the content, while the display settings
 * decide between a text mode of single lines and the fuller form. From these the row first derives
 * its height, status, draft and line count, and the markup below just reads the results. While
 * tasks are being selected, a tick takes the place of the status mark. Presses hand the whole
 * entry back to the caller.
 */
import { ChevronDown, ChevronRight, Crown, UsersRound } from 'lucide-react-native'
import { Pressable, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { formatRemoteSessionSidebarTime } from '@/labels/tasks/session-times'
import { normalizeTaskTags } from '@/labels/tasks/task-tags'
import { useStore } from '@/lib/use-store'
import { onSecondaryClick } from '@/platform/touch/mouse-clicks'
import { unsentDrafts } from '@/sessions/composer/drafts/mobile-composer-drafts'
import { TaskTagDots } from '@/sessions/tags/task-tag-dots'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { mobileInteractionStyles } from '@/ui/buttons/interaction-styles'
import { Text } from '@/ui/text/text'
import { automationGroupPreview, resolveMobileSessionRowStatus } from '../../data/list/row-status'
import type { RemoteSessionListItem } from '../../data/tasks/session-list-item'
import { type HomeTaskEntry, homeTaskHeight } from '../list/home-list-entries'
import { useMinuteNow } from '../list/minute-clock'
import { useHomeRowDisplay } from '../list/row-display'
import { SelectionMark } from '../selection/selection-mark'
import { AutomationTimerIcon } from './automation-timer-icon'
import { homeListStyles, SESSION_ROW_LONG_PRESS_MS } from './home-list-styles'
import { HomeSessionInfoMeta } from './session-info-meta'
import { SessionStatusMark } from './session-status-mark'
import { StatusGlyph } from './status-glyph'

interface HomeSessionRowProps {
  entry: HomeTaskEntry
  /** Its conversation is the one in front. */
  current: boolean
  /** Null unless tasks are being selected. */
  selected: boolean | null
  onPress: (entry: HomeTaskEntry) => void
  /**
   * Left out where the task has no actions to offer; the secondary click of a mouse then does
   * nothing either.
   */
  onLongPress?: (entry: HomeTaskEntry) => void
  testID: string
}

/** One task: what it is about, what it does now, and whether it waits for somebody. */
export function HomeSessionRow({ entry, current, selected, onPress, onLongPress, testID }: HomeSessionRowProps) {
  const { item, running, depth, divided, preview, expanded, label } = entry
  const { colors } = useTheme()
  const styles = useThemedStyles(homeListStyles)
  const { viewMode } = useHomeRowDisplay()
  const isTextMode = viewMode === 'text'
  // The height is worked out from the entry and not measured, and it gets the same text mode flag
  // as isSingleLine below. The two must agree, or a second line would be drawn in a row too low
  // for it.
  const height = homeTaskHeight(entry, isTextMode)
  const { status } = resolveMobileSessionRowStatus(item, running, expanded)
  // Either source is enough: the drafts held in the local store or the flag on the session. The
  // hook has to stay on the left of the "or", since on the right it would be skipped whenever the
  // flag is true, and React needs the same hooks in every render.
  const hasDraft = useStore(unsentDrafts, (ids) => ids.has(item.session.id)) || item.session.hasDraft === true
  const detail = isTextMode ? null : preview
  // Text mode has one line for everything. Otherwise a task has two lines if it has a preview, and
  // a group has two even without one, because its second line holds the timer and the summary. A
  // label alone does not open a second line, so without a preview it is not shown.
  const isSingleLine = !detail && !(item.automationGroup && !isTextMode)
  // Both null and false count as not ticked. A chosen row is tinted, loses its divider and shows
  // its quiet text in the primary colour.
  const isChosen = current || selected === true
  // Used for the spoken label alone. The time that is seen comes from HomeSessionInfoMeta, which
  // shows it if the settings ask for it.
  const age = formatRemoteSessionSidebarTime(item.lastActivityAt)
  const openMenu = onLongPress && (() => onLongPress(entry))
  // Empty parts drop out of the spoken label, so a task without a preview is read as title and age
  // with one comma between. The status mark is told that nothing runs while the task awaits
  // somebody, even if running is true. The glyph for the status moves from the second line to the
  // title's line when there is no second line.
  return (
    <Pressable
      {...onSecondaryClick(openMenu)}
      accessibilityRole="button"
      accessibilityLabel={[item.title, detail, age].filter(Boolean).join(', ')}
      aria-selected={isChosen || undefined}
      aria-expanded={expanded}
      delayLongPress={SESSION_ROW_LONG_PRESS_MS}
      onLongPress={openMenu}
      onPress={() => onPress(entry)}
      testID={testID}
      style={({ pressed, hovered }: { pressed: boolean; hovered?: boolean }) => [
        styles.sessionListRow,
        { height },
        depth === 1 && styles.sessionListRowIndented,
        depth === 2 && styles.sessionListRowDeepIndented,
        hovered && styles.sessionListRowHovered,
        isChosen && styles.sessionListRowSelected,
        pressed && mobileInteractionStyles.pressed,
      ]}
    >
      <View style={[styles.sessionIconCell, isSingleLine && styles.sessionIconCellSingleLine]}>
        {selected === null ? (
          <SessionStatusMark
            item={item}
            running={running && status !== 'awaiting'}
            showDraftIndicator={hasDraft && !item.automationGroup}
          />
        ) : (
          <SelectionMark selected={selected} />
        )}
      </View>
      <View
        style={[
          styles.sessionListContent,
          isSingleLine && styles.sessionListContentSingleLine,
          (!divided || isChosen) && styles.sessionListContentNoDivider,
        ]}
      >
        <View style={styles.sessionTitleRow}>
          <View style={styles.sessionTitleCluster}>
            <SharedRoleMark role={entry.sharedRole} />
            <Text numberOfLines={1} style={styles.sessionTitle}>
              {item.title}
            </Text>
            <TaskTagDots
              tags={normalizeTaskTags(item.session.tags)}
              maxVisible={3}
              surfaceColor={isChosen ? colors.surfaceListExpanded : undefined}
            />
            {expanded === undefined ? null : <GroupChevron expanded={expanded} />}
          </View>
          <HomeSessionInfoMeta item={item} textStyle={[styles.sessionTime, isChosen && styles.sessionPreviewWaiting]} />
          {isSingleLine ? <StatusGlyph status={status} /> : null}
        </View>
        {isSingleLine ? null : (
          <View style={styles.sessionPreviewRow}>
            {item.automationGroup ? (
              <>
                <AutomationTimerIcon paused={item.scheduleInfo?.scheduleStatus === 'paused'} />
                <AutomationGroupPreviewText item={item} sessionCount={item.automationGroup.sessionCount} />
              </>
            ) : (
              <Text
                numberOfLines={1}
                style={[styles.sessionPreview, (status === 'awaiting' || isChosen) && styles.sessionPreviewWaiting]}
              >
                {[label, detail].filter(Boolean).join(' · ')}
              </Text>
            )}
            <StatusGlyph status={status} />
          </View>
        )}
      </View>
    </Pressable>
  )
}

/**
 * A component of its own, so that the minute clock is followed just by rows that show a group, and
 * a tick redraws this text instead of the whole row.
 */
function AutomationGroupPreviewText({ item, sessionCount }: { item: RemoteSessionListItem; sessionCount: number }) {
  const styles = useThemedStyles(homeListStyles)
  const { t } = useTranslation()
  return (
    <Text numberOfLines={1} style={styles.sessionPreview}>
      {automationGroupPreview(item, sessionCount, t, useMinuteNow())}
    </Text>
  )
}

/**
 * Drawn where expanded is true or false; an ordinary task has it undefined and gets no chevron.
 */
function GroupChevron({ expanded }: { expanded: boolean }) {
  const { colors } = useTheme()
  const Chevron = expanded ? ChevronDown : ChevronRight
  return <Chevron size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
}

/**
 * Without a role nothing is drawn; any role other than "owned" gets the sign with several people.
 */
function SharedRoleMark({ role }: { role: HomeTaskEntry['sharedRole'] }) {
  const { colors } = useTheme()
  if (!role) return null
  const Mark = role === 'owned' ? Crown : UsersRound
  return <Mark size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
}
