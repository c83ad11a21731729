/*
 * Draws the bar above a companion's conversation and mounts the sheets that it opens. The bar
 * keeps no open state itself: the name, the gear and the search button each write a kind to the
 * screen's sheet store, and CompanionSheets reads 'glance' and 'profile' from there. A
 * conversation with a thread root gets a plainer bar, without the notice and the sheets. A route
 * parameter can open the settings through the same store.
 */
import { useLocalSearchParams, useRouter } from 'expo-router'
import { Search, Settings } from 'lucide-react-native'
import { useEffect } from 'react'
import { StyleSheet, View } from 'react-native'
import { CHAT_HEADER_MARK_SIZE, ChatIdentityHeader } from '@/chat/conversation/chat-identity-header'
import { CompanionPresenceRing } from '@/chat/teammates/companion-presence-ring'
import { RemoteCompanionAvatar } from '@/chat/teammates/remote-companion-avatar'
import { useTranslation } from '@/i18n/use-translation'
import { SessionHeaderIconButton, TaskListButton } from '@/sessions/session-screen/session-header'
import { useSessionScreen } from '@/sessions/session-screen/session-screen-context'
import { SelectAllMessages } from '@/sessions/session-screen/share-image/select-all-messages'
import { useShareSelectionActive } from '@/sessions/share-image/selection/use-share-selection'
import { useSessionPendingInteractions, useSessionRunning } from '@/sessions/store/use-session-store'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { useGuardedBack } from '@/ui/navigation/use-guarded-back'
import { useDelayedConnectionNotice } from '@/ui/notices/connection-notice-delay'
import { CompanionHomeNotice } from '../cloud/unreachable/cloud-home-unreachable-notice'
import { CompanionSheets } from './companion-sheets'
import { useCompanion } from './use-companion'

/** With whom the user talks. The name leads to what the companion has been doing, the gear to how it is set up. */
export function CompanionHeader() {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const screen = useSessionScreen()
  const { place, sheet } = screen
  const { deviceId, deviceName, sessionId } = place
  const companion = useCompanion(screen)
  const { botId, name, avatar, online, threadRoot, resource } = companion
  const isAsking = useSessionPendingInteractions(sessionId).length > 0
  // Asking wins over working: while a request waits for the user the ring is off, even if the
  // session still counts as running.
  const isWorking = useSessionRunning(sessionId) && !isAsking
  // A moment without an answer is no news: every opening begins with one.
  const isAway = useDelayedConnectionNotice(!online)
  const back = useGuardedBack()
  // This has to stay above the early return for threads, since hooks must run in the same order on
  // every render.
  useRequestedSettings()
  // The ring goes by the plain online flag and vanishes at once, whereas the subtitle speaks of
  // being offline only after the delay.
  const mark = (
    <>
      <RemoteCompanionAvatar framed {...{ avatar, name, deviceId, online }} size={CHAT_HEADER_MARK_SIZE} />
      <CompanionPresenceRing active={isWorking && online} />
    </>
  )
  // A thread carries its own title and moves the companion's name to the subtitle. It offers
  // neither identity nor settings to press, as the sheets behind them are not mounted in this
  // branch.
  if (threadRoot)
    return (
      <View style={styles.header}>
        <ChatIdentityHeader
          title={t('groupChat.thread.title')}
          identityLabel={t('groupChat.thread.title')}
          subtitle={name}
          mark={mark}
          accessory={<Accessory />}
          onBack={back}
          testIDPrefix="companion.thread"
        />
      </View>
    )
  // The offline text takes the place of the device's name. Name and subtitle also make up the
  // spoken label: "Rosa" on "Studio" gives "Rosa, Studio", and an empty subtitle is filtered out,
  // so no comma is left hanging.
  const subtitle = isAway ? t('devices.resources.hostOffline') : deviceName
  return (
    <>
      <View style={styles.header}>
        <ChatIdentityHeader
          title={name}
          identityLabel={[name, subtitle].filter(Boolean).join(', ')}
          subtitle={subtitle}
          mark={mark}
          accessory={<Accessory />}
          onBack={back}
          onOpenIdentity={() => sheet.set({ kind: 'glance' })}
          onOpenSettings={resource ? () => sheet.set({ kind: 'profile' }) : undefined}
          settingsIcon={Settings}
          settingsLabel={t('devices.companionProfile.open')}
          testIDPrefix="companion"
        />
      </View>
      <CompanionHomeNotice {...{ botId, sessionId, deviceId, deviceName }} />
      <CompanionSheets companion={companion} />
    </>
  )
}

function Accessory() {
  const { t } = useTranslation()
  const { place, sheet } = useSessionScreen()
  // While messages are being picked for sharing, selecting all of them replaces both the task list
  // and the search.
  if (useShareSelectionActive(place.sessionId)) return <SelectAllMessages />
  return (
    <>
      <TaskListButton />
      <SessionHeaderIconButton
        icon={Search}
        accessibilityLabel={t('session.presentation.overview.actions.search.openA11y')}
        onPress={() => sheet.set({ kind: 'search' })}
        testID="companion.search"
      />
    </>
  )
}

/** A link can lead to a page of the settings; it does so once. */
function useRequestedSettings(): void {
  const { sheet } = useSessionScreen()
  const { companionSettings: page } = useLocalSearchParams<{ companionSettings?: string }>()
  const router = useRouter()
  // Opening comes first, then the parameter is cleared. Clearing it runs the effect again, which
  // stops at the check above. If it stayed in the route, a fresh mount would open the settings
  // once more after the user had closed them.
  useEffect(() => {
    if (!page) return
    sheet.set({ kind: 'profile', page })
    router.setParams({ companionSettings: undefined })
  }, [page, sheet, router])
}

const createStyles = (colors: Palette) =>
  ({ header: { borderBottomWidth: StyleSheet.hairlineWidth, borderBottomColor: colors.chatHeaderDivider } }) as const
