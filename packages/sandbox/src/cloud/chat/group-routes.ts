/*
 * Answers the requests that change a group: its settings, members, roles, bot access and
 * invitation links, and its end. Handlers that alter the group check the caller's rights through
 * `rooms` or `ownMember`, compare the expected revision where the request carries one, and save
 * through `saveRoom` or `saveMember`, which also announce the change to the room. Managing a group
 * goes by `actor`, while nicknames, avatars, bot access and leaving go by `self`.
 */
import { CHAT_PATHS, type ChatRoomSettings } from 'tamber-shared/chat'
import { isChatId } from 'tamber-shared/chat-records'
import { BOT_GROUP_NAME_MAX_CHARS } from 'tamber-shared/remote-resources'
import { invalidParams, Refusal } from '../../server/reply.ts'
import type { Routes } from '../../server/router.ts'
import { textField } from '../../server/router.ts'
import { type createChatCalls, wholeRevision } from './chat-calls.ts'
import type { ChatStore, Member, Room } from './chat-store.ts'
import type { Invitations } from './invitations.ts'
import type { Rooms } from './rooms.ts'

interface Parts {
  calls: ReturnType<typeof createChatCalls>
  store: ChatStore
  rooms: Rooms
  invitations: Invitations
}

const conflict = () => new Refusal(409, 'REVISION_CONFLICT', 'Somebody else changed this')

/** What a change of a group's settings sets; members that do not fit refuse the whole change. */
function readSettings(body: Record<string, unknown>): Partial<Room> {
  // Fields are picked one by one, so nothing else in the body, such as a revision or a date, can
  // reach the stored room.
  const settings: Partial<Room> & ChatRoomSettings = {}
  const text = (name: 'topic' | 'description', limit: number) => {
    const value = body[name]
    // A missing text leaves the old one alone, whereas an empty one passes the check and replaces
    // it.
    if (value === undefined) return
    if (typeof value !== 'string' || value.length > limit) throw invalidParams(`"${name}" is too long`)
    settings[name] = value
  }
  if (body.name !== undefined) settings.name = textField(body, 'name', BOT_GROUP_NAME_MAX_CHARS)
  text('topic', 250)
  text('description', 2_000)
  // From here on, a value of another type or name is left out rather than refused, and the setting
  // stays as it was.
  if (typeof body.allowMentionAllBots === 'boolean') settings.allow_mention_all_bots = body.allowMentionAllBots
  if (body.responseMode === 'all' || body.responseMode === 'mentioned') settings.response_mode = body.responseMode
  if (body.speakingMode === 'auto' || body.speakingMode === 'sequential') settings.speaking_mode = body.speakingMode
  // `null` is let through on purpose beside real ids: it leaves the group without an organizer.
  if (body.organizerId === null || isChatId(body.organizerId)) settings.organizer_id = body.organizerId
  if (typeof body.archived === 'boolean') settings.archived = body.archived
  return settings
}

/** Who is in a group, who may do what there, and what it is called. */
export function groupRoutes({ calls, store, rooms, invitations }: Parts): Routes {
  const { read, write } = calls
  const path = (type: Parameters<typeof CHAT_PATHS.manage>[1]) => `POST /v1${CHAT_PATHS.manage(':id', type)}`
  const changed = (roomId: string, type = 'conversation.updated') => rooms.announce(roomId, { type, entityId: roomId })
  const saveRoom = (room: Room, change: Partial<Room>): Room => {
    // Only the fields named in `change` differ from the old room, but the revision rises with
    // every save, even if `change` is empty. A client that expected 4 gets 5 back and must send 5
    // next time.
    const next = { ...room, ...change, revision: room.revision + 1 }
    store.saveRoom(next)
    changed(room.id)
    return next
  }
  const memberNamed = (roomId: string, actorId: unknown): Member => {
    // The id comes straight from the body, so `String` makes sure that the lookup gets text.
    // Somebody who never was a member and somebody who has left get the same refusal.
    const member = store.member(roomId, String(actorId))
    if (member?.state !== 'joined') throw new Refusal(409, 'MEMBER_UNAVAILABLE', 'This member has left')
    return member
  }
  /** The member itself, or a bot that the caller owns. */
  const ownMember = (roomId: string, actorId: unknown, selfId: string): Member => {
    const member = memberNamed(roomId, actorId)
    if (member.id !== selfId && store.actor(member.id)?.ownerId !== selfId)
      throw new Refusal(403, 'ACTOR_NOT_OWNED', 'Only for who it is about')
    return member
  }
  const saveMember = (roomId: string, member: Member, change: Partial<Member>) => {
    store.saveMember(roomId, { ...member, ...change })
    // The announcement names the room as its entity, not the member that changed.
    changed(roomId, 'member.updated')
  }
  // Joined owners besides this actor. Bots that belong to the actor do not count, even with the
  // role of an owner, since the group would then still hang on the one who leaves.
  const otherOwners = (roomId: string, actorId: string) =>
    store
      .members(roomId)
      .filter(({ id, role, state }) => role === 'owner' && state === 'joined' && id !== actorId)
      .filter(({ id }) => store.actor(id)?.ownerId !== actorId)

  return {
    [path('update')]: write(({ roomId, actor, request }) => {
      rooms.manages(roomId, actor.id)
      const room = store.room(roomId)
      const settings = readSettings(request.body)
      // A change that sets `archived`, to either value, does not have to pass `rooms.open`; all
      // others do.
      if (settings.archived === undefined) rooms.open(roomId)
      // Compared after the settings were read, so a malformed request is refused as such even when
      // its revision is stale too.
      if (wholeRevision(request.body.expectedRevision) !== room.revision) throw conflict()
      return { revision: saveRoom(room, settings).revision }
    }),
    [path('member')]: write(({ roomId, actor, request }) => {
      const { action, role, actorId } = request.body
      rooms.open(roomId)
      // Inviting is settled before the check for managers, because whoever takes part may bring a
      // bot of their own. Removing members and giving roles need a manager.
      if (action === 'invite') {
        rooms.takesPart(roomId, actor.id)
        const invited = store.actor(String(actorId))
        if (invited?.kind !== 'bot' || invited.ownerId !== actor.id)
          throw new Refusal(403, 'ACTOR_NOT_OWNED', 'People join by a link; bots are brought by who owns them')
        return rooms.addMember(roomId, invited.id)
      }
      const manager = rooms.manages(roomId, actor.id)
      const member = memberNamed(roomId, actorId)
      // An owner can be removed or given another role only by an owner, not by an admin.
      if (member.role === 'owner' && manager.role !== 'owner') throw new Refusal(403, 'ROLE_REQUIRED', 'Not the owner')
      if (action === 'remove') return rooms.endMember(roomId, member.id, 'removed')
      // The role `owner` is not accepted here; it passes on through `transfer`, which lowers the
      // old owner in the same call.
      if (action !== 'role' || (role !== 'admin' && role !== 'member')) throw invalidParams('"action" is not known')
      saveMember(roomId, member, { role })
    }),
    [path('nickname')]: write(({ roomId, self, request }) => {
      const { actorId, nickname } = request.body
      // `null` takes the nickname away, so `textField` is asked only about other values.
      const name = nickname === null ? null : textField(request.body, 'nickname', 40)
      saveMember(roomId, ownMember(roomId, actorId, self.id), { nickname: name })
    }),
    [path('avatar')]: write(({ roomId, self, request }) => {
      const { actorId, avatar } = request.body
      const groupAvatar = avatar === null ? null : textField(request.body, 'avatar', 2_048)
      saveMember(roomId, ownMember(roomId, actorId, self.id), { groupAvatar })
    }),
    [path('transfer')]: write(({ roomId, actor, request }) => {
      const owner = rooms.manages(roomId, actor.id, 'owner')
      const heir = memberNamed(roomId, request.body.actorId)
      if (store.actor(heir.id)?.kind !== 'human') throw invalidParams('A group belongs to a person')
      // Saved without an announcement, because saving the heir below sends one for both. Both
      // members were read beforehand, so an owner who names itself is first stored as admin and
      // then as owner again, and the group keeps its owner.
      store.saveMember(roomId, { ...owner, role: 'admin' })
      saveMember(roomId, heir, { role: 'owner' })
    }),
    [path('botAccess')]: write(({ roomId, self, request }) => {
      const { actorId, access, expectedRevision } = request.body
      const bot = ownMember(roomId, actorId, self.id)
      if (access !== 'none' && access !== 'chat' && access !== 'tools') throw invalidParams('"access" is not known')
      // Access counts its own revisions on the member, apart from that of the room: at revision 2
      // the request must expect 2, and 3 is stored. Renaming the group therefore does not make a
      // pending change of access stale.
      if (wholeRevision(expectedRevision) !== bot.accessRevision) throw conflict()
      saveMember(roomId, bot, { access, accessRevision: bot.accessRevision + 1 })
    }),
    [`POST /v1${CHAT_PATHS.leave(':id')}`]: write(({ roomId, self }) => {
      const member = rooms.takesPart(roomId, self.id)
      // The last owner has to hand the group over before leaving, unless the group is dissolved
      // already and needs no owner any more.
      const isLast = member.role === 'owner' && otherOwners(roomId, self.id).length === 0
      if (isLast && !store.room(roomId).dissolved_at)
        throw new Refusal(409, 'LAST_OWNER', 'The group would belong to nobody')
      rooms.endMember(roomId, self.id, 'left')
    }),
    'POST /v1/conversations/:id/dissolve': write(({ roomId, actor, request }) => {
      rooms.manages(roomId, actor.id, 'owner')
      const room = store.room(roomId)
      // Stands before the comparison of revisions, so a second attempt learns that the group is
      // over instead of getting a conflict, and the first date stays.
      if (room.dissolved_at) throw new Refusal(409, 'CONVERSATION_DISSOLVED', 'This group is over')
      if (wholeRevision(request.body.expectedRevision) !== room.revision) throw conflict()
      const dissolvedAt = rooms.now()
      const { revision } = saveRoom(room, { dissolved_at: dissolvedAt })
      return { revision, dissolvedAt, dissolvedBy: actor.id }
    }),

    'POST /v1/conversations/:id/invite-links': write(({ roomId, actor }) => {
      rooms.manages(roomId, actor.id)
      return invitations.create(roomId, actor.id)
    }),
    'POST /v1/conversations/:id/invite-links/revoke': write(({ roomId, actor, request }) => {
      rooms.manages(roomId, actor.id)
      return invitations.revoke(roomId, request.body.token)
    }),
    [`POST /v1${CHAT_PATHS.invitePreview}`]: read(({ self, request }) =>
      invitations.preview(request.body.token, self.id),
    ),
    'POST /v1/invite-links/accept': write(({ self, request }) => invitations.accept(request.body.token, self.id)),
  }
}
