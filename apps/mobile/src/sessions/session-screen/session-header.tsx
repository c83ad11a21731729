/*
 * Draws the bar above a session: the title, a line beneath it, the way back and a few buttons. The
 * session and its place come from the screen context, and small hooks derive the title and the
 * notice about a main task from them. Search, menu and the double tap on the title only set
 * `sheet` to the view that is wanted. While messages are being selected for sharing, the button
 * that selects all of them takes the place of the others.
 */
import { Ellipsis, type LucideIcon, PanelLeft, Search } from 'lucide-react-native'
import { useRef } from 'react'
import { StyleSheet, View } from 'react-native'
import { useRevokedDevices } from '@/device-link/provider/device-status-hooks'
import { useTranslation } from '@/i18n/use-translation'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { projectDraftSessionTitle } from '@/labels/tasks/draft-session-title'
import { readText } from '@/lib/read-record'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, navigationChrome } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { ScreenHeader } from '@/ui/navigation/screen-header'
import { useGuardedBack } from '@/ui/navigation/use-guarded-back'
import { useOpenTaskList } from '@/ui/panes/conversation-pane-layout'
import { pathDisplayName } from '../rich-text/links/chat-path-links'
import { useShareSelectionActive } from '../share-image/selection/use-share-selection'
import type { RemoteSession } from '../store/remote-session'
import { useRemoteSessionDetail } from '../store/use-session-store'
import { TaskScreenButton } from './live-screens/task-screen-button'
import { projectMobileSessionActions } from './overview/session-overview'
import { useSessionOverview } from './overview/use-session-overview'
import { useSessionScreen } from './session-screen-context'
import { SelectAllMessages } from './share-image/select-all-messages'
import { isSideChat, mainTaskId } from './side-chats/main-task'

/**
 * Taps have to be less than this apart: at exactly 300 ms the second one counts as a first.
 */
const DOUBLE_TAP_MS = 300

/** Says which task this is, and leads to what can be done with it. */
export function SessionHeader() {
  const styles = useThemedStyles(createStyles)
  const { place, session, sync, sheet } = useSessionScreen()
  const title = useSessionTitle()
  const mainTask = useMainTaskNotice()
  const isRevoked = useRevokedDevices().has(place.deviceId)
  const isSelecting = useShareSelectionActive(place.sessionId)
  // A ref, because noting a tap changes nothing that is drawn.
  const lastTap = useRef(0)
  const workingDir = readText(session?.workingDir) ?? ''
  // An empty name falls through to the one from the place as well, which `??` would not do.
  const computer = session?.deviceLinkDeviceName || place.deviceName

  // Who was only invited to a task can't name it.
  const mayRename = session && !isRevoked && !isSharedTaskPeer(place.deviceId)
  // Taps at 1000 and 1250 are 250 ms apart, so the second opens the renaming and sets the ref back
  // to 0. A third at 1400 is then a first tap again; without the reset it would open the sheet
  // once more.
  const noteTap = () => {
    const isSecond = Date.now() - lastTap.current < DOUBLE_TAP_MS
    lastTap.current = isSecond ? 0 : Date.now()
    if (isSecond) sheet.set({ kind: 'menu', view: 'rename' })
  }
  // A side chat has its main task in the subtitle, any other session its folder and computer.
  // Empty parts are filtered out before joining, so no separator stands alone.
  return (
    <View style={styles.header}>
      <ScreenHeader
        title={title}
        subtitle={mainTask ?? [workingDir && pathDisplayName(workingDir), computer].filter(Boolean).join(' · ')}
        titleTestID="session.title"
        backTestID="session.backButton"
        onBack={useGuardedBack()}
        onTitlePress={mayRename ? noteTap : undefined}
        syncing={sync.isSyncing}
        right={
          isSelecting ? (
            <SelectAllMessages />
          ) : (
            <View style={styles.actions}>
              <TaskListButton />
              {session ? <TaskScreenButton /> : null}
              {session ? <TaskActions session={session} /> : null}
            </View>
          )
        }
      />
    </View>
  )
}

/** A new task is called by its place until its computer has named it. */
function useSessionTitle(): string {
  const { t } = useTranslation()
  const { place, session } = useSessionScreen()
  const isRevoked = useRevokedDevices().has(place.deviceId)
  // Asked first, so that a revoked device shows this notice even while the session and its title
  // are still in the store.
  if (isRevoked) return t('session.screen.accessRevokedShort')
  if (session?.source === 'side-chat') return t('session.sideChat.title')
  const own = projectDraftSessionTitle(session?.title, t('session.menu.unnamedTitle'))
  const workingDir = readText(session?.workingDir) ?? ''
  // The whole path stands here, while the subtitle shortens it with pathDisplayName.
  if (own || workingDir) return own || workingDir
  // Reached without a title and a folder: a known session is then called by its computer, and only
  // a missing one is said not to be synced.
  return session ? place.deviceName || t('session.screen.conversationFallback') : t('session.screen.sessionNotSynced')
}

/** Beside which task a side chat stands. */
function useMainTaskNotice(): string | null {
  const { t } = useTranslation()
  const { place, session } = useSessionScreen()
  // Hooks must run in the same order on every render, so this one comes before the check for a
  // side chat and gets an empty id when there is no main task.
  const main = useRemoteSessionDetail(place.deviceId, mainTaskId(session) ?? '')
  if (!isSideChat(session)) return null
  // The empty fallback lets a main task without a title be told apart, so that the general wording
  // is used and no sentence has a gap for the name.
  const title = projectDraftSessionTitle(main?.title, '')
  return title ? t('session.sideChat.fromMain', { title }) : t('session.sideChat.mainTask')
}

/** What a phone has room for; the menu holds the rest. */
function TaskActions({ session }: { session: RemoteSession }) {
  const { sheet } = useSessionScreen()
  // Whether a button is there at all is decided by the overview's primary actions. Their fields
  // are spread into the button before onPress is given, so the handler set here wins over one that
  // an action might bring.
  const { primaryActions } = projectMobileSessionActions(useSessionOverview(session).actions)
  const find = (id: string) => primaryActions.find((action) => action.id === id)
  const search = find('search')
  const settings = find('settings')
  return (
    <>
      {search ? (
        <SessionHeaderIconButton icon={Search} {...search} onPress={() => sheet.set({ kind: 'search' })} />
      ) : (
        // Its place is kept while there are no messages: the title would jump aside when they come.
        <View style={{ width: navigationChrome.target }} />
      )}
      {settings ? (
        <SessionHeaderIconButton
          icon={Ellipsis}
          {...settings}
          onPress={() => sheet.set({ kind: 'menu', view: 'menu' })}
        />
      ) : null}
    </>
  )
}

/** Where the list of tasks stands beside the conversation, there is nothing to open. */
export function TaskListButton() {
  const { t } = useTranslation()
  const openTaskList = useOpenTaskList()
  if (!openTaskList) return null
  return (
    <SessionHeaderIconButton
      icon={PanelLeft}
      accessibilityLabel={t('home.drawer.openA11y')}
      onPress={openTaskList}
      testID="session.openTaskList"
    />
  )
}

interface IconButtonProps {
  icon: LucideIcon
  accessibilityLabel: string
  onPress: () => void
  testID: string
}

/**
 * The icon is renamed with a capital letter because JSX takes a lowercase tag for a built-in
 * element and not for a variable.
 */
export function SessionHeaderIconButton({ icon: Icon, accessibilityLabel, onPress, testID }: IconButtonProps) {
  const { colors } = useTheme()
  return (
    <HomeHeaderGlassButton accessibilityLabel={accessibilityLabel} onPress={onPress} testID={testID}>
      {/* The magnifier fills more of its box than the others. */}
      <Icon
        size={Icon === Search ? iconSize.lg : iconSize.action}
        strokeWidth={iconStroke.regular}
        color={colors.textPrimary}
      />
    </HomeHeaderGlassButton>
  )
}

/**
 * A function of the palette, as the divider has the colour of the theme. `as const` keeps 'row'
 * and 'center' as literal types; as plain strings they would not fit the style types of React
 * Native.
 */
const createStyles = (colors: Palette) =>
  ({
    header: { borderBottomWidth: StyleSheet.hairlineWidth, borderBottomColor: colors.chatHeaderDivider },
    actions: { flexDirection: 'row', alignItems: 'center', marginRight: -11 },
  }) as const
