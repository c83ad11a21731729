/*
 * Moves a plan through its steps and hands each step to a bot as a turn. `propose` stores the plan
 * and posts a card for it, `act` carries out what people choose, and `stepEnded` takes in the
 * result of a turn. A talk starts at once and runs on by itself; other kinds wait after a step
 * until somebody continues or retries. Changes to a stored plan go through `save`, which raises
 * the revision that `act` checks.
 */
import { randomUUID } from 'node:crypto'
import type { ChatMessage, ChatPlan, ChatPlanStep } from 'tamber-shared/chat-records'
import { invalidParams, Refusal } from '../../server/reply.ts'
import type { BotWork } from './bot-work.ts'
import type { ChatStore, Execution } from './chat-store.ts'
import type { Rooms } from './rooms.ts'

export const PLAN_ACTIONS = ['start', 'dismiss', 'stop', 'continue', 'retry', 'skip', 'remove', 'reassign'] as const
export interface PlanEdit {
  action: (typeof PLAN_ACTIONS)[number]
  position?: number
  botId?: string
  executionId?: string
}
/**
 * The states in which a plan can still be stopped.
 */
const OPEN = ['proposed', 'running', 'waiting']

export type Plans = ReturnType<typeof createPlans>

/** Work of several bots, one step after the other: people start each plan, and each next step of it. */
export function createPlans(store: ChatStore, rooms: Rooms, work: BotWork) {
  const closed = () => new Refusal(409, 'PLAN_CLOSED', 'The plan has moved on')

  // Writes the whole plan, built from the one passed in, so a caller must pass the latest version
  // or earlier changes are overwritten. The object passed in stays as it was.
  function save(roomId: string, plan: ChatPlan, change: Partial<ChatPlan>): ChatPlan {
    const next = { ...plan, ...change, revision: plan.revision + 1, updated_at: rooms.now() }
    store.savePlan(roomId, next)
    rooms.announce(roomId, { type: 'plan.changed', entityId: plan.id })
    return next
  }
  const withStep = (plan: ChatPlan, position: number | null, change: Partial<ChatPlanStep>): ChatPlanStep[] =>
    plan.steps.map((step) => (step.position === position ? { ...step, ...change } : step))
  const openTurnOf = (roomId: string, planId: string) =>
    store.openExecutions().find((open) => open.conversation_id === roomId && open.plan_id === planId)

  // Finds the card by comparing its data as JSON with exactly `{ planId }`. One more key in the
  // card data that `propose` writes would break the match, and `runStep` would then refuse the
  // plan as closed.
  function messageOf(roomId: string, planId: string): ChatMessage | undefined {
    const shows = ({ content }: ChatMessage) =>
      content.some((block) => block.type === 'card' && JSON.stringify(block.data) === JSON.stringify({ planId }))
    return store.messages(roomId, 'main', Number.MAX_SAFE_INTEGER, 1_000).find(shows)
  }

  // Step and card are looked up before anything is saved, so a refusal leaves the plan untouched.
  // The plan is saved as running on this position before the work is requested, because
  // `stepEnded` ignores a turn whose plan is not running on that step.
  function runStep(roomId: string, plan: ChatPlan, position: number, epoch = 0): void {
    const step = plan.steps.find((candidate) => candidate.position === position)
    const message = messageOf(roomId, plan.id)
    if (!step || !message) throw closed()
    const steps = withStep(plan, position, { status: 'running' })
    save(roomId, plan, { status: 'running', current_step: position, steps })
    work.request(message, roomId, step.botId, {
      ...{ plan_id: plan.id, step: position, epoch, requester_id: plan.creator_id },
    })
  }
  // Looks only ahead of the current step, in array order. Before the start `current_step` is null
  // and counts as -1, so position 0 qualifies. With current 1, step 2 skipped and step 3 pending,
  // the answer is 3.
  const nextPending = ({ steps, current_step }: ChatPlan) =>
    steps.find(({ position, status }) => status === 'pending' && position > (current_step ?? -1))

  function goOn(roomId: string, plan: ChatPlan): void {
    const next = nextPending(plan)
    if (next) runStep(roomId, plan, next.position)
    else save(roomId, plan, { status: 'done' })
  }

  return {
    view(roomId: string, plan: ChatPlan): ChatPlan {
      const turn = openTurnOf(roomId, plan.id)
      return { ...plan, ...(turn && { activeExecution: { id: turn.id, status: turn.status } }) }
    },

    propose(
      roomId: string,
      organizerId: string,
      creatorId: string,
      text: string,
      plan: Pick<ChatPlan, 'kind' | 'steps'>,
    ) {
      // Only plans that nobody started give way to the new one; running and waiting plans go on.
      for (const other of store.plans(roomId))
        if (other.status === 'proposed') save(roomId, other, { status: 'superseded' })
      const now = rooms.now()
      const created: ChatPlan = {
        ...{ id: randomUUID(), revision: 1, status: 'proposed', current_step: null, ...plan },
        ...{ creator_id: creatorId, organizer_id: organizerId, supportsPendingSkip: plan.kind === 'talk' },
        ...{ created_at: now, updated_at: now },
      }
      store.savePlan(roomId, created)
      const card = { type: 'card', namespace: 'zephyn.plan', schemaRevision: 1, fallback: text } as const
      // The card must be posted before `runStep`, which looks for it with `messageOf` and hands
      // that message to the bot.
      rooms.post(roomId, organizerId, { content: [{ ...card, data: { planId: created.id } }] })
      if (plan.kind === 'talk') runStep(roomId, created, created.steps[0]?.position ?? 0)
      return created
    },

    /** A turn that belonged to a plan is over. */
    stepEnded({ conversation_id: roomId, plan_id, step, status }: Execution, messageId: string | null): void {
      const plan = plan_id ? store.plan(roomId, plan_id) : null
      // Results that come too late are dropped, for instance from a turn whose plan was stopped or
      // has moved to another step.
      if (plan?.status !== 'running' || plan.current_step !== step) return
      // A turn of speaking is passed over; work that somebody stopped can be taken up again.
      const isPassedOver = status === 'cancelled' && plan.kind === 'talk'
      const outcome = status === 'succeeded' ? 'done' : isPassedOver ? 'skipped' : 'failed'
      const steps = withStep(plan, step, { status: outcome, resultMessageId: messageId })
      // Not saved yet: `goOn` receives it so that the single save further down carries both this
      // outcome and the next state.
      const changed = { ...plan, steps }
      // A talk goes on whatever the outcome was. Other work is done only if this step succeeded
      // and nothing is pending behind it; a failed last step leaves the plan waiting, so that it
      // can be retried.
      if (plan.kind === 'talk') goOn(roomId, changed)
      else if (outcome === 'done' && !nextPending(changed)) save(roomId, plan, { steps, status: 'done' })
      else save(roomId, plan, { steps, status: 'waiting' })
    },

    act(roomId: string, planId: string, expectedRevision: unknown, edit: PlanEdit): void {
      const plan = store.plan(roomId, planId)
      // Two people may act on the same view. If both saw revision 4, the first change makes it 5
      // and the second is refused.
      if (expectedRevision !== plan.revision) throw new Refusal(409, 'REVISION_CONFLICT', 'The plan has changed')
      const { status, current_step, kind } = plan
      const current = plan.steps.find(({ position }) => position === current_step)
      const named = plan.steps.find(({ position }) => position === edit.position)
      // Refuses on anything falsy, so a found step can serve as a condition. It does not narrow
      // types, hence the casts and `?.` after it.
      const need = (isFine: unknown) => {
        if (!isFine) throw closed()
      }
      // The new status is saved first, so when the stopped turn reports its end `stepEnded` finds
      // the plan no longer running and leaves it alone.
      const stop = (next: ChatPlan['status']) => {
        save(roomId, plan, { status: next })
        const turn = openTurnOf(roomId, planId)
        if (turn) work.stop(turn)
      }
      switch (edit.action) {
        case 'start':
          need(status === 'proposed' && plan.steps[0])
          return void runStep(roomId, plan, plan.steps[0]?.position as number)
        case 'dismiss':
          need(status === 'proposed')
          return void stop('dismissed')
        case 'stop':
          need(OPEN.includes(status))
          return void stop('stopped')
        case 'continue':
          // `continue` and `retry` share the waiting state and are told apart by the current step:
          // a failed one must be run again and cannot be passed by.
          need(status === 'waiting' && current?.status !== 'failed')
          return void goOn(roomId, plan)
        case 'retry':
          need(status === 'waiting' && current?.status === 'failed')
          // The number of earlier executions becomes the epoch: after one failed run the retry
          // gets 1, while a first run has 0.
          return void runStep(roomId, plan, current_step as number, attemptsOf(store, roomId, plan))
        case 'skip': {
          need(kind === 'talk' && named && (status === 'running' || status === 'waiting'))
          // A step that is not the current one is just marked; once it is no longer pending,
          // `nextPending` passes over it.
          if (named?.position !== current_step) {
            save(roomId, plan, { steps: withStep(plan, edit.position ?? null, { status: 'skipped' }) })
            return
          }
          const turn = openTurnOf(roomId, planId)
          // The current step can be skipped only while its turn is queued. The plan stays running
          // here, so when the turn reports 'cancelled', `stepEnded` marks the step skipped and
          // goes on.
          if (turn?.status !== 'queued') throw new Refusal(409, 'TURN_ALREADY_STARTED', 'It speaks already')
          return void work.stop(turn)
        }
        case 'remove':
          need(status === 'proposed' && named)
          if (plan.steps.length < 2) throw invalidParams('A plan keeps one step')
          // The remaining positions are not renumbered: taking 1 out of 0, 1, 2 leaves 0 and 2.
          // `nextPending` copes with such gaps because it asks for a greater position, not for the
          // next number.
          save(roomId, plan, { steps: plan.steps.filter((step) => step !== named) })
          return
        case 'reassign': {
          // Before the start any step can change hands; in a waiting plan, only one that is not
          // done.
          need(named && (status === 'proposed' || (status === 'waiting' && named.status !== 'done')))
          const bot = store.actor(edit.botId ?? '')
          if (bot?.kind !== 'bot' || store.member(roomId, bot.id)?.state !== 'joined')
            throw new Refusal(409, 'MEMBER_UNAVAILABLE', 'This bot is not in the group')
          save(roomId, plan, { steps: withStep(plan, edit.position ?? null, { botId: bot.id, botName: bot.name }) })
        }
      }
    },
  }
}

const attemptsOf = (store: ChatStore, roomId: string, plan: ChatPlan): number =>
  store.executions(roomId).filter(({ plan_id, step }) => plan_id === plan.id && step === plan.current_step).length
