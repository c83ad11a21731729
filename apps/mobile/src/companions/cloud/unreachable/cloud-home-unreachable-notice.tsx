/*
 * Tells the user that a message is stuck because the companion's home can't be reached, and offers
 * the way to move it. The outbox, the phone's own link and what is known of the home's device are
 * joined into one yes or no, which must hold for a while before the card appears. Its button opens
 * the companion's cloud page, with the actor found in the roster. The card can also be drawn alone
 * by a caller with its own action.
 */
import { useLayoutEffect, useSyncExternalStore } from 'react'
import { StyleSheet, View } from 'react-native'
import { CompanionCardButton } from '@/chat/cards/companion-card-actions'
import { useDeviceLinkState } from '@/device-link/provider/device-link-context'
import { useUnresponsiveDevices } from '@/device-link/provider/device-status-hooks'
import { useTranslation } from '@/i18n/use-translation'
import { mobileDurableOutbox } from '@/sessions/outbox/records/mobile-outbox'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { radius, spacing, textStyles } from '@/theme/tokens'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { connectionNoticesMoved } from '@/ui/notices/connection-notice'
import { Text } from '@/ui/text/text'
import { cloudActorAt } from '../roster/cloud-rows'
import { useCloudCompanionHome } from '../roster/use-cloud-companion-home'
import { isMessageWaitingForCloudHome } from './message-waits-for-home'
import { useSustained } from './use-sustained'

interface NoticeProps {
  deviceName: string
  onSwitch(): void
}

/** The companion's home does not answer; the companion could live elsewhere. */
export function CloudHomeUnreachableNotice({ deviceName, onSwitch }: NoticeProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  // The card's coming and going both shift the layout, so the same call is made on mounting and,
  // as the cleanup, on unmounting. A layout effect makes it before the new layout is painted.
  useLayoutEffect(() => {
    connectionNoticesMoved()
    return connectionNoticesMoved
  }, [])
  return (
    <View accessibilityRole="alert" style={styles.card} testID="cloudHome.unreachable">
      <Text style={styles.text}>{t('devices.cloudCompanion.sendUnreachable', { device: deviceName })}</Text>
      <CompanionCardButton
        primary
        label={t('devices.cloudCompanion.switchAction')}
        onPress={onSwitch}
        style={{ flexGrow: 1 }}
        testID="cloudHome.unreachable.switch"
      />
    </View>
  )
}

interface ConversationProps {
  botId: string
  sessionId: string
  deviceId: string
  deviceName: string
}

/** For the conversation with a companion of the cloud: says when a message has waited too long for the companion's home. */
export function CompanionHomeNotice({ botId, sessionId, deviceId, deviceName }: ConversationProps) {
  const { supported, actors } = useCloudCompanionHome(false)
  const push = useGuardedPush()
  const actor = cloudActorAt(actors, deviceId, botId)
  // The wait starts over whenever the condition breaks: with the default of 15 seconds, a home
  // that answers after 14 never brings up the card.
  const isLate = useSustained(useIsMessageWaiting(deviceId, sessionId))
  // This return has to stay below the hooks, which must run in the same order on each render. A
  // device and bot without an actor in the roster get no card, however long the message waits.
  if (!supported || !actor || !isLate) return null
  const { id: actorId, name: title } = actor
  const open = () =>
    push({
      pathname: '/companions/cloud/[actorId]',
      params: { actorId, botId, deviceId, deviceName, title },
    })
  return <CloudHomeUnreachableNotice deviceName={deviceName} onSwitch={open} />
}

/**
 * Reads four live sources, so a change in the outbox, the relay or the device's state renders the
 * caller again.
 */
function useIsMessageWaiting(deviceId: string, sessionId: string): boolean {
  const records = useSyncExternalStore(mobileDurableOutbox.subscribe, mobileDurableOutbox.getSnapshot)
  const deviceUnresponsive = useUnresponsiveDevices().has(deviceId)
  const relayOnline = useDeviceLinkState(({ status }) => status === 'online')
  // May be undefined while nothing is known; only a plain false counts as away.
  const targetAvailable = useDeviceLinkState(({ getPresenceAvailability }) => getPresenceAvailability(deviceId))
  return isMessageWaitingForCloudHome(
    records,
    { deviceId, sessionId },
    { relayOnline, targetAvailable, deviceUnresponsive },
  )
}

/**
 * With both on one line, the text grows by 1,000 parts to the button's 1, so it takes about 99.9
 * of 100 spare points. Once the button wraps below, its own flexGrow of 1 fills that line.
 */
const createStyles = (colors: Palette) =>
  ({
    card: {
      marginHorizontal: spacing.lg,
      marginTop: spacing.sm,
      padding: spacing.md,
      gap: spacing.sm,
      flexDirection: 'row',
      flexWrap: 'wrap',
      alignItems: 'center',
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    // Where there is room for both, the text takes what the button doesn't need.
    text: { ...textStyles.footnote, flexGrow: 1_000, flexBasis: 280, color: colors.textSecondary },
  }) as const
