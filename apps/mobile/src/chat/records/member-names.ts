import type { ChatMember } from 'tamber-shared/chat-records'

/** How a group calls a member; bots that share a name are told apart by whom they belong to. */
export function chatGroupMemberName(member: ChatMember, members: readonly ChatMember[]): string {
  const nickname = member.nickname?.trim()
  if (nickname) return nickname
  const name = member.name.trim()
  const hasNamesake = members.some((other) => other.id !== member.id && other.name.trim() === name)
  return hasNamesake && member.ownerName ? `${name} (${member.ownerName})` : name
}
