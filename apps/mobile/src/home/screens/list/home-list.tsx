import { useMemo, useState, useSyncExternalStore } from 'react'
import { FlatList, RefreshControl } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { revokedDevicesStore } from '@/device-link/provider/revoked-devices'
import { unresponsiveDevicesStore } from '@/device-link/provider/unresponsive-devices'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { verticalScrollStyle } from '@/platform/vertical-scroll'
import { spacing } from '@/theme/tokens'
import { createDisclosureListCell } from '@/ui/disclosure/disclosure-scope'
import { MainWindowEmptyState, RemoteListSyncingPlaceholder } from '@/ui/empty-state'
import type { MobileHomePresentation } from '../../data/list/home-presentation-types'
import { buildHomeProjectMachineIdentities } from '../../data/list/project-machines'
import { shouldReplaceListWithSearchResults } from '../../data/search/search-list-item'
import { homeSyncState } from '../../data/sync/home-sync-state'
import type { ProjectDrag } from '../drag/use-project-drag'
import { HomeEmpty, HomeUnavailable } from '../empty/home-empty'
import { HomeInitialLoadingState } from '../empty/home-initial-loading-state'
import { HomeTaskSuggestions } from '../empty/home-task-suggestions'
import type { HomeSearch } from '../header/use-home-search'
import { type HomeListHandlers, HomeListRow } from '../rows/home-list-row'
import type { SessionSwipeControls } from '../swipe/swipeable-session-row'
import { type HomeListEntry, homeEntryHeight } from './home-list-entries'

/** Beyond this, the eye loses the way from a title to its age. */
const MAX_ROW_WIDTH = 760
const Cell = createDisclosureListCell()
const NOTHING: readonly HomeListEntry[] = []

interface HomeListProps {
  /** What the user chose is known. */
  ready: boolean
  entries: readonly HomeListEntry[]
  home: MobileHomePresentation
  search: Pick<HomeSearch, 'query' | 'status'>
  currentSessionId: string
  /** Null while nothing is being selected. */
  selected: readonly string[] | null
  drag: ProjectDrag | null
  swipe: SessionSwipeControls
  handlers: HomeListHandlers
  isTextMode: boolean
  onRefresh(): Promise<void>
  onResetFilters?: () => void
}

/** The lines themselves. Their heights are known, so that the list finds every place without drawing what is before it. */
export function HomeList(props: HomeListProps) {
  const { currentSessionId, selected, drag, swipe, handlers, isTextMode, onRefresh } = props
  // In the order and with the folds of the last time, or not yet.
  const entries = props.ready ? props.entries : NOTHING
  const insets = useSafeAreaInsets()
  const machines = useMachines(props.home)
  const [pulling, setPulling] = useState(false)
  const tops = useMemo(() => {
    let top = 0
    return entries.map((entry) => {
      const length = homeEntryHeight(entry, isTextMode)
      top += length
      return { length, offset: top - length }
    })
  }, [entries, isTextMode])
  const chosen = useMemo(() => selected && new Set(selected), [selected])
  const pull = async () => {
    setPulling(true)
    await onRefresh()
    setPulling(false)
  }
  const renderItem = ({ item: entry }: { item: HomeListEntry }) => {
    const sessionId = entry.kind === 'task' ? entry.item.session.id : null
    return (
      <HomeListRow
        entry={entry}
        current={sessionId !== null && sessionId === currentSessionId}
        selected={sessionId === null || chosen === null ? null : chosen.has(sessionId)}
        machine={entry.kind === 'folder' ? machines.get(entry.row.project.key) : undefined}
        drag={drag}
        swipe={swipe}
        handlers={handlers}
      />
    )
  }
  return (
    <FlatList
      style={[verticalScrollStyle, { flex: 1 }]}
      data={entries}
      keyExtractor={(entry) => entry.key}
      getItemLayout={(_, index) => ({ length: 0, offset: 0, ...tops[index], index })}
      renderItem={renderItem}
      CellRendererComponent={Cell}
      initialNumToRender={14}
      windowSize={7}
      keyboardShouldPersistTaps="handled"
      keyboardDismissMode="on-drag"
      onScrollBeginDrag={() => swipe.registry.closeOpenRow()}
      refreshControl={<RefreshControl refreshing={pulling} onRefresh={pull} />}
      contentContainerStyle={{
        width: '100%',
        maxWidth: MAX_ROW_WIDTH,
        alignSelf: 'center',
        paddingBottom: insets.bottom + spacing.xxl,
      }}
      ListFooterComponent={
        entries.length > 0 ? (
          <HomeTaskSuggestions home={props.home} place="footer" hasSearchOrFilter={isNarrowed(props)} />
        ) : undefined
      }
      ListEmptyComponent={props.ready ? <NothingHere {...props} /> : undefined}
    />
  )
}

const isNarrowed = ({ search, onResetFilters }: HomeListProps): boolean =>
  search.query.trim() !== '' || onResetFilters !== undefined

/** On which computer each project lives; the same records while that says the same. */
function useMachines(home: MobileHomePresentation) {
  const { status, getPresenceAvailability } = useDeviceLink()
  const unresponsive = useSyncExternalStore(unresponsiveDevicesStore.subscribe, unresponsiveDevicesStore.getSnapshot)
  const revoked = useSyncExternalStore(revokedDevicesStore.subscribe, revokedDevicesStore.getSnapshot)
  return useMemo(
    () => buildHomeProjectMachineIdentities(home, { status, getPresenceAvailability, unresponsive, revoked }),
    [home, status, getPresenceAvailability, unresponsive, revoked],
  )
}

function NothingHere({ home, search, onRefresh, onResetFilters }: HomeListProps) {
  const { t } = useTranslation()
  const { devices, syncing, failure } = useStore(homeSyncState)
  const refresh = () => void onRefresh()
  if (shouldReplaceListWithSearchResults(search.query, search.status)) {
    if (search.status === 'searching') return <RemoteListSyncingPlaceholder />
    const text = (part: string) => t(`devices.presentation.home.empty.search.${part}`)
    return <MainWindowEmptyState title={text('title')} copy={text('copy')} testID="home.searchEmpty" />
  }
  if (syncing) return <HomeInitialLoadingState />
  if (failure) return <HomeUnavailable failure={failure} onRetry={refresh} />
  if (devices === null) return <HomeInitialLoadingState />
  return (
    <HomeTaskSuggestions home={home} place="empty" hasSearchOrFilter={onResetFilters !== undefined}>
      <HomeEmpty home={home} onRefresh={onRefresh} onResetFilters={onResetFilters} />
    </HomeTaskSuggestions>
  )
}
