/*
 * Draws a bot of the teammate strip by joining the texts of its row with the live state from
 * useTeammateState. That state dims the picture, sets the status dot and tells the avatar whether
 * its computer is connected. The cell stays pressable while the computer is away, unlike that of a
 * group.
 */
import { TEAMMATE_AVATAR } from '@/chat/teammate-status'
import { RemoteCompanionAvatar } from '@/chat/teammates/remote-companion-avatar'
import { useTranslation } from '@/i18n/use-translation'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import { StripCell } from './teammate-face'
import { type HostConnection, useTeammateState } from './use-teammate-status'

interface CellProps {
  row: RemoteCollectionRow
  connectionState: HostConnection
  onPress(): void
}

/** One bot in the strip. */
export function BotStripCell({ row, connectionState, onPress }: CellProps) {
  const { t, language } = useTranslation()
  const { display, ref } = row.item
  const { deviceId } = row.host
  const title = resolveRemoteText(display.title, language)
  const { status, isConnected, isAway } = useTeammateState(row, connectionState)
  // Unneeded parts are false and get filtered out below. An idle bot that is away reads as its
  // title and the offline text; an idle one within reach as its title alone.
  const label = [
    title,
    isAway && t('devices.resources.hostOffline'),
    status !== 'idle' && t(`devices.companions.avatarStatus.${status}`),
  ]
  return (
    <StripCell
      {...{ title, isAway, status, onPress }}
      label={label.filter(Boolean).join(', ')}
      picture={
        <RemoteCompanionAvatar
          framed
          avatar={display.avatar}
          deviceId={deviceId}
          name={title}
          online={isConnected}
          size={TEAMMATE_AVATAR.strip}
        />
      }
      testID={`home.teammatesStrip.bot.${deviceId}.${ref.id}`}
    />
  )
}
