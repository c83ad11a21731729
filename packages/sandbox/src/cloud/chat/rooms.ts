/*
 * Holds the rules for who may see and change a room, and writes its messages, memberships and read
 * marks. The checks `takesPart`, `manages` and `open` are separate from the writes, so callers run
 * them before `post` or the member methods, which do not check rights themselves. Writes to
 * messages and members are stored first and then go through `announce`, which feeds the change
 * logs; posted messages also reach the listeners.
 */
import { randomUUID } from 'node:crypto'
import type {
  ChatChange,
  ChatContentBlock,
  ChatMember,
  ChatMessage,
  ChatReadMark,
  ChatRoom,
  ChatSnapshot,
} from 'tamber-shared/chat-records'
import type { Clock } from 'tamber-shared/clock'
import { Refusal } from '../../server/reply.ts'
import { actorScope, type ChangeLogs, conversationScope } from './change-logs.ts'
import type { Actor, ChatStore, Member, Room } from './chat-store.ts'
import type { ListStates } from './list-states.ts'

const SNAPSHOT_MESSAGES = 100
/**
 * Ranks to compare: a higher number includes the rights of the lower ones.
 */
const ROLES = { owner: 2, admin: 1, member: 0 }

export interface NewChatMessage {
  content: ChatContentBlock[]
  mentions?: string[]
  mentionAudience?: ChatMessage['mentionAudience']
  threadRootId?: string | null
  origin?: string
  maskAttribution?: ChatMessage['maskAttribution']
}
export type Rooms = ReturnType<typeof createRooms>

/** Rooms with their members and messages. Every change is stored, then told to whoever follows the room. */
export function createRooms(store: ChatStore, changes: ChangeLogs, lists: Pick<ListStates, 'reveal'>, clock: Clock) {
  const now = () => new Date(clock.now()).toISOString()
  const isHere = ({ state }: Member) => state === 'joined'
  const listeners: ((roomId: string, message: ChatMessage) => void)[] = []

  // The room's log gets the change itself. Each joined human also gets a short notice in their own
  // log, naming just the room; bots get none.
  function announce(roomId: string, change: ChatChange): void {
    changes.append(conversationScope(roomId), change)
    for (const { id } of store.members(roomId).filter(isHere))
      if (store.actor(id)?.kind === 'human')
        changes.append(actorScope(id), { type: 'conversation.changed', entityId: roomId })
  }

  // Counted at reading time and not stored. Answers inside a thread are not counted, and a message
  // without answers has no `replyCount` at all.
  const viewMessage = (roomId: string, message: ChatMessage): ChatMessage => {
    const replyCount = message.threadRootId ? 0 : store.countReplies(roomId, message.id)
    return replyCount > 0 ? { ...message, replyCount } : message
  }

  const rooms = {
    announce,
    now,

    /** The member as whom somebody takes part; a refusal for everybody else. */
    takesPart(roomId: string, actorId: string): Member {
      store.room(roomId)
      const member = store.member(roomId, actorId)
      if (!member || !isHere(member)) throw new Refusal(403, 'NOT_MEMBER', 'Only members see this')
      return member
    },
    manages(roomId: string, actorId: string, role: 'owner' | 'admin' = 'admin'): Member {
      const member = rooms.takesPart(roomId, actorId)
      // An admin (1) passes when 'admin' is asked for and is refused when 'owner' (2) is.
      if (ROLES[member.role] < ROLES[role]) throw new Refusal(403, 'ROLE_REQUIRED', 'Only for who runs the group')
      return member
    },
    /** A room in which something may still change. */
    open(roomId: string): Room {
      const room = store.room(roomId)
      if (room.dissolved_at) throw new Refusal(409, 'CONVERSATION_DISSOLVED', 'This group is over')
      if (room.archived) throw new Refusal(409, 'GROUP_ARCHIVED', 'This group is archived')
      return room
    },

    viewRoom(room: Room, actorId: string): ChatRoom {
      // Somebody who never was a member is shown as 'left'.
      const state = store.member(room.id, actorId)?.state ?? 'left'
      return { ...room, state, head: changes.head(conversationScope(room.id)) }
    },
    viewMembers: (roomId: string, viewerId: string): ChatMember[] =>
      store.members(roomId).flatMap((member) => {
        // A member whose actor is not found is left out of the list.
        const actor = store.actor(member.id)
        return actor ? [viewMember(member, actor, store, viewerId)] : []
      }),
    viewMessage,
    // The cursor is the head of the room's log, read in the same synchronous run as the messages,
    // so a reader can go on from there with the changes that follow.
    snapshot(roomId: string, actorId: string): ChatSnapshot {
      return {
        room: rooms.viewRoom(store.room(roomId), actorId),
        members: rooms.viewMembers(roomId, actorId),
        messages: store
          .messages(roomId, 'all', Number.MAX_SAFE_INTEGER, SNAPSHOT_MESSAGES)
          .map((message) => viewMessage(roomId, message)),
        cursor: changes.head(conversationScope(roomId)),
        reads: store.reads(roomId, actorId),
      }
    },

    // The author must be known, since kind and name are copied into the message. Its number is one
    // above the last of the room: after 41 comes '42'. Optional fields that are empty are left out
    // instead of stored as blanks.
    post(roomId: string, authorId: string, message: NewChatMessage): ChatMessage {
      const author = store.actor(authorId) as Actor
      const { content, mentions = [], mentionAudience, threadRootId, origin, maskAttribution } = message
      const created: ChatMessage = {
        id: randomUUID(),
        seq: String(store.lastSeq(roomId) + 1),
        revision: 1,
        authorId,
        author: { kind: author.kind, name: author.name },
        ...(origin && { origin }),
        ...(maskAttribution && { maskAttribution }),
        ...(threadRootId && { threadRootId }),
        mentions,
        ...(mentionAudience && { mentionAudience }),
        content,
        createdAt: now(),
      }
      // Saved before anything is told, so whoever reacts to the announcement or is called as a
      // listener can already find the message.
      store.saveMessage(roomId, created)
      if (threadRootId) rooms.follow(roomId, authorId, threadRootId)
      lists.reveal(roomId)
      announce(roomId, { type: 'message.created', entityId: created.id, data: { message: created } })
      for (const listener of listeners) listener(roomId, created)
      return created
    },
    onPosted: (listener: (roomId: string, message: ChatMessage) => void) => void listeners.push(listener),
    /** Who writes in a thread, or began it, hears of its answers. */
    follow(roomId: string, actorId: string, rootId: string): void {
      // The set keeps somebody who answers in their own thread from being handled twice. An
      // unknown root gives `undefined`, which is skipped, as are bots.
      for (const id of new Set([actorId, store.message(roomId, rootId)?.authorId])) {
        if (!id || store.actor(id)?.kind !== 'human') continue
        const mark = rooms.readMark(roomId, id, rootId)
        if (!mark.following) store.saveRead(roomId, id, { ...mark, following: true })
      }
    },
    // `key` is 'main' or the id of a thread's root. Without a stored mark a default one is made
    // up, which is not saved here.
    readMark(roomId: string, actorId: string, key: string): ChatReadMark {
      const known = store.reads(roomId, actorId).find(({ thread_key }) => thread_key === key)
      const mode = { muted: false, notification_scope: 'all' }
      return known ?? { thread_key: key, read_seq: '0', following: false, ...mode }
    },

    // Does nothing for somebody who is already here, so it cannot be used to change a role.
    addMember(roomId: string, actorId: string, role: Member['role'] = 'member'): void {
      const known = store.member(roomId, actorId)
      if (known && isHere(known)) return
      const settings = { nickname: null, groupAvatar: null, access: 'chat', accessRevision: 1 } as const
      // The order of the spreads matters: defaults, then what was known, then the forced fields.
      // Somebody who comes back keeps nickname and access but gets the role passed in now.
      store.saveMember(roomId, { ...settings, ...known, id: actorId, state: 'joined', role })
      // What was said before somebody came is nothing that they missed.
      const read_seq = String(store.lastSeq(roomId))
      store.saveRead(roomId, actorId, { ...rooms.readMark(roomId, actorId, 'main'), read_seq })
      announce(roomId, { type: 'membership.changed', entityId: actorId })
    },
    /** Also takes the bots along that the member brought. */
    endMember(roomId: string, actorId: string, state: 'left' | 'removed'): void {
      const own = ({ id }: Member) => id === actorId || store.actor(id)?.ownerId === actorId
      for (const member of store.members(roomId).filter(isHere).filter(own))
        store.saveMember(roomId, { ...member, state })
      announce(roomId, { type: 'membership.changed', entityId: actorId })
      // By now the member is no longer joined, so `announce` has passed them over; without this
      // line their own log would not tell them. Here the entity is the room, while in the room's
      // log it is the actor.
      changes.append(actorScope(actorId), { type: 'membership.changed', entityId: roomId })
    },
  }
  return rooms
}

/**
 * What a viewer gets depends on who looks: the access fields appear for bots only, and
 * `homeDeviceId` only if the viewer owns the bot. `ownerName` is left out when there is no owner
 * or the owner is not found.
 */
function viewMember(member: Member, actor: Actor, store: ChatStore, viewerId: string): ChatMember {
  const { id, state, role, nickname, groupAvatar, access, accessRevision } = member
  const { kind, name, ownerId, avatar, homeDeviceId } = actor
  const owner = ownerId ? store.actor(ownerId) : null
  return {
    ...{ id, kind, state, role, name, nickname, groupAvatar, avatar, ownerActorId: ownerId },
    ...(owner && { ownerName: owner.name }),
    // Where somebody's computers are is their own business.
    ...(kind === 'bot' && { guestAccess: access, accessRevision, ...(ownerId === viewerId && { homeDeviceId }) }),
  }
}
