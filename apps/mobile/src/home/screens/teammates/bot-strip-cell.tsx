import { View } from 'react-native'
import { TEAMMATE_AVATAR } from '@/chat/teammate-status'
import { RemoteCompanionAvatar } from '@/companions/remote-companion-avatar'
import { useTranslation } from '@/i18n/use-translation'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { TeammateStatusDot } from './teammate-status-dot'
import { type HostConnection, useHostConnection, useTeammateRowStatus } from './use-teammate-status'

/** How a teammate looks whose computer is away. */
export const OFFLINE_AVATAR_OPACITY = 0.45

interface CellProps {
  row: RemoteCollectionRow
  connectionState: HostConnection
  onPress(): void
}

/** One teammate: its picture, and whether it works, waits or failed. */
export function BotStripCell({ row, connectionState, onPress }: CellProps) {
  const styles = useThemedStyles(createStyles)
  const { t, language } = useTranslation()
  const { display, ref } = row.item
  const title = resolveRemoteText(display.title, language)
  const connected = useHostConnection(row, connectionState)
  const status = useTeammateRowStatus(row, connected)
  const isAway = connected === false
  const label = [
    title,
    isAway && t('devices.resources.hostOffline'),
    status !== 'idle' && t(`devices.companions.avatarStatus.${status}`),
  ]
  return (
    <Touchable
      accessibilityLabel={label.filter(Boolean).join(', ')}
      onPress={onPress}
      testID={`home.teammatesStrip.bot.${row.host.deviceId}.${ref.id}`}
      style={styles.cell}
    >
      <View>
        <View style={isAway && { opacity: OFFLINE_AVATAR_OPACITY }}>
          <RemoteCompanionAvatar avatar={display.avatar} name={title} size={TEAMMATE_AVATAR.strip} />
        </View>
        <TeammateStatusDot status={status} />
      </View>
      <Text numberOfLines={1} style={styles.name}>
        {title}
      </Text>
    </Touchable>
  )
}

const createStyles = (colors: Palette) =>
  ({
    cell: { width: 64, minHeight: TEAMMATE_AVATAR.stripTarget, alignItems: 'center', gap: spacing.xs },
    name: { ...textStyles.caption, maxWidth: '100%', color: colors.textSecondary },
  }) as const
