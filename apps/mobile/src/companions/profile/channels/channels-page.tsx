/*
 * Puts the companion's channel list above a switch that decides whether the chats of the first
 * connection are open from the start. The switch saves a preference for the whole app, and the
 * hook that reads it passes the new value to the list.
 */
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { spacing } from '@/theme/tokens'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { ContextSheetGroup, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { CompanionChannelTasks } from './channel-tasks'
import { saveCompanionReplyTargetPreference, useCompanionReplyTargetPreference } from './reply-target'

interface ChannelsProps {
  deviceId: string
  deviceName: string
  botId: string
  online: boolean
  onOpenTask(sessionId: string): void
}

/** Where else a companion answers, and whether its chats there are listed at once. */
export function ChannelsPage(props: ChannelsProps) {
  const { t } = useTranslation()
  const showsChats = useCompanionReplyTargetPreference()
  const label = t('devices.companionProfile.showChats')
  // The preference is also the list's key, so flipping it mounts the list anew and forgets which
  // connection was opened or closed by hand. Otherwise that earlier choice would outrank the new
  // setting.
  return (
    <View style={{ paddingTop: spacing.sm }}>
      <CompanionChannelTasks key={String(showsChats)} {...props} showsChats={showsChats} />
      <ContextSheetGroup>
        <ContextSheetRow
          label={label}
          trailing={
            <NativeSwitch
              accessibilityLabel={label}
              value={showsChats}
              onValueChange={(isOn) => void saveCompanionReplyTargetPreference(isOn).catch(() => undefined)}
              testID="companion.profile.showChats"
            />
          }
        />
      </ContextSheetGroup>
    </View>
  )
}
