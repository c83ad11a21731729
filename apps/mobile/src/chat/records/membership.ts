/*
 * Derives from a group's members what the user may do there. Roles count for the user and for the
 * bots they own alike, but only in a server-backed group; the check for managing settings builds
 * on the same result.
 */
import type { BotGroupChatData, BotGroupMember } from 'tamber-shared/bot-groups/chat-data'

export interface ChatGroupMembership {
  self?: BotGroupMember
  owner: boolean
  manager: boolean
  canLeave: boolean
}

/** Who the user is in a group, and what that allows. */
export function chatGroupMembership({ members, serverBacked }: BotGroupChatData): ChatGroupMembership {
  const self = members.find(({ isSelf }) => isSelf === true)
  const own = serverBacked === true ? members.filter(({ isSelf, isOwned }) => isSelf === true || isOwned === true) : []
  const owner = own.some(({ role }) => role === 'owner')
  // `isOwned` has to be exactly false: an owner without that flag does not count as somebody else
  // who could stay behind.
  const isOtherOwner = ({ isOwned, isSelf, role }: BotGroupMember) => isOwned === false && !isSelf && role === 'owner'
  return {
    ...(self && { self }),
    owner,
    manager: owner || own.some(({ role }) => role === 'admin'),
    canLeave: serverBacked === true && Boolean(self?.actorId) && (!owner || members.some(isOtherOwner)),
  }
}

/**
 * A group without a revision can't be managed, not even by its owner.
 */
export const canManageBotGroup = (group: BotGroupChatData): boolean =>
  group.serverBacked === true &&
  !group.archived &&
  group.supportsSettingsManagement === true &&
  group.revision !== undefined &&
  chatGroupMembership(group).manager

export const isActiveBotGroupMember = ({ status }: Pick<BotGroupMember, 'status'>): boolean => status === 'active'
