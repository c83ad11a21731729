/*
 * Builds the parts of the chat around one state and joins them into a single service. The order of
 * construction matters, as parts take earlier ones as arguments: rooms need the change logs and
 * list states, plans need rooms and bot work, and bots need plans and masks. Requests enter
 * through the merged routes, while live connections enter through the socket and are told by the
 * feed what the change logs gained.
 */
import type { Routes } from '../../server/router.ts'
import type { State } from '../../state.ts'
import type { ObjectStore } from '../files/object-store.ts'
import type { Identity } from '../sign-in/identity.ts'
import { createBotWork } from './bot-work.ts'
import { createBots } from './bots.ts'
import { createChangeLogs } from './change-logs.ts'
import { createChatCalls } from './chat-calls.ts'
import { createChatFeed } from './chat-feed.ts'
import { createChatSocket } from './chat-socket.ts'
import { createChatStore } from './chat-store.ts'
import { createCompanionHomes } from './companion-homes.ts'
import { directoryRoutes } from './directory-routes.ts'
import { createGroupNotifications } from './group-notifications.ts'
import { groupRoutes } from './group-routes.ts'
import { createGroupSteering } from './group-steering.ts'
import { createInvitations, inviteShareRoutes } from './invitations.ts'
import { createListStates } from './list-states.ts'
import { createMasks, maskRoutes } from './masks.ts'
import { createChatMedia, type SignObject } from './media.ts'
import { checkScope, messageRoutes } from './message-routes.ts'
import { createOperations } from './operations.ts'
import { createPlans } from './plans.ts'
import { createRooms } from './rooms.ts'
import { workRoutes } from './work-routes.ts'

export type ChatService = ReturnType<typeof createChatService>

/** Where people and bots talk: rooms, threads, plans, invitations, and the feed that tells what is new. */
export function createChatService(state: State, identity: Identity, objects: ObjectStore, sign: SignObject) {
  const changes = createChangeLogs(state)
  const store = createChatStore(state)
  const calls = createChatCalls(identity, store, createOperations(state))
  const lists = createListStates(state, changes)
  const rooms = createRooms(store, changes, lists, identity.clock)
  const work = createBotWork(store, rooms)
  const plans = createPlans(store, rooms, work)
  const masks = createMasks(state, store)
  const bots = createBots(store, plans, work, masks)
  const invitations = createInvitations(state, store, rooms)
  const media = createChatMedia(state, objects, sign)
  const feed = createChatFeed({
    changes,
    // `authenticate` gets the token in the form of an Authorization header, hence the prefix. If
    // this throws, the feed refuses the connection.
    actorOf: (token) => calls.personOf(identity.authenticate(`Bearer ${token}`).account).id,
    // The feed runs this before every delivery, not just at subscribing. A `Refusal` ends the
    // following of that one log and leaves the connection open.
    check: (scope, actorId) => checkScope(scope, actorId, rooms),
  })
  // Gives null for an account without a membership, where `calls.personOf` would have no account
  // to work on.
  const personOf = (accountId: string) => {
    const account = identity.accounts.membership(accountId)
    return account ? calls.personOf(account).id : null
  }
  const notifications = createGroupNotifications(state, identity, store, rooms)
  const homes = createCompanionHomes(state, store, identity.clock, personOf)
  // Should two groups of routes share a key, the later one replaces the earlier without a word.
  const routes: Routes = {
    ...directoryRoutes({ state, calls, store, rooms, lists, homes }),
    ...messageRoutes({ calls, store, rooms, changes, media, bots }),
    ...groupRoutes({ calls, store, rooms, invitations }),
    ...maskRoutes({ calls, rooms, masks }),
    ...workRoutes({ calls, store, rooms, plans, work }),
    ...inviteShareRoutes(state, identity),
    ...notifications.routes,
  }
  return {
    routes,
    homes,
    feed,
    socket: createChatSocket(feed),
    endSession: notifications.endSession,
    workFor: work.forComputer,
    steering: createGroupSteering({ state, store, rooms, bots, changes, personOf }),
  }
}
