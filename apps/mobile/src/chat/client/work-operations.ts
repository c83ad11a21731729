/*
 * Lets people act on the plans and turns of bots, checking what is allowed before the service is
 * asked. `actPlan` sends a single action on one plan, with `checkEdit` deciding whether the plan's
 * state permits it. `stop` goes through open plans first and active turns second, collects
 * refusals, and then reads the lists again to see whether the refused work has ended anyway. Both
 * look at a fresh snapshot to find out for whom the user may act, and both ask `current` around
 * their requests, so that a change of account ends the work with `OWNER_CHANGED`.
 */
import type { ChatExecution, ChatPlan, ChatSnapshot } from 'tamber-shared/chat-records'
import { CodedError } from '@/lib/coded-error'
import { readInteger } from '@/lib/read-record'
import { managingMember } from '../records/managing-member'
import { chatId, refusedStatus } from './chat-checks'
import type { ChatIdentity } from './chat-identity'
import type { ChatService } from './chat-service'

export interface ChatPlanEdit {
  action: string
  position?: number
  botId?: string
  executionId?: string
}
/**
 * The return type `never` lets it stand on the right of `||` and `??` without adding to the type
 * of the result.
 */
const refuse = (code: string): never => {
  throw new CodedError(code)
}
const always = () => true
const OPEN_PLANS = ['proposed', 'running', 'waiting']
const ACTIVE = ['queued', 'running', 'needs_input']
/**
 * `stopping` belongs here, so a turn that is already on its way out counts as ended.
 */
const ENDED = ['succeeded', 'failed', 'cancelled', 'stopping']

/** What an action on a plan sends besides its name; refused when the plan has moved on meanwhile. */
function checkEdit(plan: ChatPlan, edit: ChatPlanEdit, { members }: ChatSnapshot): object {
  const { status, kind, current_step, steps, activeExecution } = plan
  const { action, position, botId, executionId } = edit
  const current = steps.find((step) => step.position === current_step)
  const step = steps.find((candidate) => candidate.position === position)
  const need = (isAllowed: boolean) => isAllowed || refuse('PLAN_CLOSED')
  switch (action) {
    case 'start':
    case 'dismiss':
      need(status === 'proposed')
      return {}
    case 'stop':
      need(status === 'waiting')
      return {}
    case 'continue':
      // Goes on only from a finished step; a talk may also go on from one that was skipped.
      need(status === 'waiting' && (current?.status === 'done' || (kind === 'talk' && current?.status === 'skipped')))
      return {}
    case 'retry':
      need(status === 'waiting' && current?.status === 'failed')
      return {}
    case 'skip': {
      need(kind === 'talk' && (status === 'running' || status === 'waiting') && current_step !== null)
      // A step still to come needs no execution: with `current_step` 2, position 4 gives `{
      // position: 4 }` if the plan supports it. A missing position counts as -1.
      const isAhead = (position ?? -1) > (current_step ?? 0)
      if (isAhead && plan.supportsPendingSkip && step?.status === 'pending' && !executionId) return { position }
      // Otherwise only the turn at hand can be skipped, and the caller must name it. If another
      // turn has become active meanwhile, the ids differ and the skip is refused.
      need(status === 'running' && position === current_step && !!executionId && executionId === activeExecution?.id)
      if (activeExecution?.status !== 'queued') refuse('TURN_ALREADY_STARTED')
      return { position, executionId: chatId(executionId) }
    }
    case 'remove':
      need(kind !== 'talk' && step !== undefined && status === 'proposed')
      // The last step of a plan can't be taken away.
      if (steps.length < 2) refuse('INVALID_PARAMS')
      return { position }
    case 'reassign': {
      const isOpen = step?.status === 'pending' || step?.status === 'failed'
      // Before the start any step can get another bot; in a waiting plan only one that is pending
      // or failed.
      need(kind !== 'talk' && step !== undefined && (status === 'proposed' || (status === 'waiting' && isOpen)))
      const isBot = members.some((one) => one.id === botId && one.kind === 'bot' && one.state === 'joined')
      if (!isBot) refuse('MEMBER_UNAVAILABLE')
      return { position, botId: chatId(botId) }
    }
    default:
      return refuse('INVALID_PARAMS')
  }
}

/** People steer what bots do: plans step by step, and everything to an end. */
export function workOperations({ request }: ChatService, { identity, capabilities }: ChatIdentity) {
  return {
    async actPlan(
      roomId: string,
      plan: ChatPlan,
      edit: ChatPlanEdit,
      operationId: string,
      current: () => boolean = always,
      signal?: AbortSignal,
    ): Promise<void> {
      const path = `/conversations/${chatId(roomId)}`
      const planId = chatId(plan.id)
      if (readInteger(plan.revision, 1) === null) refuse('INVALID_CHAT_RESPONSE')
      // Asked before and after the reads, since the account may change while they are under way.
      const check = () => current() || refuse('OWNER_CHANGED')
      check()
      const [snapshot, self] = await Promise.all([request(`${path}/snapshot`) as Promise<ChatSnapshot>, identity()])
      check()
      const { room, members } = snapshot
      if (room?.id !== roomId || room.kind !== 'group') refuse('GROUP_REQUIRED')
      if (room.archived) refuse('GROUP_ARCHIVED')
      if (room.dissolved_at) refuse('GROUP_DISSOLVED')
      // The creator steers their own plan; anybody else needs a managing member to act through.
      const manager = plan.creator_id === self ? undefined : (managingMember(members, self) ?? refuse('ROLE_REQUIRED'))
      // `checkEdit` allows `dismiss` only for proposed plans, so for a waiting one it becomes
      // `stop`.
      const action = edit.action === 'dismiss' && plan.status === 'waiting' ? 'stop' : edit.action
      const fields = checkEdit(plan, { ...edit, action }, snapshot)
      // An actor is named only when it differs from the user, who otherwise acts as themselves.
      const actor = manager?.id === self ? undefined : manager?.id
      // `expectedRevision` tells the service which state of the plan the user decided on.
      const body = { operationId, expectedRevision: plan.revision, action, ...fields }
      await request(`${path}/plans/${planId}`, 'POST', body, actor, signal)
    },

    /** Ends the user's own work, or with "all" everybody's. What had ended by itself meanwhile counts as stopped. */
    async stop(roomId: string, operationBase: string, scope?: 'all', current: () => boolean = always): Promise<void> {
      const path = `/conversations/${chatId(roomId)}`
      // Wraps `request` so that no call starts and no answer is used after the account has
      // changed.
      const ask = async <Answer>(...call: Parameters<typeof request>): Promise<Answer> => {
        if (!current()) refuse('OWNER_CHANGED')
        const answer = await request(...call)
        if (!current()) refuse('OWNER_CHANGED')
        return answer as Answer
      }
      const self = await identity()
      const { members } = await ask<ChatSnapshot>(`${path}/snapshot`)
      const manager = managingMember(members, self)
      if (scope === 'all' && !(capabilities().singleSpeaker && manager)) refuse('ROLE_REQUIRED')
      const managerActor = manager?.id === self ? undefined : manager?.id
      const isJoined = ({ state }: { state: string }) => state === 'joined'
      const isAdmin = members.some((one) => one.id === self && isJoined(one) && /^(owner|admin)$/.test(one.role))
      const ownBots = new Set(members.filter((one) => isJoined(one) && one.ownerActorId === self).map(({ id }) => id))

      let stopped = 0
      // Hands back 403, 404 and 409 as values, so one refusal doesn't keep the remaining work from
      // being stopped; `settle` judges them later. Other errors break off at once.
      const tryStop = async (url: string, body: object, actor: string | undefined): Promise<unknown> => {
        try {
          await ask(url, 'POST', body, actor)
          stopped++
          return null
        } catch (error) {
          if ([403, 404, 409].includes(refusedStatus(error))) return error
          throw error
        }
      }

      const stoppedPlans = new Set<string>()
      const refusedPlans = new Map<string, unknown>()
      const plans = (await ask<ChatPlan[]>(`${path}/plans`)).filter(({ status }) => OPEN_PLANS.includes(status))
      for (const { id, revision, creator_id } of plans) {
        if (scope !== 'all' && creator_id !== self) continue
        // Base `x` and plan `p1` give `x:plan:p1`: separate for each plan, yet the same when the
        // stop is repeated with the same base.
        const body = { operationId: `${operationBase}:plan:${id}`, expectedRevision: revision, action: 'stop' }
        const refusal = await tryStop(
          `${path}/plans/${chatId(id)}`,
          body,
          creator_id === self ? undefined : managerActor,
        )
        if (refusal) refusedPlans.set(id, refusal)
        else stoppedPlans.add(id)
      }

      let isOwnershipUnknown = false
      const refusedTurns = new Map<string, unknown>()
      const turns = (await ask<ChatExecution[]>(`${path}/executions`)).filter(({ status }) => ACTIVE.includes(status))
      for (const { id, plan_id, requester_id, bot_id } of turns) {
        // The turn belongs to a plan that was just stopped, so it needs no request of its own.
        if (plan_id && stoppedPlans.has(plan_id)) continue
        const isOwn = requester_id === self
        const isOwnBots = scope !== 'all' && !isOwn && ownBots.has(bot_id)
        // Without `all`, a turn that someone else asked for is passed over unless it runs on the
        // user's bot. If no requester is known, an admin's stop leaves it and notes the doubt,
        // while for other members the stop is tried and the service decides.
        if (scope !== 'all' && !isOwn && !isOwnBots) {
          if (!requester_id && isAdmin) isOwnershipUnknown = true
          if (requester_id || isAdmin) continue
        }
        // The user's bot is stopped in its own name, other people's turns through the managing
        // member, and the user's own turns without an actor.
        const actor = isOwnBots ? bot_id : scope === 'all' && !isOwn ? managerActor : undefined
        const body = { operationId: `${operationBase}:execution:${id}`, action: 'stop' }
        const refusal = await tryStop(`${path}/executions/${chatId(id)}/control`, body, actor)
        if (refusal) refusedTurns.set(id, refusal)
      }

      /** What refused to stop may have ended by itself. */
      const settle = async (
        refused: ReadonlyMap<string, unknown>,
        what: string,
        isOver: (status: string) => boolean,
      ) => {
        if (refused.size === 0) return
        const now = await ask<{ id: string; status: string }[]>(`${path}/${what}`)
        for (const [id, refusal] of refused) {
          const status = now.find((one) => one.id === id)?.status
          // Work that has vanished from the list doesn't count as over. Its refusal is thrown,
          // with a 409 turned into `REVISION_CONFLICT`.
          if (status === undefined || !isOver(status))
            throw refusedStatus(refusal) === 409 ? new CodedError('REVISION_CONFLICT') : refusal
          stopped++
        }
      }
      // Plans are over once they leave the open states, while turns must show one of the ended
      // ones.
      await settle(refusedPlans, 'plans', (status) => !OPEN_PLANS.includes(status))
      await settle(refusedTurns, 'executions', (status) => ENDED.includes(status))
      // Raised this late so that whatever clearly belongs to the user has been stopped first.
      if (isOwnershipUnknown) refuse('STOP_OWNERSHIP_UNKNOWN')
      // Two open plans of other people and nothing stopped gives `ROLE_REQUIRED`; two empty lists
      // give `NOTHING_TO_STOP`.
      if (stopped === 0) refuse(plans.length + turns.length > 0 ? 'ROLE_REQUIRED' : 'NOTHING_TO_STOP')
    },
  }
}
