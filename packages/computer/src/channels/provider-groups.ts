/*
 * Handles four actions on a session's provider account through one channel, chosen by the action
 * field. Two of them read, one stores the preference for rebalancing, and one carries out a
 * decision by binding the session to another member. After a successful binding a card is written
 * into the conversation. The session is looked up before the action is examined.
 */
import { agentKindForSession } from 'tamber-shared/agent-kind'
import { invalidRequest } from '../refusal.ts'
import { fields, knownSession, text } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

/** Accounts that stand in for each other, and the tasks that go from one to the next. */
export const providerGroupChannels: ChannelGroup = (desktop) => {
  const { sessions, subscriptions } = desktop
  return [
    serve('provider-group:remote', ([request]) => {
      const { action, sessionId, enabled, memberKey, remember, clientId } = fields(request)
      const session = knownSession(desktop, sessionId)
      switch (action) {
        case 'session-group':
          return { group: session.providerId ? { groupDeviceId: null, providerId: session.providerId } : null }
        case 'rebalance-suggestion':
          return subscriptions.suggestion(session)
        case 'rebalance-preference':
          sessions.patch(session.id, { providerGroupRebalanceEnabled: enabled === true })
          return { ok: true }
        case 'rebalance-decision': {
          // Called for its check alone: an unusable clientId ends the request before anything is
          // bound.
          text(clientId, 'clientId')
          // A binding that fails is answered with ok false, not an error, and leaves no card in
          // the conversation.
          if (!subscriptions.bind(session.id, memberKey, remember === true)) return { ok: false }
          const agentKind = agentKindForSession(session.agentKind)
          // Only the account changes, so the card names the same agent on both sides. The
          // account's identity is read after the binding.
          const systemCardData = {
            ...{ fromAgentKind: agentKind, toAgentKind: agentKind, toModel: session.model },
            ...{ toAgentDeviceId: null, toAgentDeviceName: subscriptions.accountOf(session.id).identity },
            switchReason: 'quota-rebalance',
          }
          const agentMeta = { systemCardType: 'agent-switch', systemCardData }
          sessions.writeAlone(session.id, { role: 'assistant', content: 'Another account took over.', agentMeta })
          return { ok: true }
        }
        default:
          throw invalidRequest('Unknown action')
      }
    }),
  ]
}
