/*
 * Keeps the plans of a group and moves them from step to step. People act on a plan through `act`,
 * which checks its state and hands a step to `run`; that saves the plan as running, lets the bot
 * work, and saves the result when it comes. After a step the plan waits for the next action, until
 * none is pending and it is done. The plans themselves are held by whoever supplies the options
 * and are read anew before each change.
 */
import type { BotGroupPlan, BotGroupPlanStep } from 'tamber-shared/bot-groups/chat-data'
import { invalidRequest, unknownId } from '../refusal.ts'
import type { ProposedStep } from './group-turn.ts'

interface Helper {
  id: string
  name: string
}
export interface StepResult {
  status: 'done' | 'failed'
  messageId: string | null
}
export interface PlansOptions {
  plans(groupId: string): readonly BotGroupPlan[]
  save(groupId: string, plans: readonly BotGroupPlan[]): void
  now(): number
  /** Lets the bot of this step do it. */
  work(groupId: string, step: BotGroupPlanStep, attempt: number): Promise<StepResult>
  /** All steps are done. */
  ended(groupId: string, plan: BotGroupPlan): void
}

/** Work of several bots of one computer, one step after the other; people start each of them. */
export class GroupPlans {
  private readonly options: PlansOptions
  /**
   * By plan id and position, in memory: after a restart the count begins at 0 again.
   */
  private readonly attempts = new Map<string, number>()

  constructor(options: PlansOptions) {
    this.options = options
  }

  propose(groupId: string, organizer: Helper, steps: readonly ProposedStep[], nameOf: (botId: string) => string) {
    const now = this.options.now()
    const plan: BotGroupPlan = {
      ...{
        id: globalThis.crypto.randomUUID(),
        revision: 1,
        status: 'proposed',
        kind: 'work',
        canManage: true,
        currentStep: null,
      },
      ...{ supportsPendingSkip: false, canSetAutoContinue: false, workDir: null, branch: null },
      ...{ organizerBotId: organizer.id, organizerName: organizer.name, createdAt: now, updatedAt: now },
      steps: steps.map((step, position) => ({ ...step, position, botName: nameOf(step.botId), status: 'pending' })),
    }
    // A new proposal supersedes those that nobody has started, while plans that wait, run or have
    // ended stay as they are.
    const others = this.options
      .plans(groupId)
      .map((other) => (other.status === 'proposed' ? { ...other, status: 'superseded' as const } : other))
    this.options.save(groupId, [...others, plan])
    return plan
  }

  /**
   * Refuses by throwing before anything is saved. The work of a step goes on after this has
   * returned.
   */
  act(groupId: string, actionId: string, input: Record<string, unknown>, bots: readonly Helper[]): void {
    const plan = this.options.plans(groupId).find(({ id }) => id === input.planId)
    if (!plan) throw unknownId('plan')
    // Whoever saw revision 1 cannot act on a plan that is at 2 by now. Without an expected
    // revision this check is skipped.
    if (input.expectedRevision !== undefined && input.expectedRevision !== plan.revision)
      throw invalidRequest('The plan has changed')
    const { status, steps, currentStep } = plan
    // Steps are found by their position and not by their place in the list, since removing one
    // does not renumber the others.
    const current = steps.find(({ position }) => position === currentStep)
    const next = steps.find((step) => step.status === 'pending')
    // Passes on the step or plan that a condition ends in, or refuses if any part of the condition
    // does not hold.
    const need = <Value>(value: Value | false | undefined): Value => {
      if (!value) throw invalidRequest('The plan has moved on')
      return value
    }
    if (actionId === 'plan-start') this.run(groupId, plan, need(status === 'proposed' && next))
    else if (actionId === 'plan-continue')
      this.run(groupId, plan, need(status === 'waiting' && current?.status === 'done' && next))
    else if (actionId === 'plan-retry')
      this.run(groupId, plan, need(status === 'waiting' && current?.status === 'failed' && current))
    else if (actionId === 'plan-dismiss')
      this.save(groupId, need((status === 'proposed' || status === 'waiting') && plan), {
        status: status === 'proposed' ? 'dismissed' : 'stopped',
      })
    else if (actionId === 'plan-edit') {
      // Steps can be changed only until the plan is started.
      const step = need(status === 'proposed' && steps.find(({ position }) => position === input.position))
      const bot = bots.find(({ id }) => id === input.botId)
      // With a bot the step is replaced in its place; with an empty list the `flatMap` below drops
      // it.
      const changed = bot ? [{ ...step, botId: bot.id, botName: bot.name }] : []
      // The last remaining step cannot be removed, and a step can be given only to a bot from
      // `bots`.
      if (input.action === 'remove' ? steps.length < 2 : input.action !== 'reassign' || !bot)
        throw invalidRequest('This step cannot be changed so')
      this.save(groupId, plan, { steps: steps.flatMap((one) => (one === step ? changed : [one])) })
    } else throw unknownId('action')
  }

  /** What was going on when the program ended has failed. */
  recover(groupId: string): void {
    // The plan goes back to waiting with its step failed, which is the state that `plan-retry`
    // asks for.
    for (const plan of this.options.plans(groupId))
      if (plan.status === 'running')
        this.save(groupId, plan, { status: 'waiting', steps: withStep(plan, plan.currentStep, { status: 'failed' }) })
  }

  /**
   * The revision is set after the change, so a change cannot set its own. A plan without one goes
   * to 1. Returns nothing if the plan is gone.
   */
  private save(groupId: string, { id }: BotGroupPlan, change: Partial<BotGroupPlan>): BotGroupPlan | undefined {
    const plans = this.options
      .plans(groupId)
      .map((plan) =>
        plan.id === id
          ? { ...plan, ...change, revision: (plan.revision ?? 0) + 1, updatedAt: this.options.now() }
          : plan,
      )
    this.options.save(groupId, plans)
    return plans.find((plan) => plan.id === id)
  }

  private run(groupId: string, plan: BotGroupPlan, step: BotGroupPlanStep): void {
    const { position } = step
    const steps = withStep(plan, position, { status: 'running' })
    // Saved before the work begins, so that a second start or retry finds the plan running and is
    // refused.
    this.save(groupId, plan, { status: 'running', currentStep: position, steps })
    const key = `${plan.id} ${position}`
    // The first run of a step gets 0, its first retry 1.
    const attempt = this.attempts.get(key) ?? 0
    this.attempts.set(key, attempt + 1)
    void this.options.work(groupId, step, attempt).then(({ status, messageId }) => {
      // Much may have happened during the work. A result is dropped if the plan is gone, no longer
      // running, or at another step.
      const now = this.options.plans(groupId).find(({ id }) => id === plan.id)
      if (now?.status !== 'running' || now.currentStep !== position) return
      const after = withStep(now, position, { status, resultMessageId: messageId })
      // With two steps, the first one done leaves the second pending, so the plan waits; the
      // second one done ends it. A failed last step leaves none pending either, but the plan must
      // wait for a retry.
      const isOver = status !== 'failed' && !after.some((one) => one.status === 'pending')
      const ended = this.save(groupId, now, { steps: after, status: isOver ? 'done' : 'waiting' })
      if (isOver && ended) this.options.ended(groupId, ended)
    })
  }
}

/**
 * Makes new steps and leaves the given plan untouched. A position of null matches no step.
 */
const withStep = (plan: BotGroupPlan, position: number | null, change: Partial<BotGroupPlanStep>) =>
  plan.steps.map((step) => (step.position === position ? { ...step, ...change } : step))
