/*
 * Shows a companion's cloud talk for reading only, with its home and a way to move it. The roster
 * supplies the actor and the device names, the room the messages, and the move hook the change of
 * home; the route's values fill in where the roster has no actor. Meanwhile a poll asks the home
 * whether it lists the companion and, if so, replaces this screen with the ordinary conversation.
 */
import { useIsFocused } from 'expo-router'
import { useEffect, useMemo, useRef } from 'react'
import { View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useAuth } from '@/auth/auth-context'
import { BotGroupPaneLayout } from '@/chat/conversation/bot-group-pane-layout'
import { ChatIdentityHeader, ChatIdentitySubtitle } from '@/chat/conversation/chat-identity-header'
import { RemoteCompanionAvatar } from '@/chat/teammates/remote-companion-avatar'
import { useDeviceLinkOperations, useIsDeviceWithinReach } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import { every } from '@/lib/clock'
import { appState } from '@/platform/device/app-state'
import { buildMobileReadableViewportLayout, readableColumn } from '@/sessions/conversation-view/view-layouts'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { useRouteText } from '@/ui/navigation/use-route-text'
import { MainWindowEmptyState, RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { Text } from '@/ui/text/text'
import { usePaneViewport } from '@/ui/window/pane-viewport'
import { useTeammateNavigation } from '../../conversation/use-teammate-navigation'
import { findCompanionOn } from '../move/arrival'
import { CLOUD_SWITCH_POLL_MS, type SwitchTarget } from '../move/home-switch'
import { cloudCompanionMessages } from '../room/timeline'
import { useCloudCompanionRoom } from '../room/use-cloud-companion-room'
import { companionAvatar } from '../roster/cloud-rows'
import { useCloudCompanionHome } from '../roster/use-cloud-companion-home'
import { useTaskListBack } from '../use-task-list-back'
import { type CompanionFace, CompanionTimeline } from './companion-timeline'
import { HomePicker, HomeStatus } from './home-status'
import { useHomeMove } from './use-home-move'

/**
 * The values the route was opened with. They can be older than the roster, which therefore goes
 * first wherever it knows the actor.
 */
interface ScreenProps {
  actorId: string
  botId: string
  deviceId: string
  deviceName: string
  title: string
}

/** A companion that its home doesn't list, or whose home is away. Another companion or account is another screen. */
export function CloudCompanionRoute() {
  // The generation and the actor's id form the screen's key, so a change of either mounts it anew
  // and nothing such as an open picker carries over.
  const { accountGeneration } = useAuth()
  const textOf = useRouteText()
  const actorId = textOf('actorId')
  const deviceId = textOf('deviceId')
  return (
    <BotGroupPaneLayout>
      <CloudCompanionScreen
        key={`${accountGeneration}:${actorId}`}
        {...{ actorId, deviceId, botId: textOf('botId'), title: textOf('title') }}
        deviceName={deviceDisplayName(deviceId, textOf('deviceName'))}
      />
    </BotGroupPaneLayout>
  )
}

/**
 * Entries go before the room's status: once there is something to show, a failed reload leaves the
 * talk in view. The placeholder, the empty notice and the retry button appear only while there are
 * no entries.
 */
function CloudCompanionScreen({ actorId, botId, deviceId, deviceName, title }: ScreenProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const insets = useSafeAreaInsets()
  const { width: screenWidth, height: screenHeight } = usePaneViewport()
  const column = readableColumn(buildMobileReadableViewportLayout({ screenWidth, screenHeight }).contentWidth)
  const back = useTaskListBack()
  // Behind another screen the roster isn't read anew, and the cached copy goes on being shown.
  const roster = useCloudCompanionHome(useIsFocused())
  // Undefined while the cache lacks the actor. The name and home below then come from the route,
  // as they also do when the actor's own are empty.
  const actor = roster.actors.find(({ id }) => id === actorId)
  const name = actor?.name || title
  const homeId = actor?.homeDeviceId || deviceId
  // The route's device name belongs to the route's device alone. Opened for the desk while the
  // roster says attic, the screen looks up the attic's name instead of calling it Desk.
  const homeName = homeId === deviceId ? deviceName : deviceDisplayName(homeId, roster.deviceNames.get(homeId) ?? '')
  // Keeps one object while id and name stay the same. The polling effect depends on it and would
  // otherwise start over with each render.
  const home = useMemo(() => ({ deviceId: homeId, name: homeName }), [homeId, homeName])
  const isHomeAway = !useIsDeviceWithinReach(homeId)
  const room = useCloudCompanionRoom(actorId, name, true)
  const entries = useMemo(() => cloudCompanionMessages(room.messages, actorId), [room.messages, actorId])
  // Memoised because the timeline's draw function depends on it and would be made anew with every
  // render.
  const face = useMemo((): CompanionFace => ({ name, ...companionAvatar(actor?.avatar ?? null, name) }), [actor, name])
  // The home that the user saw, which a move has to name. A known actor gives its own value, even
  // null; without an actor the route's device counts, and an empty one becomes null.
  const expectedHomeId = actor ? actor.homeDeviceId : deviceId || null
  const move = useHomeMove({ actorId, botId, name, home, expectedHomeId, roster })
  // While the picker is open or a move is under way the screen stays, so the user isn't taken
  // elsewhere in the middle of it.
  useGoWhereItIsListed({ botId, home, isReachable: !isHomeAway, isFree: !move.isBusy && !move.isPicking })
  const say = (key: string) => t(`devices.cloudCompanion.${key}`, { name, device: homeName })
  return (
    <View style={[styles.screen, { paddingTop: insets.top }]} testID="cloudCompanion.screen">
      <ChatIdentityHeader
        title={name}
        identityLabel={`${name}, ${say('runsOn')}`}
        mark={<RemoteCompanionAvatar framed {...face} size={32} />}
        subtitle={
          <View style={styles.subtitle}>
            <View style={[styles.dot, !isHomeAway && styles.present]} />
            <ChatIdentitySubtitle>{say('runsOn')}</ChatIdentitySubtitle>
          </View>
        }
        onBack={back}
        testIDPrefix="cloudCompanion"
      />
      <View style={column}>
        <HomeStatus
          {...{ name, home, isHomeAway, move, deviceNames: roster.deviceNames }}
          isOutdated={roster.error !== null}
        />
      </View>
      {entries.length > 0 ? (
        <CompanionTimeline
          {...{ actorId, entries, companion: face, media: room.media, loadingOlder: room.loadingOlder }}
          onLoadOlder={room.before === null ? undefined : room.loadOlder}
        />
      ) : (
        <View style={styles.centre}>
          {room.status === 'loading' ? <RemoteListSyncingPlaceholder /> : null}
          {room.status === 'ready' ? <MainWindowEmptyState centered title={say('nothingSaid')} /> : null}
          {room.status === 'error' ? (
            <MainWindowEmptyState centered title={say('roomFailed')}>
              <MainWindowActionButton
                action={{ label: t('devices.resources.retry'), onPress: () => void room.reload() }}
              />
            </MainWindowEmptyState>
          ) : null}
        </View>
      )}
      <View style={[column, { paddingBottom: insets.bottom + spacing.sm }]}>
        <View style={styles.footer}>
          <Text style={styles.note}>{say('readOnly')}</Text>
        </View>
      </View>
      <HomePicker move={move} />
    </View>
  )
}

interface ListedOptions {
  botId: string
  home: SwitchTarget
  /**
   * A computer out of reach can't be asked for its list, so no poll runs while this is false.
   */
  isReachable: boolean
  /** The user isn't moving it elsewhere. */
  isFree: boolean
}

/** A companion that its home lists after all is met in its conversation, where the user can write. */
function useGoWhereItIsListed({ botId, home, isReachable, isFree }: ListedOptions): void {
  const link = useDeviceLinkOperations()
  const { openTeammate } = useTeammateNavigation()
  const isFocused = useIsFocused()
  // A ref and not a dependency: a look under way sees the newest value after its await, and the
  // poll doesn't start over whenever the picker opens or closes.
  const mayGo = useRef(isFree)
  mayGo.current = isFree
  useEffect(() => {
    if (!isReachable || !isFocused) return
    // Set by the cleanup, so a search that answers after the focus or the home has changed no
    // longer navigates.
    let isOver = false
    const look = async () => {
      // The timer goes on in the background, but its ticks end here without asking the computer.
      if (!mayGo.current || appState.get() !== 'active') return
      const row = await findCompanionOn(link, home, botId)
      const leaving = { botId, deviceId: home.deviceId }
      // Both conditions are checked after the search because the user may have left or opened the
      // picker while it ran. The conversation replaces this screen, so going back doesn't lead
      // here again.
      if (row && !isOver && mayGo.current) await openTeammate(row, { replace: true, leaving })
    }
    // The first look happens at once; without it a companion already listed would be met only
    // after a full interval.
    void look()
    const stop = every(CLOUD_SWITCH_POLL_MS, () => void look())
    return () => {
      isOver = true
      stop()
    }
  }, [isReachable, isFocused, link, home, botId, openTeammate])
}

/**
 * `present` is laid over `dot` and changes nothing but its colour, so the mark keeps its size
 * whether the home is within reach or not.
 */
const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    subtitle: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs },
    dot: { width: 6, height: 6, borderRadius: radius.pill, backgroundColor: colors.borderStrong },
    present: { backgroundColor: colors.statusReady },
    centre: { flex: 1, justifyContent: 'center', alignItems: 'center' },
    footer: {
      minHeight: 44,
      justifyContent: 'center',
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.sm,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceListRow,
    },
    note: { ...textStyles.footnote, textAlign: 'center', color: colors.textSecondary },
  }) as const
