import type { ChatMember } from 'tamber-shared/chat-records'

/** The member through which the user runs a group: they themselves, or a bot of theirs that was given the role. */
export function managingMember(members: readonly ChatMember[], selfActorId: string): ChatMember | undefined {
  const own = members.filter(
    ({ id, state, ownerActorId, role }) =>
      state === 'joined' && (id === selfActorId || ownerActorId === selfActorId) && /^(owner|admin)$/.test(role),
  )
  return own.find(({ role }) => role === 'owner') ?? own.find(({ id }) => id === selfActorId) ?? own[0]
}
