/*
 * Plays a plugin setup that moves on by timer while the turn waits for a decision. Each step
 * revises the open request and writes the card again, until the last timer settles the request or
 * a decision such as "cancel" comes first. Either way the timer is cleared and the card gets a
 * closed form, unless the turn was killed.
 */
import { randomUUID } from 'node:crypto'
import type { Timer } from 'tamber-shared/clock'
import type { InteractionRequest } from 'tamber-shared/records'
import type { Decision } from '../../data/interactions.ts'
import type { Scene } from '../scene.ts'
import type { Turn } from '../turn.ts'

/**
 * Three waits make up the whole setup: after 6 s the account is done, after 12 s the city too, and
 * after 18 s the request is settled.
 */
const STEP_MS = 6_000

const stepsIn = (account: string, city: string) => [
  {
    ...{ id: 'account', title: 'Sign in to the calendar', description: 'Opens the sign-in page on the computer' },
    ...{ phase: account, action: { kind: 'oauth_connect' } },
  },
  {
    ...{ id: 'city', title: 'Say where the garden is', description: 'Rain is looked up for this place' },
    ...{ phase: city, action: { kind: 'inline_form', form: { fields: [{ label: 'City' }] } } },
  },
]

export const connectPlugin: Scene = {
  words: /\bconnect\b|\bplugin\b|^\[wisp:calendar\]/i,
  about: '"$calendar"       a plugin is set up on the computer meanwhile, which can be cancelled',
  async play(turn) {
    const { action } = await setUpCalendar(turn)
    // Anything but "cancel" counts as connected.
    const outcome = action === 'cancel' ? 'I go on without the calendar.' : 'The calendar is connected.'
    await turn.say(outcome, { isLast: true })
  },
}

/** Somebody at the computer does one step after the other, and the conversation keeps how far that is. */
async function setUpCalendar(turn: Turn): Promise<Decision> {
  const { interactions, sessions, options } = turn.desktop
  const { clock } = options
  // One id for all writes, so they concern the same card.
  const id = randomUUID()
  let latest: InteractionRequest | null = null
  let timer: Timer | null = null
  const keep = (authorization: InteractionRequest) => {
    latest = authorization
    const agentMeta = { systemCardType: 'authorization', authorization }
    sessions.write(turn.sessionId, { id, role: 'assistant', content: 'Calendar', agentMeta })
  }
  const goOn = (request: InteractionRequest, [next, ...later]: ReturnType<typeof stepsIn>[]) => {
    keep(request)
    // With no steps left, or when `revise` gives nothing back, the request is settled as done.
    timer = clock.setTimeout(() => {
      const revised = next && interactions.revise(request.requestId, { steps: next })
      if (revised) goOn(revised, later)
      else interactions.settleHere(request.requestId, { kind: 'plugin_setup', action: 'done' })
    }, STEP_MS)
  }
  const question = {
    ...{ kind: 'plugin_setup', wisp: { id: 'calendar', name: 'Calendar' } },
    ...{ intro: 'Watering days can stand in your calendar.', steps: stepsIn('running', 'pending') },
  }
  try {
    return await turn.ask(question, (request) =>
      goOn(request, [stepsIn('satisfied', 'running'), stepsIn('satisfied', 'satisfied')]),
    )
  } finally {
    // After a cancel a timer is still pending and would go on to revise a request that is already
    // decided.
    clock.clearTimeout(timer)
    if (latest && !turn.isKilled) keep(closed(latest))
  }
}

/** What nobody did any more was skipped. */
function closed(request: InteractionRequest): InteractionRequest {
  // Cancelled after 7 s, the account stays "satisfied" and the city turns from "running" to
  // "skipped".
  const steps = (request.steps as ReturnType<typeof stepsIn>).map((step) =>
    step.phase === 'satisfied' ? step : { ...step, phase: 'skipped' },
  )
  return { ...request, steps, terminal: true }
}
