/*
 * Turns one entry of the home list into the row that draws it. A switch on the entry's kind picks
 * the component and hands it the callbacks it needs from one record of handlers. Nothing here
 * keeps state: a press travels up through that record with the entry, key or task it concerns, and
 * any change comes back down as new props. Task rows face a further choice, whether they can be
 * swiped and long pressed, which depends on the item and on whether tasks are being selected.
 */
import { Crown, FileText } from 'lucide-react-native'
import { memo } from 'react'
import { Pressable, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { mobileInteractionStyles } from '@/ui/buttons/interaction-styles'
import { Text } from '@/ui/text/text'
import type { HomeFolderRow } from '../../data/list/home-rows'
import type { HomeProjectMachineIdentity } from '../../data/list/project-machines'
import type { OwnedSharedTask } from '../../data/list/shared-group'
import { conversationSearchAllowsLocalWrites } from '../../data/search/search-list-item'
import type { ProjectDrag } from '../drag/use-project-drag'
import {
  HOME_BLOCK_GAP,
  HOME_MORE_HEIGHT,
  type HomeListEntry,
  type HomeTaskEntry,
  type HomeTaskSource,
} from '../list/home-list-entries'
import { type SessionSwipeControls, SwipeableSessionRow } from '../swipe/swipeable-session-row'
import { FolderHeader } from './folder-header'
import { homeListStyles } from './home-list-styles'
import { HomeSessionRow } from './home-session-row'
import { ProjectRow } from './project-row'

/** What the rows ask of the screen; the same record as long as the screen lives. */
export interface HomeListHandlers {
  onPressTask(entry: HomeTaskEntry): void
  onOpenSharedTask(task: OwnedSharedTask): void
  onToggleSection(section: 'pinned' | 'shared'): void
  onToggleProject(projectKey: string): void
  onNewTask(project: HomeFolderRow | null): void
  /**
   * The key comes from two places: the key of a folder's row, or the listKey of a line that leads
   * to more.
   */
  onOpenList(listKey: string): void
  onSearchProject(row: HomeFolderRow): void
}

interface HomeListRowProps {
  entry: HomeListEntry
  /** Its conversation is the one in front. */
  current: boolean
  /** Null unless tasks are being selected. */
  selected: boolean | null
  /**
   * Read by folder rows alone, as is drag; the other kinds ignore both.
   */
  machine?: HomeProjectMachineIdentity
  drag: ProjectDrag | null
  /**
   * A task row takes the whole record, a folder row just its registry.
   */
  swipe: SessionSwipeControls
  handlers: HomeListHandlers
}

/** One line of the home, drawn again only when it says something else. */
export const HomeListRow = memo(function HomeListRow(props: HomeListRowProps) {
  // The memo compares props by identity, not by content. The entry, the drag, the swipe controls
  // and the handlers must therefore stay the same objects while nothing changes; a record built
  // anew on every render of the list would redraw all rows.
  const { entry, drag, swipe, handlers } = props
  // There is no default, so a new kind of entry needs a case of its own; without one the function
  // would end with undefined.
  switch (entry.kind) {
    case 'section':
      return <SectionHeader entry={entry} onToggle={handlers.onToggleSection} />
    case 'folder':
      return (
        <ProjectRow
          row={entry.row}
          collapsed={entry.collapsed}
          machine={props.machine}
          registry={swipe.registry}
          drag={drag}
          onToggle={handlers.onToggleProject}
          onNewTask={handlers.onNewTask}
          onOpenTasks={(row) => handlers.onOpenList(row.key)}
          onSearch={handlers.onSearchProject}
        />
      )
    case 'more':
      return <MoreRow entry={entry} onOpen={handlers.onOpenList} />
    case 'sharedTask':
      return <SharedTaskRow entry={entry} onOpen={handlers.onOpenSharedTask} />
    case 'task':
      return (
        <View style={entry.spaced && { paddingTop: HOME_BLOCK_GAP }}>
          <TaskRow {...props} entry={entry} />
        </View>
      )
  }
})

/**
 * Typed as a full record, so that a new source does not compile until it has an id. TaskRow also
 * adds ".swipe" to these for the wrapper around the row.
 */
const TEST_IDS: Record<HomeTaskSource, string> = {
  pinned: 'home.pinnedRow',
  project: 'home.projectSessionRow',
  chat: 'home.chatRow',
  search: 'home.searchSessionRow',
  shared: 'home.sharedSessionRow',
  run: 'home.automationChild',
  device: 'deviceDetail.sessionRow',
}

function TaskRow({ entry, current, selected, swipe, handlers }: HomeListRowProps & { entry: HomeTaskEntry }) {
  const testID = TEST_IDS[entry.source]
  const { item } = entry
  // A hit may be older than the task; a group's row stands for many.
  const isOneTask = !item.automationGroup && conversationSearchAllowsLocalWrites(item)
  // The long press is given under the same two conditions as the swipe below, so both ways to a
  // task's actions come and go together. It passes on just the session of the entry.
  const row = (
    <HomeSessionRow
      entry={entry}
      current={current}
      selected={selected}
      onPress={handlers.onPressTask}
      onLongPress={isOneTask && selected === null ? ({ item: { session } }) => swipe.onShowOptions(session) : undefined}
      testID={testID}
    />
  )
  // The test is against null, not for truth: while tasks are being selected, an unticked row has
  // selected false and must lose its swipe as well. Starting or ending a selection thus adds or
  // removes the wrapper, which makes React mount the row afresh, so state kept inside
  // HomeSessionRow would not survive it.
  if (!isOneTask || selected !== null) return row
  return (
    <SwipeableSessionRow {...swipe} session={item.session} testID={`${testID}.swipe`}>
      {row}
    </SwipeableSessionRow>
  )
}

interface SectionProps {
  entry: Extract<HomeListEntry, { kind: 'section' }>
  onToggle: HomeListHandlers['onToggleSection']
}

function SectionHeader({ entry: { section, count, collapsed }, onToggle }: SectionProps) {
  const { t } = useTranslation()
  // The pinned section gets a spoken label that carries the count. The shared one passes
  // undefined, and FolderHeader then falls back on its title.
  const isPinned = section === 'pinned'
  return (
    <FolderHeader
      kind={section}
      title={t(isPinned ? 'devices.presentation.sessionList.section.pinned' : 'devices.list.shared')}
      accessibilityLabel={isPinned ? t('devices.list.a11y.pinnedConversations', { count }) : undefined}
      count={count}
      collapsed={collapsed}
      onToggle={() => onToggle(section)}
      testID={`home.${section}Header`}
    />
  )
}

interface MoreProps {
  entry: Extract<HomeListEntry, { kind: 'more' }>
  onOpen: HomeListHandlers['onOpenList']
}

function MoreRow({ entry: { listKey, count, depth, runs }, onOpen }: MoreProps) {
  const styles = useThemedStyles(homeListStyles)
  const { t } = useTranslation()
  // The entry says whether the hidden lines are runs or tasks, and that changes nothing but the
  // wording; the press opens listKey either way.
  const label = t(runs ? 'devices.list.moreRuns' : 'devices.list.moreTasks', { count })
  // The fixed height comes after the base style and so replaces its two-line height. The empty
  // view is 24 wide, the width of a task's icon cell, which puts the label under the titles of
  // tasks at the same depth.
  return (
    <Pressable
      accessibilityRole="button"
      onPress={() => onOpen(listKey)}
      testID="home.viewAll"
      style={({ pressed }) => [
        styles.sessionListRow,
        { height: HOME_MORE_HEIGHT, alignItems: 'center' },
        depth === 1 && styles.sessionListRowIndented,
        depth === 2 && styles.sessionListRowDeepIndented,
        pressed && mobileInteractionStyles.pressed,
      ]}
    >
      <View style={{ width: 24 }} />
      <Text numberOfLines={1} style={styles.sessionPreview}>
        {label}
      </Text>
    </Pressable>
  )
}

interface SharedTaskProps {
  entry: Extract<HomeListEntry, { kind: 'sharedTask' }>
  onOpen: HomeListHandlers['onOpenSharedTask']
}

/** A task that the user shares from a computer whose list does not have it. */
function SharedTaskRow({ entry: { task, divided }, onOpen }: SharedTaskProps) {
  // This row has a single line and offers neither swipe nor long press; a tap hands the task to
  // the screen. The crown has no text of its own, so the host role is spoken in the label. A row
  // that is not divided keeps its border and merely makes it transparent, so the content does not
  // shift.
  const { colors } = useTheme()
  const styles = useThemedStyles(homeListStyles)
  const { t } = useTranslation()
  const icon = { strokeWidth: iconStroke.thin, color: colors.textTertiary }
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={`${task.title}, ${t('sharedTask.roleHost')}`}
      onPress={() => onOpen(task)}
      testID="home.sharedOwnerRow"
      style={({ pressed }) => [
        styles.sessionListRow,
        styles.sessionListRowSingleLine,
        pressed && mobileInteractionStyles.pressed,
      ]}
    >
      <View style={[styles.sessionIconCell, styles.sessionIconCellSingleLine]}>
        <FileText size={iconSize.lg} {...icon} />
      </View>
      <View
        style={[
          styles.sessionListContent,
          styles.sessionListContentSingleLine,
          !divided && styles.sessionListContentNoDivider,
        ]}
      >
        <View style={styles.sessionTitleCluster}>
          <View testID={`home.sharedRoleSlot.owned.${task.sessionId}`}>
            <Crown size={iconSize.sm} {...icon} />
          </View>
          <Text numberOfLines={1} style={styles.sessionTitle}>
            {task.title}
          </Text>
        </View>
      </View>
    </Pressable>
  )
}
