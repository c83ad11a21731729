/*
 * Takes one plan of two steps through failure, retry and completion, with the plans held in a
 * variable and the bots' work replaced by a list of results. It then sets the plan back to running
 * to check what `recover` makes of it.
 */
import type { BotGroupPlan } from 'tamber-shared/bot-groups/chat-data'
import { expect, test } from 'vitest'
import { GroupPlans, type StepResult } from './group-plans.ts'

const FERN = { id: 'fern', name: 'Fern' }

test('people start each step; a failed one is done again, and what ran when the program ended has failed', async () => {
  let stored: readonly BotGroupPlan[] = []
  // One for each call of `work`: Dig fails, Dig succeeds on retry, Sow succeeds.
  const results: StepResult['status'][] = ['failed', 'done', 'done']
  const ended: string[] = []
  const plans = new GroupPlans({
    plans: () => stored,
    save: (_, next) => {
      stored = next
    },
    now: () => 0,
    work: async (_, { task }) => ({ status: results.shift() ?? 'done', messageId: task }),
    ended: (_, { id }) => void ended.push(id),
  })
  const steps = ['Dig', 'Sow'].map((task) => ({ botId: 'fern', task }))
  const { id: planId } = plans.propose('shed', FERN, steps, () => 'Fern')
  const act = async (action: string) => {
    plans.act('shed', `plan-${action}`, { planId, expectedRevision: stored[0]?.revision }, [FERN])
    // `act` does not wait for the work, so its promise callbacks get time to run before the
    // statuses are read.
    await new Promise((resolve) => setImmediate(resolve))
    return [stored[0]?.status, ...(stored[0]?.steps ?? []).map(({ status }) => status)]
  }
  expect(await act('start')).toEqual(['waiting', 'failed', 'pending'])
  // The current step has failed, so it can be retried but not passed over.
  await expect(act('continue')).rejects.toMatchObject({ code: 'INVALID_REQUEST' })
  expect(await act('retry')).toEqual(['waiting', 'done', 'pending'])
  expect(ended).toEqual([])
  expect(await act('continue')).toEqual(['done', 'done', 'done'])
  expect(ended).toEqual([planId])

  // `currentStep` still points to Sow, so that is the step which `recover` marks as failed.
  stored = stored.map((plan) => ({ ...plan, status: 'running' }))
  plans.recover('shed')
  expect(stored[0]).toMatchObject({ status: 'waiting', steps: [{ status: 'done' }, { status: 'failed' }] })
})
