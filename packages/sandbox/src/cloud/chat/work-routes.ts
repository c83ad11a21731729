/*
 * Builds the handlers through which a conversation's executions and plans are read and steered.
 * Each handler first has `rooms.takesPart` check the participant, then reads from the store or
 * passes a change on. The reading handlers filter what the store lists for the room. The writing
 * ones also compare the actor with whoever asked for the work, or with the actor's role in the
 * group, before `plans.act` or `work.stop` runs.
 */
import { invalidParams, notFound, Refusal } from '../../server/reply.ts'
import type { Routes } from '../../server/router.ts'
import type { BotWork } from './bot-work.ts'
import type { createChatCalls } from './chat-calls.ts'
import type { ChatStore } from './chat-store.ts'
import { PLAN_ACTIONS, type PlanEdit, type Plans } from './plans.ts'
import type { Rooms } from './rooms.ts'

interface Parts {
  calls: ReturnType<typeof createChatCalls>
  store: ChatStore
  rooms: Rooms
  plans: Plans
  work: BotWork
}
/** Nobody looks further back. */
const MAX_EXECUTIONS = 200

/**
 * Splits a comma list from the query: "a,b" gives ['a', 'b']. A missing or empty parameter gives
 * null, which the callers read in different ways.
 */
const listed = (text: string | null) => (text ? text.split(',') : null)

/** What the bots of a group do, and how people steer it. */
export function workRoutes({ calls, store, rooms, plans, work }: Parts): Routes {
  const { read, write } = calls
  const manages = (roomId: string, actorId: string) => store.member(roomId, actorId)?.role !== 'member'
  return {
    'GET /v1/conversations/:id/executions': read(({ roomId, self }) => {
      rooms.takesPart(roomId, self.id)
      // Keeps the end of the list: of 250 executions the first 50 are dropped.
      return store.executions(roomId).slice(-MAX_EXECUTIONS)
    }),
    'GET /v1/conversations/:id/execution-failures': read(({ roomId, self, request }) => {
      rooms.takesPart(roomId, self.id)
      // A Set made from null is empty, so a request without `sourceIds` gets an empty list, not
      // every failure.
      const ids = new Set(listed(request.url.searchParams.get('sourceIds')))
      const failed = store.executions(roomId).filter((execution) => execution.status === 'failed')
      return failed.filter(({ source_message_id }) => ids.has(source_message_id))
    }),
    'GET /v1/conversations/:id/plans': read(({ roomId, self, request }) => {
      rooms.takesPart(roomId, self.id)
      const ids = listed(request.url.searchParams.get('ids'))
      // Here a missing `ids` means no filter, and all plans of the room come back.
      const wanted = store.plans(roomId).filter(({ id }) => !ids || ids.includes(id))
      return wanted.map((plan) => plans.view(roomId, plan))
    }),
    'POST /v1/conversations/:id/plans/:plan': write(({ roomId, actor, request }) => {
      rooms.takesPart(roomId, actor.id)
      rooms.open(roomId)
      const planId = request.params.plan ?? ''
      if (store.plan(roomId, planId).creator_id !== actor.id && !manages(roomId, actor.id))
        throw new Refusal(403, 'ROLE_REQUIRED', 'Only for who asked for the plan, or who runs the group')
      const { action, expectedRevision, position, botId, executionId } = request.body
      // Finding the name in the list also narrows its type, so `known` can stand in a `PlanEdit`
      // where the raw body value could not.
      const known = PLAN_ACTIONS.find((name) => name === action)
      if (!known) throw invalidParams('"action" is not known')
      const edit = { action: known, position, botId, executionId } as PlanEdit
      plans.act(roomId, planId, expectedRevision, edit)
    }),
    'POST /v1/conversations/:id/executions/:execution/control': write(({ roomId, actor, self, request }) => {
      rooms.takesPart(roomId, self.id)
      const execution = store.execution(request.params.execution ?? '')
      // The execution is looked up by its id alone, so this comparison ties it to the room in the
      // address. An unknown id gives undefined, which differs from `roomId` too and ends in the
      // same 404.
      if (execution?.conversation_id !== roomId) throw notFound('This turn is not known')
      const isOwn = execution.requester_id === actor.id || execution.bot_id === actor.id
      if (!isOwn && !manages(roomId, actor.id)) throw new Refusal(403, 'ROLE_REQUIRED', 'Somebody else asked for this')
      // Work in any other state has nothing left to stop and gets a 409.
      if (!['queued', 'running', 'needs_input'].includes(execution.status))
        throw new Refusal(409, 'TURN_ENDED', 'It is over already')
      work.stop(execution)
    }),
  }
}
