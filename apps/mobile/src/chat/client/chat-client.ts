/*
 * Assembles the client by spreading groups of operations into one object. They are all built over
 * the same service, so they share its request function, history and list state. The identity is
 * created first and handed to the groups that need to know who the user is, which gives them one
 * cached id and one set of capability flags.
 */
import { type Clock, systemClock } from '@/lib/clock'
import { createChatIdentity } from './chat-identity'
import type { ChatService } from './chat-service'
import { companionOperations } from './companion-operations'
import { groupOperations } from './group-operations'
import { keptPages } from './kept-pages'
import { pageOperations } from './page-operations'
import { readingOperations } from './reading-operations'
import { roomOperations } from './room-operations'
import { sendOperations } from './send-operations'
import { threadOperations } from './thread-operations'
import { workOperations } from './work-operations'

export type ChatClient = ReturnType<typeof createChatServerClient>

/** All that the app asks of the chat service, in the name of one account. */
export function createChatServerClient(service: ChatService, clock: Clock = systemClock) {
  const identity = createChatIdentity(service.request, clock)
  return {
    identity: identity.identity,
    me: identity.identity,
    personalList: service.personalList,
    // Answers from the flags of the last identity read without sending a request. Until `me` has
    // succeeded once, every flag is false, so await it before relying on a missing capability.
    lifecycleCapabilities() {
      const flags = identity.capabilities()
      const { supportsDissolve, supportsListRemoval, supportsNotificationSettings } = flags
      const { supportsMemberAvatar, supportsMentionAudiences, personalMask: supportsPersonalMask } = flags
      return {
        ...{ supportsDissolve, supportsListRemoval, supportsNotificationSettings },
        ...{ supportsMemberAvatar, supportsMentionAudiences, supportsPersonalMask },
      }
    },
    ...roomOperations(service),
    ...groupOperations(service, identity),
    ...companionOperations(service),
    ...pageOperations(service),
    ...keptPages(service),
    ...threadOperations(service, clock),
    ...readingOperations(service, identity),
    ...workOperations(service, identity),
    ...sendOperations(service, identity),
  }
}
