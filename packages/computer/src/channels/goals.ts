/*
 * Keeps one goal for a session and lets phones read, set, pause, resume and clear it. Each handler
 * finds the session with `knownSession` before it touches the goal. Setting one also puts the
 * agent to work, while pausing and resuming only rewrite the status.
 */
import { HOST } from 'tamber-shared/channels'
import { readGoal, writeGoal } from '../data/goals.ts'
import { fields, knownSession, text } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

/** What an agent works towards. */
export const goalChannels: ChannelGroup = (desktop) => {
  const { store, inputs, agents } = desktop
  const turnTo = (id: unknown, status: string) => {
    const { id: sessionId } = knownSession(desktop, id)
    const held = readGoal(store, sessionId)
    // Without a goal there is nothing to turn, and the empty result is returned without a write.
    return held && writeGoal(store, sessionId, { ...held, status })
  }
  const { goal } = HOST
  return [
    serve('tamber:goal:get-status', ([id]) => readGoal(store, knownSession(desktop, id).id)),
    serve(goal.set, ([request]) => {
      const { sessionId: id, objective, limits } = fields(request)
      const { id: sessionId } = knownSession(desktop, id)
      // Limits that are left out are stored as null.
      const { maxTurns = null, budgetTokens = null } = fields(limits ?? {}, 'limits')
      const words = text(objective, 'objective')
      const spent = { turnsUsed: 0, tokensUsed: 0, lastReason: null }
      const status = { status: 'active', objective: words, maxTurns, budgetTokens, ...spent }
      // Replaces an earlier goal and starts its counters at zero. It is stored before the
      // objective is queued as input, so the goal is in place when the agent advances.
      writeGoal(store, sessionId, status)
      inputs.add(sessionId, { clientId: globalThis.crypto.randomUUID(), text: words })
      agents.advance(sessionId)
      return status
    }),
    serve(goal.pause, ([id]) => turnTo(id, 'paused')),
    serve(goal.resume, ([id]) => turnTo(id, 'active')),
    serve(goal.clear, ([id]) => {
      writeGoal(store, knownSession(desktop, id).id, null)
      return null
    }),
  ]
}
