/*
 * Sorts a member's avatar text into one of four kinds and adds a fallback character from the name.
 */
import type { BotGroupMember } from 'tamber-shared/bot-groups/chat-data'

export type BotGroupAvatarRecord = {
  kind: 'asset' | 'media' | 'emoji' | 'text'
  value: string
  fallbackText: string
  color?: string
}

/** A member's picture in the form that resources of computers have. */
export function botGroupMemberAvatar({
  name,
  avatar,
  avatarColor,
}: Pick<BotGroupMember, 'name' | 'avatar' | 'avatarColor'>): BotGroupAvatarRecord {
  const isMedia = /^(?:[a-z][a-z\d+.-]*:\/\/|\/)/i.test(avatar)
  // The asset test comes first, because such an address has a scheme too and would otherwise count
  // as media.
  const kind = avatar.startsWith('zephyn://avatar/') ? 'asset' : isMedia ? 'media' : avatar ? 'emoji' : 'text'
  // Destructuring takes a whole code point, so an emoji at the start is not split.
  const [fallbackText = ''] = name.trim()
  return { kind, value: avatar, fallbackText, ...(avatarColor && { color: avatarColor }) }
}
