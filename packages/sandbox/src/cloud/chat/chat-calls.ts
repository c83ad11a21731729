/*
 * Works out who calls the chat service and in whose name, before a handler does its work. read and
 * write both wrap a function that takes a ChatCall; write also needs an operationId and goes
 * through operations. The caller's account is turned into a stored actor on the way, so a person
 * becomes known with their first call.
 */
import { invalidParams, Refusal } from '../../server/reply.ts'
import type { Handler, RequestContext } from '../../server/router.ts'
import { textField } from '../../server/router.ts'
import type { Identity } from '../sign-in/identity.ts'
import { chatActorId } from './actor-id.ts'
import type { Actor, ChatStore } from './chat-store.ts'
import type { Operations } from './operations.ts'

export interface ChatCall {
  request: RequestContext
  /** In whose name: the caller, or a bot of theirs. */
  actor: Actor
  /**
   * The caller in person, also while actor is one of their bots.
   */
  self: Actor
  accountId: string
  /** The conversation in the path. */
  roomId: string
}

/** Who asks the chat service, and for whom. */
export function createChatCalls(identity: Identity, store: ChatStore, operations: Operations) {
  function personOf(account: { id: string; displayName: string; avatarUrl: string | null }): Actor {
    const id = chatActorId(account.id)
    const known = store.actor(id)
    // Someone known under the same name is returned as stored; a new or renamed person is written
    // first.
    if (known?.name === account.displayName) return known
    const person: Actor = {
      ...{ id, kind: 'human', name: account.displayName, avatar: account.avatarUrl },
      ...{ externalId: null, ownerId: null, homeDeviceId: null },
    }
    store.saveActor(person)
    return person
  }

  function callOf(request: RequestContext): ChatCall {
    const { account } = identity.caller(request)
    const self = personOf(account)
    const acting = request.headers['x-chat-actor']
    // Without the header people act as themselves. An unknown id gives 404, and a known actor that
    // is neither the caller nor a bot of theirs gives 403.
    const actor = acting === undefined ? self : store.actor(String(acting))
    if (!actor) throw new Refusal(404, 'ACTOR_NOT_FOUND', 'This actor is not known')
    if (actor.id !== self.id && actor.ownerId !== self.id) throw new Refusal(403, 'ACTOR_NOT_OWNED', 'Not your bot')
    return { request, actor, self, accountId: account.id, roomId: request.params.id ?? '' }
  }

  return {
    personOf,
    read:
      (work: (call: ChatCall) => unknown): Handler =>
      (request) =>
        work(callOf(request)),
    /** Done once for each name that the caller gives it. */
    write:
      (work: (call: ChatCall) => unknown): Handler =>
      (request) => {
        // The caller is checked before the operation is looked up, so nobody gets an earlier
        // result without the right to act.
        const call = callOf(request)
        const id = textField(request.body, 'operationId', 200)
        return operations.once(call.actor.id, request.url.pathname, id, request.body, () => work(call))
      },
  }
}

export const wholeRevision = (value: unknown): number => {
  // 0 and 3 pass; '3', 1.5 and -1 are refused as invalid parameters.
  if (!Number.isSafeInteger(value) || (value as number) < 0) throw invalidParams('A revision is a whole number')
  return value as number
}
