/*
 * Lists the remote sessions in groups that can be folded, under a header with the menu, a title
 * and a sign for syncing. Sessions from the store are grouped and flattened into rows, and folding
 * a group changes only the set of collapsed keys, from which the rows are derived again. Opening a
 * task goes through the navigation of the place the list stands in, and pulling down refreshes the
 * home.
 */
import { useCallback, useEffect, useMemo, useState } from 'react'
import { FlatList, RefreshControl, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useAuth } from '@/auth/auth-context'
import { useTranslation } from '@/i18n/use-translation'
import { verticalScrollStyle } from '@/platform/vertical-scroll'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { useRemoteSessions } from '@/sessions/store/use-session-store'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { MainWindowEmptyState, RemoteListSyncingPlaceholder } from '@/ui/empty-state'
import { useTaskListNavigation } from '@/ui/navigation/task-list-navigation'
import { useTaskListPlace } from '@/ui/panes/task-list-place'
import { QuietSyncIndicator } from '@/ui/quiet-sync-indicator'
import { Text } from '@/ui/text'
import { groupHomeSessions, type HomeGroup } from '../data/home-groups'
import { refreshHome, useHomeSyncState } from '../data/home-sync'
import { GroupHeader } from './group-header'
import { HomeMenu } from './home-menu'
import { SessionRow } from './session-row'

/** Beyond this, the eye loses the way from a title to its age. */
const MAX_ROW_WIDTH = 760

/**
 * A row without a session is a group's header, and that alone decides what renderItem draws. Task
 * rows carry their group too, because its kind decides whether they are indented.
 */
type Row = { key: string; group: HomeGroup; session?: RemoteSession; isLast: boolean }

/** All tasks on all computers, with their header: alone on the home screen, beside a conversation or in a drawer over it. */
export function HomeTaskList() {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const insets = useSafeAreaInsets()
  const { user } = useAuth()
  const { sidebar, currentSessionId, runNavigation } = useTaskListPlace()
  const navigate = useTaskListNavigation({ sidebar, runNavigation })
  const { devices, syncing } = useHomeSyncState()
  const sessions = useRemoteSessions()
  // Holds the folded groups rather than the open ones, so a group that turns up for the first time
  // is open. The set lives as long as this component and is not stored.
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set())
  // Kept apart from syncing, so that a sync nobody pulled for shows only the quiet sign in the
  // header and not the spinner of the list.
  const [pulling, setPulling] = useState(false)
  const now = useMinute()

  // The minute is not among the dependencies: when it moves on, the rows get a new age without
  // being grouped again.
  const rows = useMemo(() => listRows(groupHomeSessions(sessions), collapsed), [sessions, collapsed])
  const toggle = useCallback((key: string) => {
    setCollapsed((current) => {
      // The set is copied because React ignores an update that returns the same reference. delete
      // answers false for a key that was not there, which is then added: from {a}, toggling a
      // gives {} and toggling b gives {a, b}.
      const next = new Set(current)
      if (!next.delete(key)) next.add(key)
      return next
    })
  }, [])
  const open = useCallback(
    ({ id, deviceLinkDeviceId = '', deviceLinkDeviceName = '' }: RemoteSession) => {
      // A device id or name that is undefined becomes an empty string, so the route gets a value
      // for all three parameters.
      const params = { sessionId: id, deviceId: deviceLinkDeviceId, deviceName: deviceLinkDeviceName }
      navigate({ pathname: '/sessions/[sessionId]', params })
    },
    [navigate],
  )
  const pull = async () => {
    setPulling(true)
    await refreshHome()
    setPulling(false)
  }
  return (
    <View style={[styles.screen, { paddingTop: insets.top }]} testID="home.taskList">
      <View style={styles.header}>
        <HomeMenu />
        <View style={styles.title}>
          <Text accessibilityRole="header" numberOfLines={1} style={styles.titleText}>
            {t('home.list.allComputers')}
          </Text>
          <QuietSyncIndicator active={syncing} />
        </View>
        <View style={styles.headerSlot} />
      </View>
      <FlatList
        key={user?.id}
        style={verticalScrollStyle}
        data={rows}
        keyExtractor={(row) => row.key}
        renderItem={({ item: { group, session, isLast } }) =>
          session ? (
            <SessionRow
              session={session}
              selected={session.id === currentSessionId}
              indented={group.kind === 'project'}
              isLast={isLast}
              now={now}
              onOpen={open}
            />
          ) : (
            <GroupHeader group={group} collapsed={collapsed.has(group.key)} onToggle={toggle} />
          )
        }
        refreshControl={<RefreshControl refreshing={pulling} onRefresh={pull} />}
        contentContainerStyle={[styles.content, { paddingBottom: insets.bottom + spacing.xxl }]}
        ListEmptyComponent={
          devices === null || syncing ? (
            <RemoteListSyncingPlaceholder />
          ) : (
            <NothingYet hasComputers={devices.length > 0} />
          )
        }
      />
    </View>
  )
}

/**
 * Drawn only when the devices are known and no sync is running; until then the placeholder stands
 * in, so that a list still being filled is not called empty.
 */
function NothingYet({ hasComputers }: { hasComputers: boolean }) {
  const { t } = useTranslation()
  return hasComputers ? (
    <MainWindowEmptyState title={t('home.empty.noTasksTitle')} copy={t('home.empty.noTasksCopy')} testID="home.empty" />
  ) : (
    <MainWindowEmptyState
      title={t('home.empty.noComputersTitle')}
      copy={t('home.empty.noComputersCopy')}
      testID="home.empty"
    />
  )
}

/**
 * Puts each group's header before its tasks, in the order given. An open group of three tasks
 * makes four rows, the last with isLast set; a collapsed one makes only its header, which stays so
 * that it can be opened again.
 */
function listRows(groups: HomeGroup[], collapsed: ReadonlySet<string>): Row[] {
  return groups.flatMap((group) => [
    { key: group.key, group, isLast: false },
    ...(collapsed.has(group.key) ? [] : group.sessions).map((session, index) => ({
      key: session.id,
      group,
      session,
      isLast: index === group.sessions.length - 1,
    })),
  ])
}

/** The ages in the list move on by themselves. */
function useMinute(): number {
  // Date.now is passed uncalled, so React asks it for the first value only and not at each render.
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    // One timer serves the whole list, so an age can lag by up to a minute. It is cleared on
    // unmount, or it would go on setting state.
    const timer = setInterval(() => setNow(Date.now()), 60_000)
    return () => clearInterval(timer)
  }, [])
  return now
}

const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    header: { height: 56, flexDirection: 'row', alignItems: 'center', paddingHorizontal: spacing.xs },
    headerSlot: { width: 44 },
    content: { width: '100%', maxWidth: MAX_ROW_WIDTH, alignSelf: 'center' },
    title: { flex: 1, flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: spacing.xs },
    titleText: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary },
  }) as const
