/*
 * Draws the small avatars of the teammates that began or follow a task. The two exported marks
 * start from differently shaped data, reduce it to an avatar, a name and a device id, and pass
 * these to one shared component. That component looks up whether the computer is within reach and
 * dims the picture when it is not.
 */
import { View } from 'react-native'
import { RemoteCompanionAvatar } from '@/chat/teammates/remote-companion-avatar'
import { useIsDeviceWithinReach } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import type { UnknownRecord } from '@/lib/read-record'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import { iconSize } from '@/theme/tokens'
import type { TaskTeammate } from '../../data/tasks/task-teammates'
import { OFFLINE_AVATAR_OPACITY } from '../teammates/teammate-face'

/** A bot that follows the task. The text beside it names it, so that a screen reader passes over the picture. */
export function TaskFollowMark({ follower, testID }: { follower: RemoteCollectionRow; testID?: string }) {
  // A follower's title is resolved for the current language here, whereas a creator arrives with a
  // plain name.
  const { language } = useTranslation()
  const { title, avatar } = follower.item.display
  const name = resolveRemoteText(title, language)
  return <TeammateMark avatar={avatar} name={name} deviceId={follower.host.deviceId} testID={testID} />
}

interface CreatorProps {
  /**
   * The teammate carries no computer in this shape, so the device id comes as a prop of its own.
   */
  teammate: Pick<TaskTeammate, 'name' | 'avatar'>
  deviceId: string
  testID?: string
}

/** The teammate that began the task. */
export function TaskCreatorMark({ teammate, deviceId, testID }: CreatorProps) {
  return <TeammateMark avatar={teammate.avatar} name={teammate.name} deviceId={deviceId} testID={testID} />
}

interface MarkProps {
  avatar?: UnknownRecord
  name: string
  deviceId: string
  testID?: string
}

function TeammateMark({ avatar, name, deviceId, testID }: MarkProps) {
  // Used twice: for the opacity of the wrapper and for the avatar's own online state, so that the
  // two agree. While online, the style is false, which React Native ignores.
  const isOnline = useIsDeviceWithinReach(deviceId)
  return (
    <View aria-hidden testID={testID} style={!isOnline && { opacity: OFFLINE_AVATAR_OPACITY }}>
      <RemoteCompanionAvatar
        framed
        avatar={avatar}
        deviceId={deviceId}
        name={name}
        online={isOnline}
        size={iconSize.md}
      />
    </View>
  )
}
