/*
 * Sets up and plays groups directly on the store and the rooms, with no request and no check of
 * the caller's rights. Callers name people by account, which `person` turns into actor ids,
 * refusing unknown ones. `add` and `addCompanion` make rooms with their members and bots, and
 * `say` posts into a group and lets the bots hear it. Each of these three does its writing in one
 * transaction, so that its rows belong together.
 */
import { createHash, randomUUID } from 'node:crypto'
import { notFound } from '../../server/reply.ts'
import type { State } from '../../state.ts'
import type { createBots } from './bots.ts'
import { type ChangeLogs, conversationScope } from './change-logs.ts'
import type { Actor, ChatStore, Room } from './chat-store.ts'
import type { Rooms } from './rooms.ts'

export interface NewGroup {
  groupId?: string
  name: string
  topic?: string
  /** Accounts; the first one owns the group. */
  people: string[]
  /**
   * `owner` is an account like those in `people`. Without an `externalId` the bot's name in lower
   * case takes its place.
   */
  bots?: { name: string; owner: string; deviceId: string; externalId?: string }[]
}
export interface GroupMessage {
  groupId: string
  /** The account that writes. */
  from: string
  text: string
  /** So many of them, numbered. */
  times?: number
}
interface Parts {
  state: State
  store: ChatStore
  rooms: Rooms
  bots: ReturnType<typeof createBots>
  changes: ChangeLogs
  personOf: (accountId: string) => string | null
}

/** A companion that lives in the cloud, and what was said in the room where it talks with its owner. */
export interface NewCompanion {
  name: string
  owner: string
  deviceId: string
  avatar?: string
  talk?: { isOwn: boolean; text: string }[]
}

/** The same bot of the same person keeps its id. */
const botId = (ownerId: string, externalId: string) => {
  // The id is cut from a hash of owner and external id, so the same pair gives the same id in
  // every run. The 32 hex digits are laid out as a UUID in groups of 8, 4, 4, 4 and 12; a fixed
  // `4` and `a` replace the digits at positions 12 and 16, where a UUID carries its version and
  // variant.
  const hex = createHash('sha256').update(`chat bot ${ownerId} ${externalId}`).digest('hex')
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-4${hex.slice(13, 16)}-a${hex.slice(17, 20)}-${hex.slice(20, 32)}`
}

/** What seeds and tests do to groups without an app in hand. */
export function createGroupSteering({ state, store, rooms, bots, changes, personOf }: Parts) {
  const person = (accountId: string): string => {
    const id = personOf(accountId)
    if (!id) throw notFound('This person is not known')
    return id
  }
  return {
    isEmpty: () => store.rooms().length === 0,
    add({ groupId: id = randomUUID(), name, topic, people, bots: botsToAdd = [] }: NewGroup): {
      groupId: string
      bots: string[]
    } {
      return state.transaction(() => {
        const modes = { response_mode: 'mentioned', speaking_mode: 'auto', allow_mention_all_bots: true } as const
        const room: Room = { id, kind: 'group', name, revision: 1, created_at: rooms.now(), ...modes }
        store.saveRoom({ ...room, ...(topic && { topic }) })
        for (const [at, account] of people.entries())
          rooms.addMember(id, person(account), at === 0 ? 'owner' : 'member')
        // Two bots of one owner whose names differ only in case, such as `Scout` and `scout`,
        // share an id unless they are given external ids.
        const ids = botsToAdd.map(({ name: botName, owner, deviceId, externalId = botName.toLowerCase() }) => {
          const ownerId = person(owner)
          const bot: Actor = {
            ...{ id: botId(ownerId, externalId), kind: 'bot', name: botName, externalId, ownerId },
            ...{ homeDeviceId: deviceId, avatar: null },
          }
          store.saveActor(bot)
          rooms.addMember(id, bot.id)
          return bot.id
        })
        // The room is read again because `room` above lacks the topic, which saving it once more
        // would lose. The first bot becomes the organizer, which is possible only now that its id
        // is known; without bots it is null.
        store.saveRoom({ ...store.room(id), organizer_id: ids[0] ?? null })
        return { groupId: id, bots: ids }
      })
    },
    addCompanion({ name, owner, deviceId, avatar, talk = [] }: NewCompanion): void {
      state.transaction(() => {
        const ownerId = person(owner)
        const externalId = name.toLowerCase()
        const id = botId(ownerId, externalId)
        store.saveActor({
          id,
          kind: 'bot',
          name,
          externalId,
          ownerId,
          homeDeviceId: deviceId,
          livesInCloud: true,
          avatar: avatar ?? null,
        })
        // Unlike the id of the bot, that of the room is random, so a second call for the same
        // companion makes another direct room.
        const room: Room = { id: randomUUID(), kind: 'direct', name, revision: 1, created_at: rooms.now() }
        store.saveRoom(room)
        rooms.addMember(room.id, ownerId, 'owner')
        rooms.addMember(room.id, id)
        for (const { isOwn, text } of talk)
          rooms.post(room.id, isOwn ? ownerId : id, { content: [{ type: 'text', text }] })
      })
    },
    say({ groupId, from, text, times = 1 }: GroupMessage): void {
      const authorId = person(from)
      state.transaction(() => {
        for (let at = 1; at <= times; at++) {
          // `Hi` with `times` 3 is posted as `Hi 1`, `Hi 2` and `Hi 3`; with 1 it stays `Hi`.
          const words = times > 1 ? `${text} ${at}` : text
          // Mentions come from the words themselves: a member is mentioned where `@` and its exact
          // name, case included, appear.
          const mentions = store
            .members(groupId)
            .flatMap(({ id }) => store.actor(id) ?? [])
            .filter(({ name }) => words.includes(`@${name}`))
            .map(({ id }) => id)
          const message = rooms.post(groupId, authorId, { content: [{ type: 'text', text: words }], mentions })
          // `addCompanion` leaves this step out, so the talk it posts is not given to the bots.
          bots.hear(groupId, message)
        }
      })
    },
    remove: (groupId: string, accountId: string) => rooms.endMember(groupId, person(accountId), 'removed'),
    resetLog: (groupId?: string) => changes.reset(groupId && conversationScope(groupId)),
  }
}
