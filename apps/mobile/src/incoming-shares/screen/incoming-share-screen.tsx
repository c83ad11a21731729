/*
 * Shows the share at the head of `shareBatches` and lets the user send it to a companion, an
 * existing task or a new one. `Chooser` waits until the share's account is known, then `Places`
 * lists the targets; a choice records the destination on the batch first and navigates afterwards.
 * `useWaysOut` covers the other ends: no share at all, the back button, and leaving by gesture. A
 * head that already has a destination is not discarded by any of them.
 */
import { type Href, useRouter } from 'expo-router'
import { MessageSquare, Plus } from 'lucide-react-native'
import { useCallback, useEffect, useRef, useState } from 'react'
import { FlatList, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { teammateResourceRoute } from '@/companions/cloud/teammate-routes'
import { HomeRosterProvider } from '@/home/data/roster/home-roster'
import { useTranslation } from '@/i18n/use-translation'
import { receiveIncomingShares } from '@/incoming-shares/receive-shares'
import {
  type IncomingShareBatch,
  incomingShareDestination,
  NEW_TASK_DESTINATION,
  shareBatches,
  useIncomingShareBatch,
} from '@/incoming-shares/share-batches'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { newSessionRoute } from '@/sessions/new-session/new-session-entry'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { goBackGuarded } from '@/ui/navigation/go-back-guarded'
import { SimpleStackHeader } from '@/ui/navigation/simple-stack-header'
import { MainWindowEmptyState, RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { Spinner } from '@/ui/notices/spinner'
import { SearchField } from '@/ui/text/search-field'
import { Text } from '@/ui/text/text'
import { centredColumn } from '@/ui/window/centred-column'
import { CompanionStrip } from './companion-strip'
import type { ShareTask } from './share-directory'
import { SharePreview } from './share-preview'
import { useShareTargets } from './use-share-targets'

/** Asks where a share from another app is to go. */
export function IncomingShareScreen() {
  return (
    <HomeRosterProvider>
      <Chooser />
    </HomeRosterProvider>
  )
}

function Chooser() {
  const batch = useIncomingShareBatch()
  // Called before the branch below, so that leaving and the missing share are handled while the
  // spinner shows, too.
  const leave = useWaysOut(batch)
  // Right after a start it may not be known yet whose it is.
  return batch?.owner.accountKey ? <Places batch={batch} onLeave={leave} /> : <Spinner />
}

/** Whoever leaves without a choice drops the share. */
function dropUnplacedShare(): void {
  // Read from the store at the moment of leaving, not from a draw that may be out of date. A
  // destination that is set means the share now belongs to that place.
  const head = shareBatches.head.get()
  if (head && head.destination === undefined) shareBatches.discard(head.id)
}

/**
 * Counts mounted choosers across the whole module, because a ref would be lost with the instance
 * that goes away.
 */
let openChoosers = 0

function useWaysOut(batch: IncomingShareBatch | null): () => void {
  const router = useRouter()
  // Set once the share is placed or the user has left by the back button. A ref, since the cleanup
  // must read its latest value and no draw depends on it.
  const isOver = useRef(false)
  // Stays false until the device has been asked, so that an empty first draw is not mistaken for
  // having no share. Reading errors are swallowed in `receiveIncomingShares`, so a failed reading
  // ends the wait as well.
  const [hasLooked, setLooked] = useState(false)
  useEffect(() => void receiveIncomingShares().then(() => setLooked(true)), [])
  useEffect(() => {
    if (batch?.destination !== undefined) isOver.current = true
    // Without a share, as after a reload of the page, there is nothing to ask.
    else if (hasLooked && !batch && !isOver.current) router.replace('/')
  }, [hasLooked, batch, router])
  // Runs on mounting and unmounting alone; whatever the cleanup needs therefore comes from refs,
  // the counter and the store.
  useEffect(() => {
    openChoosers += 1
    return () => {
      // Suppose the window's layout changes: the count falls from 1 to 0, the new instance raises
      // it to 1, and the delayed check below finds 1 and keeps the share. After a real departure
      // it finds 0 and discards it. Checking at once would lose the share in the first case.
      openChoosers -= 1
      const head = shareBatches.head.get()
      if (isOver.current || !head || head.destination !== undefined) return
      // By a gesture or the device's own button; in another layout of the window it is only mounted anew.
      setTimeout(() => openChoosers === 0 && shareBatches.discard(head.id))
    }
  }, [])
  return useCallback(() => {
    // Must come before going back, as the unmounting that follows reads it and then leaves the
    // head alone. A next share that has moved up to the head is thereby spared.
    isOver.current = true
    dropUnplacedShare()
    goBackGuarded(router)
  }, [router])
}

function Places({ batch, onLeave }: { batch: IncomingShareBatch; onLeave: () => void }) {
  const { t, language } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const { top, bottom } = useSafeAreaInsets()
  const router = useRouter()
  const [query, setQuery] = useState('')
  const targets = useShareTargets(query)
  const { companions, tasks, computers, companionsState, tasksState } = targets
  // Blanks alone are no search. While searching, headings without rows and the notes about empty
  // lists disappear, so that only the note for no match remains.
  const isSearching = query.trim() !== ''

  /** A second tap must not open a second place. */
  const chosen = useRef<string | null>(null)
  // Shared by all three kinds of target. If the store refuses the destination, nothing is opened
  // and a further tap may try again.
  const choose = (destination: string, route: unknown) => {
    if (chosen.current === batch.id || !shareBatches.choose(batch.id, destination)) return
    // Remembers the id and not just a yes, so that another share shown on the same mounted screen
    // can still be placed.
    chosen.current = batch.id
    router.dismissTo(route as Href)
  }
  const openTask = ({ id: sessionId, deviceId, deviceName }: ShareTask) =>
    choose(incomingShareDestination(deviceId, sessionId), {
      pathname: '/sessions/[sessionId]',
      params: { sessionId, deviceId, deviceName },
    })
  // Unlike a task, a companion adds its resource reference to the destination, and the route is
  // built from its row.
  const openCompanion = (row: RemoteCollectionRow, sessionId: string) =>
    choose(incomingShareDestination(row.host.deviceId, sessionId, row.item.ref), teammateResourceRoute(row, language))
  // A new task goes to the first computer of the list; with none, its row is disabled and says
  // why.
  const [first] = computers
  const openNewTask = () =>
    first && choose(NEW_TASK_DESTINATION, newSessionRoute({ deviceId: first.deviceId, deviceName: first.name }))
  // While the tasks load, a missing computer is not final yet, so the row speaks of loading.
  const noComputer = tasksState === 'loading' ? 'composer.incomingShare.loadingDevices' : 'devices.list.error.noDevice'
  // Both lists must be ready: one that is loading or has failed might still hold a match. A search
  // that finds 0 companions and 2 tasks shows no note either.
  const hasNoMatch =
    isSearching && companions.length + tasks.length === 0 && companionsState === 'ready' && tasksState === 'ready'
  return (
    <View style={[styles.screen, { paddingTop: top }]} testID="incomingShare.screen">
      <SimpleStackHeader title={t('composer.incomingShare.title')} onBack={onLeave} backTestID="incomingShare.back" />
      <FlatList
        data={tasks}
        keyExtractor={({ deviceId, id }) => incomingShareDestination(deviceId, id)}
        keyboardShouldPersistTaps="handled"
        contentContainerStyle={[styles.list, { paddingBottom: bottom + spacing.xl }]}
        ListHeaderComponent={
          <>
            <SharePreview payloads={batch.payloads} />
            <SearchField
              label={t('composer.incomingShare.search')}
              value={query}
              onChange={setQuery}
              style={styles.search}
              testID="incomingShare.search"
            />
            <ContextSheetGroup>
              <ContextSheetRow
                icon={<RowIcon of={Plus} />}
                label={t('composer.incomingShare.newTask')}
                detail={first ? undefined : t(noComputer)}
                trailing="chevron"
                disabled={!first}
                onPress={openNewTask}
                testID="incomingShare.newTask"
              />
            </ContextSheetGroup>
            {companions.length > 0 || !isSearching ? <Heading text={t('composer.incomingShare.companions')} /> : null}
            {companions.length > 0 ? (
              <CompanionStrip
                rows={companions}
                isWithinReach={(id) => computers.some(({ deviceId }) => deviceId === id)}
                onChoose={openCompanion}
              />
            ) : null}
            <Status
              state={companionsState}
              empty={companions.length === 0 && !isSearching ? t('composer.incomingShare.noCompanions') : null}
              onRetry={targets.retryCompanions}
            />
            {tasks.length > 0 || !isSearching ? <Heading text={t('composer.incomingShare.tasks')} /> : null}
          </>
        }
        renderItem={({ item }) => (
          <ContextSheetRow
            icon={<RowIcon of={MessageSquare} />}
            label={item.title || t('session.menu.unnamedTitle')}
            detail={item.deviceName}
            trailing="chevron"
            onPress={() => openTask(item)}
            testID={`incomingShare.task.${item.id}`}
          />
        )}
        ListFooterComponent={
          <>
            <Status
              state={tasksState}
              empty={tasks.length === 0 && !isSearching ? t('composer.incomingShare.noTasks') : null}
              onRetry={targets.retryTasks}
            />
            {hasNoMatch ? (
              <MainWindowEmptyState title={t('composer.incomingShare.noMatches')} style={{ paddingHorizontal: 0 }} />
            ) : null}
          </>
        }
      />
    </View>
  )
}

/** How far a list is; nothing when it is there. */
function Status({ state, empty, onRetry }: { state: string; empty: string | null; onRetry: () => void }) {
  // The state is tested before the note, so that an empty list is not called empty while it loads
  // or after it failed. `empty` is null when there are rows or a search is on, and then nothing is
  // drawn.
  const { t } = useTranslation()
  if (state === 'loading') return <RemoteListSyncingPlaceholder />
  if (state === 'failed') return <ContextSheetRow label={t('composer.incomingShare.retry')} onPress={onRetry} />
  return empty ? <ContextSheetNote text={empty} /> : null
}

function Heading({ text }: { text: string }) {
  const styles = useThemedStyles(createStyles)
  return (
    <Text accessibilityRole="header" style={styles.heading}>
      {text}
    </Text>
  )
}

/**
 * Renamed to a capital letter because JSX would read a lowercase name as a built-in element.
 */
function RowIcon({ of: Icon }: { of: typeof Plus }) {
  const { colors } = useTheme()
  return <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
}

/**
 * The list's side padding insets header, rows and footer alike, which is why the empty state above
 * sets its own to 0.
 */
const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    list: { ...centredColumn, paddingHorizontal: spacing.lg },
    search: { marginTop: spacing.lg },
    heading: {
      ...textStyles.footnote,
      paddingTop: spacing.lg,
      fontWeight: fontWeight.semibold,
      color: colors.textTertiary,
    },
  }) as const
