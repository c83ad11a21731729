/*
 * Shows a sheet about one member of a group, with avatar, name and a caption. The member prop is
 * also the switch: the sheet is visible while there is one and empty while there is none. The
 * caption joins what the member is, a bot of some owner or a person with a role, with a status
 * that isn't active.
 */
import { View } from 'react-native'
import type { BotGroupMember } from 'tamber-shared/bot-groups/chat-data'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import { Text } from '@/ui/text/text'
import { botGroupMentionDisplayName } from '../conversation/group-mentions'
import { BOT_GROUP_MENTION_AVATAR_SIZE, BotGroupAvatar } from '../faces/bot-group-avatar'
import { identityOfMember } from '../faces/group-identities'

interface IdentityProps {
  /** Whose name was touched; nobody's while it is closed. */
  member: BotGroupMember | null
  deviceId: string
  onClose(): void
}

/** Who somebody in the group is. */
export function BotGroupMentionIdentity({ member, deviceId, onClose }: IdentityProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // The sheet stays rendered without a member, so it closes through its `visible` prop. The
  // display name gets its own line just when it adds something: with nickname "Bo" and display
  // name "Robert" it appears, with two equal names it doesn't.
  return (
    <CompanionSheet visible={member !== null} title={t('groupChat.member')} onClose={onClose} testID="botGroup.mention">
      {member ? (
        <View style={styles.content} testID="botGroup.mention.identity">
          <BotGroupAvatar
            identity={identityOfMember(member)}
            size={BOT_GROUP_MENTION_AVATAR_SIZE}
            deviceId={deviceId}
          />
          <View style={{ flex: 1 }}>
            <Text style={styles.name}>{botGroupMentionDisplayName(member)}</Text>
            {member.nickname && member.displayName && member.displayName !== member.nickname ? (
              <Text style={styles.note}>{member.displayName}</Text>
            ) : null}
            <Text style={styles.note}>{captionOf(member, t)}</Text>
          </View>
        </View>
      ) : null}
    </CompanionSheet>
  )
}

function captionOf(member: BotGroupMember, t: ReturnType<typeof useTranslation>['t']): string {
  const { actorKind, role, ownerName, status } = member
  // A member without an actor kind is told by the role: with one it counts as a person, without
  // one as a bot.
  const isBot = actorKind === 'bot' || (!actorKind && !role)
  // A bot whose owner has no name gets no text here. A person without a role is captioned as an
  // ordinary member.
  const who = isBot
    ? ownerName && t('groupChat.groupSettings.companionOf', { name: ownerName })
    : t(`groupChat.settings.roles.${role ?? 'member'}`)
  // An active member gives false, which the filter below drops. Every status besides "active" and
  // "paused" reads as unavailable.
  const state = status !== 'active' && t(`groupChat.memberStatus.${status === 'paused' ? 'paused' : 'unavailable'}`)
  // Empty parts go before joining, so no separator is left over: a paused bot without an owner
  // name shows just the paused text, and an active one an empty caption.
  return [who, state].filter(Boolean).join(' · ')
}

const createStyles = (colors: Palette) =>
  ({
    content: { flexDirection: 'row', alignItems: 'center', gap: spacing.md, paddingVertical: spacing.lg },
    name: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    note: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
