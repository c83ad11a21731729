/*
 * Shows what another app has shared and lets the user pick a new task, a companion or an existing
 * task to receive it. The share waits as a batch in shareBatches; a choice assigns the batch to a
 * destination string and then navigates there. Going back discards the batch instead. Without a
 * batch the screen shows a spinner, and leaves for the home route once the app has finished
 * looking for shares.
 */
import { type Href, useRouter } from 'expo-router'
import { File as FileIcon, Image as ImageIcon, Link, MessageSquare, Plus, TextQuote } from 'lucide-react-native'
import { type ReactNode, useEffect, useState } from 'react'
import { FlatList, Image, ScrollView, StyleSheet, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { teammateResourceRoute } from '@/chat/teammates/use-teammate-navigation'
import { HomeRosterProvider } from '@/home/data/roster/home-roster'
import { refreshHome } from '@/home/data/sync/home-sync'
import { useTranslation } from '@/i18n/use-translation'
import { hasLookedForShares } from '@/incoming-shares/receive-shares'
import {
  type IncomingShareBatch,
  incomingShareDestination,
  incomingShareText,
  NEW_TASK_DESTINATION,
  shareBatches,
  useIncomingShareBatch,
} from '@/incoming-shares/share-batches'
import { useStore } from '@/lib/use-store'
import { useViewUri } from '@/platform/files/view-uri'
import { conversationSessionId, type RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import { newSessionRoute } from '@/sessions/new-session/new-session-entry'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { goBackGuarded } from '@/ui/navigation/go-back-guarded'
import { SimpleStackHeader } from '@/ui/navigation/simple-stack-header'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import { type ShareTask, useShareTargets } from './use-share-targets'

/** Asks where a share from another app is to go. */
export function IncomingShareScreen() {
  return (
    <HomeRosterProvider>
      <Chooser />
    </HomeRosterProvider>
  )
}

/**
 * Keeps the batch check apart from Places, so that Places and its search for targets mount with a
 * batch in hand and need no null checks.
 */
function Chooser() {
  const batch = useIncomingShareBatch()
  useLeaveWithoutShare(batch)
  return batch ? <Places batch={batch} /> : <Spinner />
}

function Places({ batch }: { batch: IncomingShareBatch }) {
  const { t, language } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const { colors } = useTheme()
  const { top, bottom } = useSafeAreaInsets()
  const router = useRouter()
  const [query, setQuery] = useState('')
  const { tasks, companions, computers, isLoading, hasFailed } = useShareTargets(query)

  // Assign first, navigate second: the destination should find the share waiting for it. If the
  // batch can't be assigned, choose returns a falsy value and the user stays here. dismissTo
  // leaves the chooser behind, so going back from the destination does not ask again.
  const choose = (destination: string, route: unknown) => {
    if (shareBatches.choose(batch.id, destination)) router.dismissTo(route as Href)
  }
  // Leaving means not sending, so the batch is discarded. An error there must not trap the user on
  // the screen, which is why goBackGuarded runs in either case.
  const leave = () => {
    try {
      shareBatches.discard(batch.id)
    } catch {
      // The device keeps offering it; the next look takes it away.
    }
    goBackGuarded(router)
  }
  // The destination is built from device and session together, and the list uses the same string
  // as its row key.
  const openTask = ({ session, deviceId, deviceName }: ShareTask) => {
    const params = { sessionId: session.id, deviceId, deviceName }
    choose(incomingShareDestination(deviceId, session.id), { pathname: '/sessions/[sessionId]', params })
  }
  // A companion's destination also carries the reference of its item, besides the device and the
  // conversation's session.
  const openCompanion = (row: RemoteCollectionRow, sessionId: string) =>
    choose(incomingShareDestination(row.host.deviceId, sessionId, row.item.ref), teammateResourceRoute(row, language))
  // A new task goes to the first computer in the list. Without one the row is disabled and its
  // detail says whether devices are still loading or there are none.
  const [first] = computers
  const icon = (Icon: typeof Plus) => (
    <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
  )
  // The list header is passed as an element, not as an inline component, which would be a new type
  // on each render and remount the search field, losing focus at every letter. Taps persist as
  // "handled", so a row reacts to the first tap while the keyboard is open. An empty list shows a
  // spinner while loading, then "no matches" or "no tasks" depending on the query. Retry waits
  // until loading has ended.
  return (
    <View style={[styles.screen, { paddingTop: top }]} testID="incomingShare.screen">
      <SimpleStackHeader title={t('composer.incomingShare.title')} onBack={leave} backTestID="incomingShare.back" />
      <FlatList
        data={tasks}
        keyExtractor={({ deviceId, session }) => incomingShareDestination(deviceId, session.id)}
        keyboardShouldPersistTaps="handled"
        contentContainerStyle={[styles.list, { paddingBottom: bottom + spacing.xl }]}
        ListHeaderComponent={
          <>
            <SharePreview batch={batch} />
            <TextInput
              accessibilityLabel={t('composer.incomingShare.search')}
              placeholder={t('composer.incomingShare.search')}
              placeholderTextColor={colors.textPlaceholder}
              value={query}
              onChangeText={setQuery}
              style={styles.search}
              testID="incomingShare.search"
            />
            <ContextSheetGroup>
              <ContextSheetRow
                icon={icon(Plus)}
                label={t('composer.incomingShare.newTask')}
                detail={
                  first
                    ? undefined
                    : t(isLoading ? 'composer.incomingShare.loadingDevices' : 'devices.list.error.noDevice')
                }
                trailing="chevron"
                disabled={!first}
                onPress={() => {
                  // The row is disabled in this case already; the check also tells the type
                  // checker that first exists.
                  if (!first) return
                  const { deviceId, name: deviceName } = first
                  choose(NEW_TASK_DESTINATION, newSessionRoute({ deviceId, deviceName }))
                }}
                testID="incomingShare.newTask"
              />
            </ContextSheetGroup>
            {companions.length > 0 ? (
              <ContextSheetGroup label={t('composer.incomingShare.companions')}>
                <ScrollView horizontal keyboardShouldPersistTaps="handled" contentContainerStyle={styles.strip}>
                  {companions.map((row) => (
                    <CompanionTile key={row.key} row={row} onPress={openCompanion} />
                  ))}
                </ScrollView>
              </ContextSheetGroup>
            ) : null}
            <Text accessibilityRole="header" style={styles.heading}>
              {t('composer.incomingShare.tasks')}
            </Text>
          </>
        }
        renderItem={({ item }) => (
          <ContextSheetRow
            icon={icon(MessageSquare)}
            label={String(item.session.title ?? '') || t('session.menu.unnamedTitle')}
            detail={item.deviceName}
            trailing="chevron"
            onPress={() => openTask(item)}
            testID={`incomingShare.task.${item.session.id}`}
          />
        )}
        ListEmptyComponent={
          isLoading ? (
            <Spinner />
          ) : (
            <ContextSheetNote text={t(query ? 'composer.incomingShare.noMatches' : 'composer.incomingShare.noTasks')} />
          )
        }
        ListFooterComponent={
          hasFailed && !isLoading ? (
            <ContextSheetRow label={t('composer.incomingShare.retry')} onPress={() => void refreshHome()} />
          ) : undefined
        }
      />
    </View>
  )
}

/** Opened without a share, as after a reload of the page, it has nothing to ask. */
function useLeaveWithoutShare(batch: IncomingShareBatch | null): void {
  const router = useRouter()
  const hasLooked = useStore(hasLookedForShares)
  useEffect(() => {
    // Waits for hasLooked, because a missing batch may just mean that the share has not been
    // received yet. It also fires when the batch disappears while the screen is open. replace
    // keeps this screen out of the history, so going back does not land on it again.
    if (hasLooked && !batch) router.replace('/')
  }, [hasLooked, batch, router])
}

function CompanionTile({
  row,
  onPress,
}: {
  row: RemoteCollectionRow
  onPress: (row: RemoteCollectionRow, id: string) => void
}) {
  const { t, language } = useTranslation()
  const styles = useThemedStyles(createStyles)
  // A companion without a conversation session stays visible but can't be tapped, and its second
  // line says unavailable in place of the device name.
  const sessionId = conversationSessionId(row)
  const name = resolveRemoteText(row.item.display.title, language)
  const place = sessionId ? row.host.deviceName : t('composer.incomingShare.unavailable')
  return (
    <Touchable
      accessibilityLabel={`${name}, ${row.host.deviceName}`}
      disabled={!sessionId}
      onPress={() => sessionId && onPress(row, sessionId)}
      style={styles.tile}
      testID={`incomingShare.companion.${row.item.ref.id}`}
    >
      <Text numberOfLines={1} style={styles.tileName}>
        {name}
      </Text>
      <Text numberOfLines={1} style={styles.tilePlace}>
        {place}
      </Text>
    </Touchable>
  )
}

/** What is about to be sent. */
function SharePreview({ batch: { payloads } }: { batch: IncomingShareBatch }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // Whatever is neither text nor a link counts as a file, images included.
  const files = payloads.filter(({ shareType }) => shareType !== 'text' && shareType !== 'url')
  const [first] = files
  // Files win over words: text with an image shows the image icon, a lone link shows the link
  // icon, and text alone shows the quote. The optional access lets an empty batch fall through to
  // the quote as well.
  const Icon = !first
    ? payloads[0]?.shareType === 'url'
      ? Link
      : TextQuote
    : first.shareType === 'image'
      ? ImageIcon
      : FileIcon
  const words = incomingShareText(payloads)
  // Either line may be missing. Text with two images gives the text and, below it, the count of 2;
  // images without text give the count alone, because filter(Boolean) removes the empty line
  // before joining.
  const lines = [words, files.length > 0 && t('composer.incomingShare.files', { count: files.length })]
  let picture: ReactNode = <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
  // Looks at the first file alone: an image followed by a document shows the picture, a document
  // followed by an image shows the file icon.
  if (first?.shareType === 'image') picture = <SharedPicture uri={first.value} />
  return (
    <View style={styles.preview} testID="incomingShare.preview">
      <View style={styles.previewIcon}>{picture}</View>
      <Text numberOfLines={3} style={styles.previewText}>
        {lines.filter(Boolean).join('\n')}
      </Text>
    </View>
  )
}

/**
 * A component of its own because useViewUri is a hook and so can't be called under the condition
 * in SharePreview.
 */
function SharedPicture({ uri }: { uri: string }) {
  const address = useViewUri(uri)
  // Without an address the preview square stays empty. The image fills that square absolutely, and
  // the square's overflow: 'hidden' clips it to the rounded corners.
  return address ? <Image source={{ uri: address }} style={StyleSheet.absoluteFill} /> : null
}

/**
 * The list grows to 760 at most and is centred, so rows stay readable on wide windows. previewText
 * takes the width left beside the 44-point square, which makes long text wrap there instead of
 * pushing past the edge.
 */
const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    list: { width: '100%', maxWidth: 760, alignSelf: 'center', paddingHorizontal: spacing.lg },
    heading: {
      ...textStyles.footnote,
      paddingTop: spacing.lg,
      fontWeight: fontWeight.semibold,
      color: colors.textTertiary,
    },
    search: {
      ...textStyles.bodySmall,
      minHeight: 44,
      marginTop: spacing.lg,
      paddingHorizontal: spacing.lg,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
      color: colors.textPrimary,
    },
    strip: { gap: spacing.sm, paddingVertical: spacing.sm },
    tile: {
      minHeight: 56,
      maxWidth: 180,
      justifyContent: 'center',
      paddingHorizontal: spacing.lg,
      borderRadius: radius.container,
      backgroundColor: colors.surfaceChip,
    },
    tileName: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: colors.textPrimary },
    tilePlace: { ...textStyles.caption, color: colors.textSecondary },
    preview: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      padding: spacing.md,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    previewIcon: {
      width: 44,
      height: 44,
      alignItems: 'center',
      justifyContent: 'center',
      overflow: 'hidden',
      borderRadius: radius.control,
      backgroundColor: colors.surfaceChip,
    },
    previewText: { ...textStyles.bodySmall, flex: 1, color: colors.textPrimary },
  }) as const
