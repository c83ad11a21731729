/*
 * Shows phones what a session is waiting for and passes their decisions on to the interactions
 * object, the same one that Turn.ask awaits.
 */
import { fields, knownSession, text } from '../arguments.ts'
import type { ChannelGroup } from '../channel.ts'

export const interactionChannels: ChannelGroup = (desktop) => ({
  'tamber:get-pending-interactions': ([id]) => desktop.interactions.pending(knownSession(desktop, id).id),
  'tamber:resolve-interaction': ([requestId, decision]) => {
    const answer = fields(decision, 'decision')
    // The kind is set after the spread, so the checked text is what gets passed on.
    return {
      accepted: desktop.interactions.resolve(text(requestId, 'requestId'), {
        ...answer,
        kind: text(answer.kind, 'kind'),
      }),
    }
  },
  'tamber:goal:get-status': ([id]) => desktop.store.value(`goal ${knownSession(desktop, id).id}`, null),
})
