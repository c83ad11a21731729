/*
 * Shows the resources of one collection from one or more computers, as named by the route. The
 * outer screen checks the collection id and either redirects or mounts the inner one, so loading
 * starts only for a collection that can be shown here. The inner screen turns the route's targets
 * into hosts, loads their rows and follows the resource cache for unread marks. Pressing a row
 * opens that resource's own route with the computer it came from.
 */
import { Redirect, useLocalSearchParams } from 'expo-router'
import { useEffect, useMemo, useSyncExternalStore } from 'react'
import { FlatList, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useAuth } from '@/auth/auth-context'
import { useTranslation } from '@/i18n/use-translation'
import { readText } from '@/lib/read-record'
import { useRemoteResourceList } from '@/resources/lists/use-remote-resource-list'
import {
  isMobileRemoteCollectionSupported,
  parseRemoteResourceTargets,
  type RemoteCollectionRow,
} from '@/resources/remote-collection-rows'
import {
  isRemoteResourceUnread,
  remoteResourceCacheRevision,
  subscribeRemoteResourceCache,
} from '@/resources/remote-resource-snapshot'
import { resolveRemoteText } from '@/resources/remote-text'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { SimpleStackHeader } from '@/ui/navigation/simple-stack-header'
import { useGuardedBack } from '@/ui/navigation/use-guarded-back'
import { MainWindowEmptyState, RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { ErrorNotice, ErrorNoticeAction } from '@/ui/notices/error-notice'
import { RowBoundary } from '@/ui/notices/row-boundary'
import { TEAMMATE_COLLECTION_ID } from '../../data/roster/teammate-roster'
import { RemoteResourceRow } from './remote-resource-row'

/** What some of the user's computers offer of one kind. */
export function RemoteCollectionScreen() {
  const params = useLocalSearchParams()
  // A route parameter can be a single value or an array; wrapping and flattening takes the first
  // value of either. What can't be read becomes empty text.
  const collectionId = readText([params.collectionId].flat()[0]) ?? ''
  const title = readText([params.title].flat()[0]) ?? ''
  if (!isMobileRemoteCollectionSupported(collectionId)) return <Redirect href="/devices" />
  // Teammates stand on the home itself.
  if (collectionId === TEAMMATE_COLLECTION_ID) return <LegacyTeammatesHomeRedirect />
  return <Collection collectionId={collectionId} targets={params.targets} title={title} />
}

/**
 * Shows nothing and goes back. The navigation runs in an effect because it must not happen during
 * rendering.
 */
function LegacyTeammatesHomeRedirect(): null {
  const returnHome = useGuardedBack()
  useEffect(returnHome, [returnHome])
  return null
}

interface CollectionProps {
  collectionId: string
  title: string
  /**
   * Still the raw route value; Collection parses it before use.
   */
  targets: unknown
}

function Collection({ collectionId, title, targets }: CollectionProps) {
  const { t, language } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const { top, bottom } = useSafeAreaInsets()
  const onBack = useGuardedBack()
  const push = useGuardedPush()
  const userId = useAuth().user?.id ?? ''
  // The text serves as the memo's dependency. Parameters with equal content may arrive as new
  // objects, and comparing text keeps the same hosts array for the list hook.
  const targetsText = JSON.stringify(targets)
  // JSON.stringify gives undefined for a missing value, which JSON.parse can't take, so "null"
  // stands in and the parser receives null.
  const hosts = useMemo(() => parseRemoteResourceTargets(JSON.parse(targetsText ?? 'null')), [targetsText])
  const { items, loading, refreshing, error, isOnline, refresh } = useRemoteResourceList(collectionId, hosts)
  // The returned revision isn't used. The subscription is there to render again when the cache
  // changes, since isUnread reads from that cache outside React's state.
  useSyncExternalStore(subscribeRemoteResourceCache, remoteResourceCacheRevision)

  // The title is resolved in the current language here because the route carries plain text, not
  // the per-language value. The device goes along too, as the resource's id alone doesn't say
  // which computer to ask.
  const open = ({ host, item }: RemoteCollectionRow) => {
    const { deviceId, deviceName } = host
    const resource = { collectionId, resourceId: item.ref.id, resourceKind: item.ref.kind }
    const name = resolveRemoteText(item.display.title, language)
    const params = { ...resource, deviceId, deviceName, title: name }
    push({ pathname: '/resources/[collectionId]/[resourceId]', params })
  }
  // Unread marks are for bots only. They depend on the user, the computer and the bot together, so
  // the same bot id on two computers is judged separately.
  const isUnread = ({ host, item }: RemoteCollectionRow) =>
    item.ref.kind === 'bot' && isRemoteResourceUnread(userId, host.deviceId, item.ref.id, item.display.lastReplyAt)
  // Shared by pull to refresh and both retry buttons. The promise is dropped on purpose, as the
  // outcome arrives through the list hook's state.
  const readAgain = () => void refresh(true)
  // Common to the button in the notice and the one in the empty state, so both are locked while a
  // refresh is running.
  const retry = { label: t('devices.resources.retry'), busy: refreshing, disabled: refreshing }
  // What appears depends on whether there are rows. With rows, an error only adds a notice above
  // them and the old rows stay usable. Without rows, loading shows the placeholder; once that
  // ends, the list's empty state shows either the error with a retry button or the plain empty
  // text. The two error views share a test id, but one needs rows and the other needs none, so
  // they don't appear together.
  return (
    <View style={[styles.screen, { paddingTop: top }]} testID="remoteResources.screen">
      <SimpleStackHeader
        backTestID="remoteResources.backButton"
        onBack={onBack}
        title={title || t('devices.resources.titleFallback')}
        titleTestID="remoteResources.title"
      />
      {error && items.length > 0 ? (
        <ErrorNotice
          accessibilityRole="alert"
          actions={<ErrorNoticeAction {...retry} onPress={readAgain} testID="remoteResources.refresh" />}
          message={t('devices.resources.stale')}
          style={styles.notice}
          testID="remoteResources.error"
        />
      ) : null}
      {loading && items.length === 0 ? (
        <RemoteListSyncingPlaceholder testID="remoteResources.loading" />
      ) : (
        <FlatList
          contentContainerStyle={{ paddingHorizontal: spacing.lg, paddingBottom: bottom + spacing.lg }}
          data={items}
          keyExtractor={({ key }) => key}
          ListEmptyComponent={
            <MainWindowEmptyState
              centered
              copy={error ?? t('devices.resources.emptyCopy')}
              testID={error ? 'remoteResources.error' : 'remoteResources.empty'}
              title={t(`devices.resources.${error ? 'loadFailed' : 'emptyTitle'}`)}
            >
              {error ? (
                <MainWindowActionButton action={{ ...retry, onPress: readAgain, testID: 'remoteResources.retry' }} />
              ) : null}
            </MainWindowEmptyState>
          }
          onRefresh={readAgain}
          refreshing={refreshing}
          renderItem={({ item: row }) => (
            <RowBoundary of={row}>
              <RemoteResourceRow
                isOnline={isOnline(row.host)}
                isUnread={isUnread(row)}
                onPress={open}
                row={row}
                showsHost={hosts.length > 1}
              />
            </RowBoundary>
          )}
        />
      )}
    </View>
  )
}

/**
 * Defined outside the component so that useThemedStyles gets the same function on each render.
 */
const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    notice: { marginHorizontal: spacing.lg, marginTop: spacing.lg },
  }) as const
