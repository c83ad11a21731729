/*
 * Puts the home screen together: it waits for what was stored, runs the data through a chain of
 * hooks and lays out header, list and overlays. MobileHome ties the whole tree to the account,
 * RememberedHome holds it back until the stored state is there, and HomeScreenContent does the
 * rest. There, preferences lead to the list, the list to a presentation, and this, with folds and
 * search, to the entries, on which ordering and selecting build. Touches on rows come back through
 * one stable record of handlers, which reads the current folds, search and selection from a ref.
 */
import { useGlobalSearchParams } from 'expo-router'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useAuth } from '@/auth/auth-context'
import { useStore } from '@/lib/use-store'
import { restoreRemoteHistoryAhead } from '@/sessions/history-view/reads/remote-history-views'
import { newSessionRoute } from '@/sessions/new-session/new-session-entry'
import { useSharedTasks } from '@/sessions/shared-tasks/list/owned-shared-tasks'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { DisclosureScope, useDisclosure } from '@/ui/disclosure/disclosure-scope'
import { useAnimationVisibility } from '@/ui/motion/looping-animation'
import { Unfolding } from '@/ui/motion/unfolding'
import { useTaskListNavigation } from '@/ui/navigation/task-list-navigation'
import { useBackCloses } from '@/ui/navigation/use-back-closes'
import { useTaskListPlace } from '@/ui/panes/task-list-place'
import type { ViewRef } from '@/ui/view-ref'
import { centredColumn } from '@/ui/window/centred-column'
import { useHomeList } from '../data/list/use-home-list'
import { HomeRosterProvider } from '../data/roster/home-roster'
import { shouldReplaceListWithSearchResults } from '../data/search/search-list-item'
import { refreshHome, tasksRemembered } from '../data/sync/home-sync'
import { homeSyncState } from '../data/sync/home-sync-state'
import { taskListSessionTarget } from '../data/tasks/task-list-session-target'
import { HomeConnectionRow } from './connection/home-connection-row'
import { ProjectDragOverlay } from './drag/project-drag-overlay'
import { useProjectDrag } from './drag/use-project-drag'
import { useProjectOrder } from './drag/use-project-order'
import { HomeHeader } from './header/home-header'
import { OpenSearch } from './header/open-search'
import { computersWithScreen } from './header/remote-desktop-button'
import { useHomeSearch } from './header/use-home-search'
import { HomeChrome, HomeTeammates, SessionListActionOverlays } from './home-overlays'
import { HomeList } from './list/home-list'
import type { HomeTaskEntry } from './list/home-list-entries'
import { homePlaceholder } from './list/home-placeholder'
import { useMinuteNow } from './list/minute-clock'
import { HomeRowDisplayContext } from './list/row-display'
import { useHomeEntries } from './list/use-home-entries'
import { HomeNewTaskButton } from './new-task-button'
import type { HomeListHandlers } from './rows/home-list-row'
import { SelectionBar, SelectionHeader } from './selection/selection-bar'
import { useTaskSelection } from './selection/use-task-selection'
import { useSessionListActions } from './session-actions/use-session-list-actions'
import { HomeTeammatesSection, useHomeTeammates } from './teammates/home-teammates-section'
import type { AskedTeammates } from './teammates/teammate-sheets'
import { useStartPicture } from './use-start-picture'
import { type HomeView, useHomeView } from './view/home-view'
import { useHomeDisplay } from './view/use-home-display'
import { useHomeScope } from './view/use-home-scope'
import { useTeammateFilter } from './view/use-teammate-filter'

/** All tasks on all computers, with their header: alone on the home screen, beside a conversation or in a drawer over it. */
export function MobileHome() {
  // Nothing that one account has typed or chosen goes over to the next.
  return (
    <HomeRosterProvider key={useAuth().accountGeneration}>
      <RememberedHome />
    </HomeRosterProvider>
  )
}

/** Drawn only once what was stored is known: whole at the first time, and not for every read again. */
function RememberedHome() {
  const view = useHomeView()
  const teammates = useHomeTeammates()
  const hasTasks = useStore(tasksRemembered)
  const { preferenceReady } = useTheme()
  // All four must be ready, and nothing is drawn before. The hooks stand above this return, so
  // that their order holds while the answer changes from null to content.
  if (!preferenceReady || !view.hydrated || !hasTasks || !teammates.remembered) return null
  // The scope wraps the content from outside because HomeScreenContent and useHandlers call
  // useDisclosure themselves, and a context is only found above the component that asks.
  return (
    <DisclosureScope>
      <HomeScreenContent view={view} teammates={teammates} />
    </DisclosureScope>
  )
}

/**
 * Handed down rather than read a second time, so the content works with the very values that
 * RememberedHome has found ready.
 */
interface ContentProps {
  view: HomeView
  teammates: ReturnType<typeof useHomeTeammates>
}

/**
 * The order of the hooks follows the data: the teammate filter settles the preferences,
 * useHomeList needs these, scope and search need its presentation, and the entries need list and
 * search. Order and selection then take the keys and ids of those entries, and the handlers come
 * last, as they need the selection and the swipe registry.
 */
function HomeScreenContent({ view, teammates }: ContentProps) {
  const styles = useThemedStyles(createStyles)
  const insets = useSafeAreaInsets()
  const { sidebar, currentSessionId } = useTaskListPlace()
  // Shared by the project drag and the start picture, which both get the outermost view of the
  // screen.
  const root = useRef<ViewRef>(null)
  const [showsMenu, setShowsMenu] = useState(false)
  // Null while no teammate sheet is asked for. The section in the list, the menu and the sheets
  // themselves all set it.
  const [askedTeammates, askTeammates] = useState<AskedTeammates | null>(null)
  const { folds } = view
  // These preferences, and not those of the view, are what the list, the display and the handlers
  // below use.
  const { preferences, teammateKey, options: teammateOptions } = useTeammateFilter(view.preferences)
  const now = useMinuteNow()
  const syncing = useStore(homeSyncState, (state) => state.syncing)
  const selectedDeviceId = preferences.selectedDevice?.deviceId ?? null
  const { sessionId } = useGlobalSearchParams()
  // A route parameter can be missing or an array when it is repeated; only a single string counts
  // as the viewed session.
  const viewedSessionId = typeof sessionId === 'string' ? sessionId : null
  const sharedTasks = useSharedTasks()
  const list = useHomeList({ preferences, selectedDeviceId, sharedTasks, teammateKey, viewedSessionId, now })
  const home = list.presentation
  const scope = useHomeScope(view, home)
  // Takes the device from the presentation, not selectedDeviceId from the preferences above, which
  // served as input for the list.
  const search = useHomeSearch(view.session, home.selectedDeviceId)
  // The hook has to stay on the left of &&. On the right it would be skipped while the search is
  // closed, and the order of hooks would change between renders. Back closes the search only while
  // this screen is visible.
  useBackCloses(useAnimationVisibility() && search.isOpen, search.close)
  const { entries, projectKeys, taskIds } = useHomeEntries({ list, folds, search, now })
  // Gets the keys of the projects that stand in the entries now, so a folder that a search has
  // replaced isn't among them.
  const order = useProjectOrder({
    view,
    selectedDeviceId: home.selectedDeviceId,
    presentation: home,
    visibleKeys: projectKeys,
  })
  const display = useHomeDisplay({
    ...{ preferences, home, view, teammates: teammateOptions },
    ...{ projectOrder: order.projectOrder, onProjectOrder: order.choose },
  })
  const actions = useSessionListActions({ animateListChange: useDisclosure() })
  // The ids come from the entries as shown, so during a search they are those of the hits.
  const selection = useTaskSelection({ visibleIds: taskIds, patchSession: actions.patchSession })
  // Starting a drag closes a row that was swiped open, and the drop goes to the project order. The
  // drag exists in any order mode; whether the list may use it is decided where it is passed on.
  const drag = useProjectDrag({ root, onStart: actions.swipeRegistry.closeOpenRow, onDrop: order.drop })
  const { selectedDevice } = preferences
  const handlers = useHandlers({ folds, search, selection, selectedDevice, registry: actions.swipeRegistry })
  // A context value that was a new object at each render would draw all its readers again, so it
  // changes only with the two preferences it holds.
  const rowDisplay = useMemo(
    () => ({ taskInfoFields: preferences.taskInfoFields, viewMode: preferences.viewMode }),
    [preferences.taskInfoFields, preferences.viewMode],
  )
  // An empty selection still counts as selecting; only null ends it.
  const isSelecting = selection.chosen !== null
  const { isFiltering } = display
  // Uses the same test as useHomeEntries, so that entries and placeholder agree on whether hits
  // have taken the list's place. Null sends homePlaceholder on to the sync state and the filters.
  const searchStatus = shouldReplaceListWithSearchResults(search.query, search.status) ? search.status : null
  const placeholder = useStore(homeSyncState, (sync) => homePlaceholder({ home, sync, isFiltering, searchStatus }))
  // Wanted only for the plain home: not in the sidebar, not while selecting and not with the
  // search open.
  useStartPicture(root, !sidebar && !isSelecting && !search.isOpen)
  // The placeholder is computed even when there are entries, so it says nothing by itself: during
  // a sync it is 'loading' although tasks may be listed. Both flags therefore ask for an empty
  // list as well.
  const showsGuide = entries.length === 0 && placeholder === 'guide'
  const showsFailure = entries.length === 0 && placeholder === 'unavailable'
  // Selecting swaps the header for its own, adds the bar and takes away the button for a new task.
  // The guide also goes without that button, and both guide and failure suppress the connection
  // row. The drag overlay is always given the drag, while the list gets it only when dragging is
  // allowed.
  return (
    <HomeRowDisplayContext.Provider value={rowDisplay}>
      <View ref={root} style={[styles.screen, { paddingTop: insets.top }]} testID="home.taskList">
        {isSelecting ? (
          <SelectionHeader selection={selection} />
        ) : (
          <HomeHeader
            title={scope.title}
            syncing={syncing}
            plain={showsGuide}
            scope={scope}
            display={display}
            screens={computersWithScreen(home)}
            onOpenMenu={() => setShowsMenu(true)}
            onSearch={search.isOpen ? search.close : search.open}
          />
        )}
        <View style={centredColumn}>
          <HomeConnectionRow home={home} suppressed={showsGuide || showsFailure} />
          <Unfolding open={search.isOpen}>
            <OpenSearch search={search} />
          </Unfolding>
          {/* Comes with the tasks: unfolding after them, it would move them from under the finger. */}
          {entries.length > 0 ? (
            <HomeTeammatesSection
              entries={teammates.entries}
              shown={view.showsTeammates && !search.isOpen}
              disabled={isSelecting}
              onAsk={askTeammates}
            />
          ) : null}
        </View>
        <HomeList
          entries={entries}
          home={home}
          placeholder={placeholder}
          isNarrowed={isFiltering || search.query.trim() !== ''}
          currentSessionId={currentSessionId}
          selected={selection.chosen}
          drag={order.projectOrder === 'custom' && !isSelecting ? drag : null}
          swipe={actions.sessionSwipeControls}
          handlers={handlers}
          isTextMode={preferences.viewMode === 'text'}
          onRefresh={refreshHome}
          onResetFilters={() => display.onAction('filter.reset')}
        />
        {isSelecting ? <SelectionBar selection={selection} /> : null}
        {isSelecting || showsGuide ? null : <HomeNewTaskButton onPress={() => handlers.onNewTask(null)} />}
        <ProjectDragOverlay drag={drag} />
        <HomeChrome
          open={showsMenu}
          onClose={() => setShowsMenu(false)}
          onOpenSearch={search.open}
          onOpenTeammates={() => askTeammates({ kind: 'all' })}
        />
        <HomeTeammates asked={askedTeammates} entries={teammates.entries} onAsk={askTeammates} />
        <SessionListActionOverlays actions={actions} onSelect={selection.start} />
      </View>
    </HomeRowDisplayContext.Provider>
  )
}

/**
 * What changes from render to render. The handlers must reach these through the ref and not
 * capture them, or they would go on using old values.
 */
interface HandlerInput {
  folds: HomeView['folds']
  search: ReturnType<typeof useHomeSearch>
  selection: ReturnType<typeof useTaskSelection>
  selectedDevice: HomeView['preferences']['selectedDevice']
  registry: ReturnType<typeof useSessionListActions>['swipeRegistry']
}

/** One record for all rows and all time: a row must not be drawn again because the screen was. */
function useHandlers(input: HandlerInput): HomeListHandlers {
  const { sidebar, runNavigation } = useTaskListPlace()
  const navigate = useTaskListNavigation({ sidebar, runNavigation })
  const changeList = useDisclosure()
  const latest = useRef(input)
  // Without dependencies this runs after each commit, so a touch finds the values of the screen it
  // touched. The ref object itself never changes and thus needs no place in the memo below.
  useEffect(() => {
    latest.current = input
  })
  const open = useCallback(
    ({ item }: HomeTaskEntry) => {
      // Without a target the press does nothing. The device is looked up through a function, so
      // the store is asked at the time of the press.
      const target = taskListSessionTarget(item, (id) => remoteSessionStore.getSessionDeviceId(id))
      if (!target) return
      // Comes before the navigation, so that restoring the history starts before the conversation
      // is opened.
      restoreRemoteHistoryAhead(target.deviceId, target.sessionId)
      // The same message can be looked for again.
      const request = target.focusClientId && { focusRequestKey: String(Date.now()) }
      // Where there is no message to focus, request is a falsy value and spreading it adds no
      // parameter. Where there is one, the time makes the key differ from that of an earlier
      // press.
      navigate({ pathname: '/sessions/[sessionId]', params: { ...target, ...request } })
    },
    [navigate],
  )
  return useMemo(
    () => ({
      // The cases are tried in order: an open swiped row, a running selection, a group of
      // automations, and last the task itself. While selecting, a press on a group thus toggles
      // its choice and not its fold.
      onPressTask(entry) {
        const { folds, selection, registry } = latest.current
        // Where a row was open, the tap is spent on closing it and doesn't also open or select a
        // task.
        if (registry.closeOpenRow()) return
        const { automationGroup: group } = entry.item
        if (selection.chosen) selection.toggle(entry.item)
        else if (group) changeList(() => folds.toggleAutomationGroup(group.key))
        else open(entry)
      },
      onOpenSharedTask: ({ sharedTaskId }) => navigate({ pathname: '/shared-session', params: { sharedTaskId } }),
      // Any section other than 'pinned' toggles the shared tasks.
      onToggleSection(section) {
        const { folds } = latest.current
        changeList(section === 'pinned' ? folds.togglePinned : folds.toggleShared)
      },
      onToggleProject: (key) => changeList(() => latest.current.folds.toggleProject(key)),
      onOpenList: (key) => changeList(() => latest.current.folds.openList(key)),
      // Null comes from the screen's own button, a row from a project in the list.
      onNewTask(row) {
        const { deviceId, deviceName, workingDir } = row?.project ?? {}
        // Alone, the button begins where the home looks.
        const { selectedDevice } = latest.current
        // A project on device 'desk' gives that id with its name. Null, or a project without a
        // device id, falls back to the selected device, which may be undefined; the project's
        // working directory is kept even then.
        const device = deviceId ? { deviceId, deviceName } : { deviceId: selectedDevice?.deviceId }
        navigate(newSessionRoute({ ...device, workingDir }))
      },
      onSearchProject: ({ project }) => latest.current.search.openFor(project),
    }),
    [open, navigate, changeList],
  )
}

const createStyles = (colors: Palette) => ({ screen: { flex: 1, backgroundColor: colors.surface } }) as const
