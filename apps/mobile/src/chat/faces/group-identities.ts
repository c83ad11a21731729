import type { BotGroupMember } from 'tamber-shared/bot-groups/chat-data'

/** How a member is shown: by name and picture. */
export interface BotGroupIdentity {
  botId: string
  name: string
  avatar: string
  avatarUrl?: string
  avatarColor: string
}
export type IdentityFor = (botId: string, name: string) => BotGroupIdentity

type Faced = Pick<BotGroupMember, 'botId' | 'name' | 'avatar' | 'avatarColor'> & { avatarUrl?: string | undefined }

export const identityOfMember = ({ botId, name, avatar, avatarUrl, avatarColor }: Faced): BotGroupIdentity => ({
  ...{ botId, name, avatar, avatarColor },
  ...(avatarUrl && { avatarUrl }),
})

/** Finds members by id. Whoever has left keeps the name under which they spoke. */
export function groupIdentities(members: readonly Faced[]): IdentityFor {
  const known = new Map(members.map((member) => [member.botId, identityOfMember(member)]))
  return (botId, name) => {
    const identity = known.get(botId)
    if (!identity) return { botId, name, avatar: '', avatarColor: '' }
    return identity.name ? identity : { ...identity, name }
  }
}
