/*
 * Turns each message posted in a group into notifications for the other people who have joined it.
 * The listener on `rooms.onPosted` picks the members whom the message calls, finds the account
 * behind each and hands it to one shared delivery. The routes and `endSession` belong to that same
 * delivery.
 */
import type { ChatMessage } from 'tamber-shared/chat-records'
import { CHAT_NOTIFICATION_EVENTS_PATH } from 'tamber-shared/notifications'
import type { Routes } from '../../server/router.ts'
import type { State } from '../../state.ts'
import { createNotificationDelivery } from '../notifications/notification-delivery.ts'
import { groupMessageTexts } from '../notifications/notification-texts.ts'
import type { Identity } from '../sign-in/identity.ts'
import { chatActorId } from './actor-id.ts'
import type { ChatStore } from './chat-store.ts'
import type { Rooms } from './rooms.ts'

/**
 * Blocks without text add nothing, so a message made only of cards gives an empty text. The cut
 * comes after joining and thus limits the whole, not each block.
 */
const textOf = ({ content }: ChatMessage): string =>
  content
    .flatMap((block) => (block.type === 'text' ? block.text : []))
    .join(' ')
    .slice(0, 300)

/** Tells the members of a group what is said there, as loudly as each of them wants it. */
export function createGroupNotifications(state: State, identity: Identity, store: ChatStore, rooms: Rooms) {
  const delivery = createNotificationDelivery(state, identity, 'chat_push_tokens')

  const accounts = new Map<string, string>()
  // `chatActorId` leads only from account to actor, so the way back is found by walking all
  // memberships and remembering them. An id that is not remembered starts a new walk, which also
  // picks up accounts added since the last one.
  function accountOf(actorId: string): string | undefined {
    if (!accounts.has(actorId))
      for (const person of identity.accounts.people())
        for (const { id } of identity.accounts.memberships(person.id)) accounts.set(chatActorId(id), id)
    return accounts.get(actorId)
  }

  /** Whom a message calls: all, those who are named, or nobody; in a thread, of all only those who follow it. */
  function isCalled(roomId: string, actorId: string, { mentions = [], mentionAudience, threadRootId }: ChatMessage) {
    // Muting is read from the main line of the room and wins over everything, even a mention by
    // name.
    const { muted, notification_scope: scope } = rooms.readMark(roomId, actorId, 'main')
    if (muted) return false
    if (mentions.includes(actorId) || mentionAudience === 'humans' || mentionAudience === 'everyone') return true
    return scope === 'all' && (!threadRootId || rooms.readMark(roomId, actorId, threadRootId).following)
  }

  rooms.onPosted((roomId, message) => {
    const { kind, name } = store.room(roomId)
    if (kind !== 'group') return
    const others = store.members(roomId).filter((member) => member.state === 'joined' && member.id !== message.authorId)
    // Outside a thread this is no object, and spreading it adds nothing to the link.
    const thread = message.threadRootId && { threadRootId: message.threadRootId }
    const deepLink = `/companions/groups/${roomId}?${new URLSearchParams({ messageId: message.id, ...thread })}`
    for (const { id } of others) {
      const accountId = store.actor(id)?.kind === 'human' ? accountOf(id) : undefined
      // Bots drop out here, as they get no account.
      if (!accountId || !isCalled(roomId, id, message)) continue
      delivery.send({
        accountId,
        isKept: true,
        eventFor: (language, hasPreview) => ({
          ...{ collapseId: message.threadRootId ?? roomId, deepLink },
          ...groupMessageTexts(name, message.author.name, textOf(message), language, hasPreview),
        }),
      })
    }
  })

  const routes: Routes = {
    'PUT /v1/push-token': delivery.register,
    'DELETE /v1/push-token': delivery.unregister,
    [`GET /v1${CHAT_NOTIFICATION_EVENTS_PATH}`]: delivery.listen,
  }
  return { routes, endSession: delivery.endSession }
}
