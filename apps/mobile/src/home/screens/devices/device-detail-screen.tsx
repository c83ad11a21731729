/*
 * Shows one computer's tasks with filter, search, multiple selection and session import. The outer
 * component works out id and name and remounts the content when the signed-in key or the id
 * changes, so its local state starts anew. The content picks one array of entries, the filtered
 * list or the search hits, and both the rows on screen and the ids open to selection come from it.
 * Row presses go through handlers that keep their identity and read the current input from a ref.
 */
import { useIsFocused, useLocalSearchParams, useRouter } from 'expo-router'
import { Import, Search } from 'lucide-react-native'
import { useEffect, useMemo, useRef, useState } from 'react'
import { View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { ConnectionBanner, useShowConnectionBanner } from '@/device-link/notice/connection-banner'
import { useDeviceLinkState } from '@/device-link/provider/device-link-context'
import { useUnresponsiveDevices } from '@/device-link/provider/device-status-hooks'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { RemoteSessionStoreSubscriptionGate } from '@/sessions/store/subscription-gate'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { DisclosureScope, useDisclosure } from '@/ui/disclosure/disclosure-scope'
import { goBackGuarded } from '@/ui/navigation/go-back-guarded'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { SimpleStackHeader } from '@/ui/navigation/simple-stack-header'
import { useBackCloses } from '@/ui/navigation/use-back-closes'
import { MountOnFirstOpen } from '@/ui/panes/mount-on-first-open'
import { HomeViewSession } from '../../data/home-view-session'
import { type ConversationSearchListItem, shouldReplaceListWithSearchResults } from '../../data/search/search-list-item'
import { homeSyncState } from '../../data/sync/home-sync-state'
import { deviceSessionEmptyState } from '../../data/tasks/session-overview'
import type { RemoteSessionStatusFilter } from '../../data/tasks/session-sections'
import { sessionIdsForListItem } from '../../data/tasks/session-selection'
import { OpenSearch } from '../header/open-search'
import { useHomeSearch } from '../header/use-home-search'
import { SessionListActionOverlays } from '../home-overlays'
import { buildHomeSearchEntries, type HomeTaskEntry } from '../list/home-list-entries'
import type { HomeListHandlers } from '../rows/home-list-row'
import { SelectionBar, SelectionHeader } from '../selection/selection-bar'
import { useTaskSelection } from '../selection/use-task-selection'
import { useSessionListActions } from '../session-actions/use-session-list-actions'
import { SessionImportSheet } from '../session-import/session-import-sheet'
import { DeviceFilterBar } from './device-filter-bar'
import { DeviceTaskList } from './device-task-list'
import { useDeviceTaskList } from './use-device-task-list'
import { useDeviceTasks } from './use-device-tasks'
import { useSignedInKey } from './use-signed-in-key'

/** The tasks of one computer. */
export function DeviceDetailScreen() {
  const { deviceId = '', name } = useLocalSearchParams<{ deviceId: string; name?: string }>()
  // A link from outside brings the id alone.
  const knownName = useStore(homeSyncState, ({ devices }) => devices?.find((item) => item.device.deviceId === deviceId))
    ?.device.name
  // The route's name comes first, then the synced one; with neither, the empty name makes the
  // header show its unknown-device title. The gate is enabled only while the screen has focus.
  return (
    <RemoteSessionStoreSubscriptionGate enabled={useIsFocused()}>
      <DisclosureScope key={`${useSignedInKey()}:${deviceId}`}>
        <DeviceDetailContent deviceId={deviceId} deviceName={name || knownName || ''} />
      </DisclosureScope>
    </RemoteSessionStoreSubscriptionGate>
  )
}

function DeviceDetailContent({ deviceId, deviceName }: { deviceId: string; deviceName: string }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const router = useRouter()
  const { top } = useSafeAreaInsets()
  // Goes to both task hooks below: one reports loading, errors and the last sync, the other
  // supplies the entries, the overview and the group toggle.
  const [filter, setFilter] = useState<RemoteSessionStatusFilter>('active')
  const [isImporting, setImporting] = useState(false)
  // The initializer function makes one session per mount; a plain argument would build a new one
  // on every render.
  const [viewSession] = useState(() => new HomeViewSession())
  const tasks = useDeviceTasks(deviceId, deviceName, filter)
  const list = useDeviceTaskList(deviceId, filter)
  const search = useHomeSearch(viewSession, deviceId)
  // Closing on back is asked for only while the screen has focus and its search is open.
  // useIsFocused must stay on the left of &&, or the hook would be skipped while the search is
  // closed.
  useBackCloses(useIsFocused() && search.isOpen, search.close)
  const isSearching = shouldReplaceListWithSearchResults(search.query, search.status)
  // Memoized so that entries keeps its identity, on which the memo of visibleIds depends.
  const hits = useMemo(() => buildHomeSearchEntries(search.results, () => false), [search.results])
  const entries = isSearching ? hits : list.entries
  // A task entry yields a list of session ids, so the lists are flattened; entries of other kinds
  // add none.
  const visibleIds = useMemo(
    () => entries.flatMap((entry) => (entry.kind === 'task' ? sessionIdsForListItem(entry.item) : [])),
    [entries],
  )
  const actions = useSessionListActions({ animateListChange: useDisclosure(), preferredRpcDeviceId: deviceId })
  const selection = useTaskSelection({ visibleIds, patchSession: actions.patchSession })
  const handlers = useDeviceListHandlers({ deviceId, deviceName, list, selection, registry: actions.swipeRegistry })
  const { status, issue } = useDeviceLinkState(({ getConnectionState, connectionIssue }) => ({
    ...{ status: getConnectionState(deviceId).status, issue: connectionIssue },
  }))
  const deviceUnresponsive = useUnresponsiveDevices().has(deviceId)
  // One object for the hook and the banner, so the header's syncing sign and the banner judge the
  // same state.
  const trouble = { status, issue, deviceUnresponsive, error: tasks.error }
  const isTroubled = useShowConnectionBanner(trouble)
  // Until this is true the list gets null as its empty state, so one that is still loading is not
  // called empty. Before the first sync, or after an error, zero entries stay without a verdict;
  // after a sync without error they get the text for the filter.
  const isSettled = isSearching ? search.status === 'ready' : tasks.hasSynced && !tasks.loading && !tasks.error
  // The search and the filter bar take turns, and during a selection its header replaces the title
  // and buttons. The header shows no syncing while the connection is troubled.
  return (
    <View style={[styles.screen, { paddingTop: top }]} testID="deviceDetail.screen">
      {selection.chosen ? (
        <SelectionHeader selection={selection} />
      ) : (
        <SimpleStackHeader
          title={deviceName || t('devices.cloudCompanion.unknownDevice')}
          titleTestID="deviceDetail.title"
          backTestID="deviceDetail.backButton"
          onBack={() => goBackGuarded(router)}
          syncing={!isTroubled && (tasks.loading || status === 'connecting')}
          right={
            <View style={styles.actions}>
              <HomeHeaderGlassButton
                accessibilityLabel={t('devices.sessionImport.title')}
                onPress={() => setImporting(true)}
                testID="deviceDetail.import"
              >
                <Import size={iconSize.action} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
              </HomeHeaderGlassButton>
              <HomeHeaderGlassButton
                accessibilityLabel={t('devices.list.a11y.search')}
                onPress={search.isOpen ? search.close : search.open}
                testID="deviceDetail.search"
              >
                <Search size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
              </HomeHeaderGlassButton>
            </View>
          }
        />
      )}
      <ConnectionBanner
        {...trouble}
        lastSyncedAt={tasks.lastSyncedAt}
        loading={tasks.loading}
        onSync={() => void tasks.refresh()}
      />
      {search.isOpen ? (
        <OpenSearch search={search} />
      ) : (
        <DeviceFilterBar filter={filter} overview={list.overview} onChange={setFilter} />
      )}
      <DeviceTaskList
        entries={entries}
        selected={selection.chosen}
        swipe={actions.sessionSwipeControls}
        handlers={handlers}
        empty={isSettled ? deviceSessionEmptyState(filter, isSearching ? search.query : '') : null}
        onRefresh={tasks.refresh}
      />
      {selection.chosen ? <SelectionBar selection={selection} /> : null}
      <SessionListActionOverlays actions={actions} onSelect={selection.start} />
      <MountOnFirstOpen open={isImporting}>
        {() => (
          <SessionImportSheet
            {...{ deviceId, deviceName }}
            visible={isImporting}
            onClose={() => setImporting(false)}
            onOpenSession={(sessionId) =>
              router.push({ pathname: '/sessions/[sessionId]', params: { sessionId, deviceId, deviceName } })
            }
          />
        )}
      </MountOnFirstOpen>
    </View>
  )
}

/**
 * These values may change from render to render, so the handlers read them through the ref and do
 * not capture them.
 */
interface HandlerInput {
  deviceId: string
  deviceName: string
  list: Pick<ReturnType<typeof useDeviceTaskList>, 'openList' | 'toggleGroup'>
  selection: ReturnType<typeof useTaskSelection>
  registry: ReturnType<typeof useSessionListActions>['swipeRegistry']
}

const nothing = () => undefined

/** The same record for all rows and all time. */
function useDeviceListHandlers(input: HandlerInput): HomeListHandlers {
  const push = useGuardedPush()
  const changeList = useDisclosure()
  const latest = useRef(input)
  // Without a dependency list this runs after each commit, so a press finds the input of the last
  // committed render.
  useEffect(() => {
    latest.current = input
  })
  // Rebuilt only if push or changeList changes. Reading input directly would freeze old values,
  // and listing it as a dependency would make a new record at each render.
  return useMemo(() => {
    const open = ({ item }: HomeTaskEntry) => {
      const { deviceId, deviceName } = latest.current
      // Belongs to search hits; on other entries it is undefined, and spreading focus then adds no
      // parameters.
      const focusClientId = (item as Partial<ConversationSearchListItem>).searchFocusClientId
      // The time makes the key differ between two openings of the same hit: at 1000 and 2500 ms
      // the keys are '1000' and '2500'.
      const focus = focusClientId && { focusClientId, focusRequestKey: String(Date.now()) }
      const params = { sessionId: item.session.id, deviceId, deviceName, ...focus }
      push({ pathname: '/sessions/[sessionId]', params })
    }
    return {
      onPressTask(entry) {
        const { list, selection, registry } = latest.current
        const group = entry.item.automationGroup
        // The order counts. A press that closes an open row does nothing more; during a selection
        // it toggles the item, groups included; otherwise a group folds or unfolds, and only an
        // item without a group opens.
        if (registry.closeOpenRow()) return
        if (selection.chosen) selection.toggle(entry.item)
        else if (group) changeList(() => list.toggleGroup(group.key))
        else open(entry)
      },
      // The list is read from the ref inside the callback, when the change is made.
      onOpenList: (key) => changeList(() => latest.current.list.openList(key)),
      // Of the home alone: here are no folders and nothing shared.
      onNewTask: nothing,
      ...{ onOpenSharedTask: nothing, onToggleSection: nothing, onToggleProject: nothing, onSearchProject: nothing },
    }
  }, [push, changeList])
}

/**
 * The negative margin pulls the header buttons outwards to the right.
 */
const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    actions: { flexDirection: 'row', marginRight: -11 },
  }) as const
