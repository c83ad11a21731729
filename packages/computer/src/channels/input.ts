/*
 * Turns requests about a session's message queue into changes of that queue and wakes the agent
 * afterwards. Most operations are wrapped in change, which looks up the session, does the work,
 * advances the agent, announces the status and returns the fresh projection. Messages that may
 * carry files go through received before they reach the queue or the agent. Sending, steering and
 * stopping take their own path, because they answer differently or must not advance the agent in
 * the same way. The two rewind handlers work on stored messages instead of the queue.
 */
import { HOST } from 'tamber-shared/channels'
import type { InputProjection } from 'tamber-shared/records'
import type { QueuedInput } from '../data/input-queues.ts'
import type { PhoneLink } from '../link/phone-link.ts'
import { invalidRequest, outdated, Refusal, unknownId } from '../refusal.ts'
import { fields, knownSession, text, wholeNumber } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'
import { admitGuestFiles, sharedTaskAuthor } from './guests.ts'

/**
 * Only text and clientId are checked here; the other fields pass through as they came. An empty
 * text is accepted.
 */
function queuedInput(value: unknown): QueuedInput {
  const input = fields(value, 'The message')
  if (typeof input.text !== 'string') throw invalidRequest('text must be a text')
  return { ...input, clientId: text(input.clientId, 'clientId', 512), text: input.text }
}

/** What the user wants the agent to do next. Every operation answers with the queue as it is afterwards. */
export const inputChannels: ChannelGroup = (desktop) => {
  const { inputs, agents, sessions, store, interactions, sentFiles } = desktop
  /** Once it is queued, the phone may forget what came with it. */
  const received = async (value: unknown, sessionId: string, link: PhoneLink): Promise<QueuedInput> => {
    // Whatever author the message claims is dropped. The one that is kept is worked out below from
    // the link and the session.
    const { sharedTaskAuthor: _claimed, ...message } = queuedInput(value)
    // Comes before the fetch, so that a refusal here stops the files from being fetched at all.
    admitGuestFiles(link, message.files)
    await sentFiles.fetch(message.files)
    const author = sharedTaskAuthor(desktop, link, sessionId)
    return { ...message, ...(author && { sharedTaskAuthor: author }) } as QueuedInput
  }
  /** Changes the queue, then lets the agent go on with it. */
  const change =
    (work: (sessionId: string, args: unknown[], link: PhoneLink) => void | Promise<void>) =>
    async ([id, ...args]: unknown[], link: PhoneLink): Promise<InputProjection> => {
      // If the lookup or the work throws, the agent is not advanced and no status is pushed. The
      // work is awaited first, so the agent goes on with the finished change.
      const { id: sessionId } = knownSession(desktop, id)
      await work(sessionId, args, link)
      agents.advance(sessionId)
      // The queue itself is never pushed: whoever else looks at it reads it now.
      desktop.push('tamber:status-changed', { sessionId, isRunning: agents.isRunning(sessionId) })
      // Read after advance, so that what the agent took from the queue at once already shows in
      // the answer.
      return inputs.projection(sessionId)
    }
  const namedInput = (value: unknown) => text(value, 'clientId', 512)
  const { input } = HOST
  return [
    serve('tamber:input:get-projection', ([id]) => inputs.projection(knownSession(desktop, id).id)),
    serve(
      input.enqueue,
      change(async (sessionId, [value, options], link) => {
        const { expectedClearBoundaryMs: expected } = fields(options ?? {}, 'options')
        const message = await received(value, sessionId, link)
        // Compared only after the files have arrived, with nothing awaited between this check and
        // the add. A conversation cleared during the fetch is therefore still noticed.
        if (expected !== undefined && expected !== inputs.clearBoundary(sessionId))
          throw outdated('The conversation was cleared after this was written')
        inputs.add(sessionId, message)
      }),
    ),
    serve('tamber:send', async ([id, message]) => {
      const { id: sessionId } = knownSession(desktop, id)
      const content = typeof message === 'string' ? message : fields(message, 'The message').content
      // Parts without a text drop out when they are joined: a text 'a', a null and a text 'b'
      // become 'a' and 'b' on two lines. A plain string counts as a single part.
      const parts = Array.isArray(content) ? content.map((part) => (part as { text?: string } | null)?.text) : [content]
      // The id is made here, so two identical sends reach the queue under different ids.
      inputs.add(sessionId, {
        clientId: globalThis.crypto.randomUUID(),
        text: text(parts.filter(Boolean).join('\n'), 'The message'),
      })
      agents.advance(sessionId)
    }),
    serve(input.steer, async ([id, message], link) => {
      const { id: sessionId } = knownSession(desktop, id)
      // The message goes straight to the agent instead of through inputs.add, and the caller gets
      // whatever steer returns, not the projection.
      return agents.steer(sessionId, await received(message, sessionId, link))
    }),
    serve(input.stop, async ([id, options]) => {
      const { id: sessionId } = knownSession(desktop, id)
      // Set before the stop begins, so that the queue is already paused while the agent winds
      // down. Without pauseQueue the paused state stays as it was.
      if (fields(options ?? {}, 'options').pauseQueue === true) inputs.update(sessionId, { isPaused: true })
      await inputs.whileStopping(sessionId, agents.stop(sessionId))
      return inputs.projection(sessionId)
    }),
    serve(
      input.resume,
      change((sessionId) => inputs.update(sessionId, { isPaused: false })),
    ),
    serve(
      'tamber:input:update-text',
      change((sessionId, [clientId, value]) =>
        inputs.change(sessionId, namedInput(clientId), { text: text(value, 'text') }),
      ),
    ),
    serve(
      input.updateContent,
      change(async (sessionId, [clientId, message], link) => {
        // The clientId from the arguments fills in when the message carries none of its own, since
        // queuedInput insists on one.
        const changed = await received({ clientId, ...fields(message, 'The message') }, sessionId, link)
        inputs.replace(sessionId, namedInput(clientId), changed)
      }),
    ),
    serve(
      input.move,
      change((sessionId, [clientId, before]) =>
        inputs.move(sessionId, namedInput(clientId), wholeNumber(before, 'beforeIndex', 0, 10_000)),
      ),
    ),
    serve(
      input.remove,
      change((sessionId, [clientId]) => inputs.remove(sessionId, namedInput(clientId))),
    ),
    serve(
      input.setEditLock,
      change((sessionId, [clientId, isLocked], link) => {
        const name = namedInput(clientId)
        // Anything but true releases the lock; change then advances the agent, which may go on
        // with the entry.
        if (isLocked !== true) return inputs.unlock(sessionId, name, link)
        inputs.lock(sessionId, name, link)
        // A phone that goes away can no longer release its lock, so the end of its link does it.
        // This runs outside change and has to advance the agent itself.
        link.onEnd(() => {
          inputs.unlock(sessionId, name, link)
          agents.advance(sessionId)
        })
      }),
    ),
    serve(
      input.retryError,
      change((sessionId) => {
        // The failed input is queued again as a copy under a new id. With no failed input nothing
        // is added, but the agent is still advanced.
        const failed = inputs.failedInput(sessionId)
        if (failed) inputs.add(sessionId, { ...failed, clientId: globalThis.crypto.randomUUID() })
      }),
    ),
    serve(
      input.clearError,
      change((sessionId) => inputs.update(sessionId, { failure: null })),
    ),
    serve(
      input.cancelUsageWait,
      change(() => {}),
    ),

    serve(HOST.rewindPreview, ([id, clientId]) => {
      const row = store.messageByClientId(knownSession(desktop, id).id, namedInput(clientId))
      // A message that is not found gives canRewind false here, whereas the commit below refuses
      // it.
      return { canRewind: row?.role === 'user', conversationOnly: true }
    }),
    serve(HOST.rewindCommit, ([id, clientId, options]) => {
      const { id: sessionId } = knownSession(desktop, id)
      const row = store.messageByClientId(sessionId, namedInput(clientId))
      if (row?.role !== 'user') throw unknownId('message')
      if (agents.isRunning(sessionId)) throw new Refusal('SESSION_RUNNING', 'The agent is at work')
      // The newest user row of the whole conversation. If the user spoke in rows 3 and 7, a rewind
      // to row 3 is refused when requireLatestUser is true and goes ahead otherwise.
      const latest = store.messages(sessionId).findLast(({ role }) => role === 'user')
      if (fields(options ?? {}, 'options').requireLatestUser === true && latest?.id !== row.id)
        throw new Refusal('REWIND_TARGET_NOT_LATEST', 'Something newer was said meanwhile')
      // Placed after all the checks above, so that a refused rewind leaves the pending
      // interactions alone.
      interactions.withdraw(sessionId)
      return sessions.rewind(sessionId, row.id) ?? {}
    }),
  ]
}
