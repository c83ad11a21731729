/*
 * Draws one avatar with a companion's smaller one over its lower right corner, and turns a
 * companion's record into the identity that BotGroupAvatar takes.
 */
import { View } from 'react-native'
import type { ChatMaskAttribution } from 'tamber-shared/chat-records'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { radius } from '@/theme/tokens'
import { BotGroupAvatar } from '../faces/bot-group-avatar'
import type { BotGroupIdentity } from '../faces/group-identities'
import { chatMemberAvatar } from '../views/member-avatar'

export type Person = ChatMaskAttribution['companion']

export const maskIdentity = ({ id, name, avatarUrl }: Person): BotGroupIdentity => {
  const face = chatMemberAvatar(avatarUrl)
  // The picture's key is left out altogether when there is no address, since spreading a falsy
  // value adds nothing.
  return { botId: id, name, avatar: face.avatar, avatarColor: '', ...(face.avatarUrl && { avatarUrl: face.avatarUrl }) }
}

/** Somebody with the companion that answers for them. */
export function GroupMaskAvatar({ self, companion }: { self: BotGroupIdentity; companion: Person }) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  // The small face takes 22 points with its border (18 + 2 + 2), so in the box of 36 it starts at
  // 14 and covers the large one, which ends at 28, by 14 points each way.
  return (
    <View
      accessible
      accessibilityLabel={t('groupChat.mask.attribution', { name: companion.name, owner: self.name })}
      style={{ width: 36, height: 36 }}
    >
      <BotGroupAvatar identity={self} size={28} />
      <View
        style={{
          position: 'absolute',
          right: 0,
          bottom: 0,
          borderWidth: 2,
          borderColor: colors.surface,
          borderRadius: radius.pill,
        }}
      >
        <BotGroupAvatar identity={maskIdentity(companion)} size={18} />
      </View>
    </View>
  )
}
