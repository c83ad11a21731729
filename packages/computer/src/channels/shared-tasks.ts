/*
 * Tells the state of a shared task, invites to it or closes it, by the action named in the
 * request.
 */
import { Refusal } from '../refusal.ts'
import { fields, knownSession, oneOf, text } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

export const sharedTaskChannels: ChannelGroup = (desktop) => {
  const { sharedTasks } = desktop.options
  return [
    serve('tamber:shared-task', ([argument]) => {
      const { action, sessionId, sharedTaskId } = fields(argument)
      const wanted = oneOf(action, 'action', ['state', 'invite', 'close'])
      if (wanted === 'state') {
        const { id } = knownSession(desktop, sessionId)
        // Answers even where sharing is absent, with available false and no detail, so a phone can
        // ask before it offers anything.
        return { available: sharedTasks !== undefined, detail: sharedTasks?.ofSession(id) ?? null }
      }
      // Below this line sharing exists, which both remaining actions need.
      if (!sharedTasks) throw new Refusal('UNSUPPORTED_CAPABILITY', 'This computer shares nothing')
      const task = text(sharedTaskId, 'sharedTaskId')
      if (wanted === 'invite') return { invitation: sharedTasks.invite(task).invitation }
      sharedTasks.close(task)
      return {}
    }),
  ]
}
