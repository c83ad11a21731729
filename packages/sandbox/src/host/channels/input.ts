/*
 * Lets phones change the queue of inputs of a session and steer or stop its agent. Most operations
 * go through change, which checks the session, does the work, lets the agents advance and answers
 * with the new projection. Steering and stopping are written out because they must wait for the
 * agent to stop.
 */
import { fields, knownSession, text, wholeNumber } from '../arguments.ts'
import type { ChannelGroup } from '../channel.ts'
import type { QueuedInput } from '../input-queues.ts'

function queuedInput(value: unknown): QueuedInput {
  const input = fields(value, 'message')
  text(input.clientId, 'clientId')
  // Calls text only to refuse a value that is no string; an empty string is let through here,
  // though text itself would reject it.
  if (typeof input.text !== 'string') text(input.text, 'text')
  return input as QueuedInput
}

/** Every operation answers with the queue as it is afterwards. */
export const inputChannels: ChannelGroup = ({ inputs, agents, ...desktop }) => {
  // The desktop was taken apart above, so it is put together again for knownSession.
  const known = (id: unknown) => knownSession({ inputs, agents, ...desktop }, id).id
  const change =
    (work: (sessionId: string, args: unknown[]) => void) =>
    ([id, ...args]: unknown[]) => {
      // The session is checked before anything changes. If the work throws, the agents do not
      // advance.
      const sessionId = known(id)
      work(sessionId, args)
      agents.advance(sessionId)
      return inputs.projection(sessionId)
    }
  return {
    'tamber:input:get-projection': ([id]) => inputs.projection(known(id)),
    'tamber:input:enqueue': change((sessionId, [message]) => void inputs.add(sessionId, queuedInput(message))),
    'tamber:input:steer': async ([id, message]) => {
      // The order matters: the input is queued first, the running turn is then stopped and
      // awaited, and only after that do the agents advance. The answer is true, not the queue.
      const sessionId = known(id)
      inputs.add(sessionId, queuedInput(message), true)
      await agents.stop(sessionId)
      agents.advance(sessionId)
      return true
    },
    'tamber:input:stop': async ([id, options]) => {
      const sessionId = known(id)
      // The pause is set before the stop, so the queue is already paused while the stop is
      // awaited. Without pauseQueue the paused state is left as it was.
      if (options !== undefined && fields(options).pauseQueue === true) inputs.update(sessionId, { paused: true })
      await agents.stop(sessionId)
      return inputs.projection(sessionId)
    },
    'tamber:input:resume': change((sessionId) => inputs.update(sessionId, { paused: false })),
    'tamber:input:update-text': change((sessionId, [clientId, value]) =>
      inputs.change(sessionId, text(clientId, 'clientId'), { text: text(value, 'text') }),
    ),
    'tamber:input:update-content': change((sessionId, [clientId, message]) =>
      inputs.change(sessionId, text(clientId, 'clientId'), queuedInput(message)),
    ),
    'tamber:input:move': change((sessionId, [clientId, before]) =>
      inputs.move(sessionId, text(clientId, 'clientId'), wholeNumber(before, 'beforeIndex', 0, 10_000)),
    ),
    'tamber:input:remove': change((sessionId, [clientId]) => inputs.remove(sessionId, text(clientId, 'clientId'))),
    'tamber:input:set-edit-lock': change((sessionId, [clientId, locked]) =>
      inputs.lock(sessionId, text(clientId, 'clientId'), locked === true),
    ),
    'tamber:input:clear-error': change((sessionId) =>
      inputs.update(sessionId, { error: null, errorReason: null, errorCanContinue: false }),
    ),
  }
}
