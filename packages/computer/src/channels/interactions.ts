/*
 * Lists the interactions pending in a session and hands a decision to the one its request id
 * names, reporting whether it was accepted; the decision's extra fields pass through unchecked.
 */
import { fields, knownSession, text } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

export const interactionChannels: ChannelGroup = (desktop) => [
  serve('tamber:get-pending-interactions', ([id]) => desktop.interactions.pending(knownSession(desktop, id).id)),
  serve('tamber:resolve-interaction', ([requestId, decision]) => {
    const answer = fields(decision, 'The decision')
    const accepted = desktop.interactions.resolve(text(requestId, 'requestId'), {
      ...answer,
      kind: text(answer.kind, 'kind'),
    })
    return { accepted }
  }),
]
