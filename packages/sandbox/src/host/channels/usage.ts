/*
 * Estimates how full a session's context is, and reads and changes the limits of the one
 * subscription that has them. The estimate is made anew from the stored messages at each request.
 * The limits live in one CodexLimits object shared by the three handlers, each of which has
 * limitsOf check the provider before it answers or changes anything.
 */
import { agentKindForSession } from 'tamber-shared/agent-kind'
import { HOST } from 'tamber-shared/channels'
import { CodexLimits } from '../data/codex-limits.ts'
import { modelsOf } from '../data/models.ts'
import { outdated, unknownId } from '../refusal.ts'
import { fields, knownSession, oneOf, text, wholeNumber } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

const CHARACTERS_PER_TOKEN = 4
/**
 * Counted for every session, even one without messages, which therefore starts at 15,000 tokens.
 */
const FIXED = { 'System prompt': 3_200, 'System tools': 11_800 }

/** How full the agents' contexts are, and what is left of the subscriptions. */
export const usageChannels: ChannelGroup = (desktop) => {
  const { store, options } = desktop
  const limits = new CodexLimits(store, () => options.clock.now())
  /** Only one subscription has such limits; those of another must not pass for its own. */
  const limitsOf = (providerId: unknown) => {
    // A request that names no provider is taken to mean the one that has limits.
    if (providerId !== undefined && providerId !== 'openai') throw unknownId('subscription')
    return limits.snapshot()
  }
  return [
    serve(HOST.getContextUsage, ([id]) => {
      const session = knownSession(desktop, id)
      // Searched among the models of all computers for this agent. If the model is not found, its
      // id serves as the name and maxTokens is undefined.
      const model = modelsOf(agentKindForSession(session.agentKind)).find((known) => known.id === session.model)
      // Measures the JSON of the content, so quotes, keys and brackets count as characters too.
      const characters = store.messages(session.id).reduce((sum, row) => sum + JSON.stringify(row.content).length, 0)
      // Rounded up: 1,001 characters make 251 tokens, and with the fixed parts a total of 15,251.
      const tokens = { ...FIXED, Messages: Math.ceil(characters / CHARACTERS_PER_TOKEN) }
      return {
        model: model?.name ?? session.model,
        totalTokens: Object.values(tokens).reduce((sum, count) => sum + count, 0),
        maxTokens: model?.contextWindow,
        categories: Object.entries(tokens).map(([name, count]) => ({ name, tokens: count })),
      }
    }),
    serve(HOST.getCodexRateLimits, ([providerId]) => limitsOf(providerId)),
    serve(HOST.resetCodexRateLimits, ([key, providerId]) => {
      // Called for its check alone: a foreign provider has to be refused before the reset.
      limitsOf(providerId)
      const outcome = limits.reset(text(key, 'The key', 200))
      // The snapshot is taken after the reset, so it shows the limits as the reset left them.
      return { outcome, rateLimits: limits.snapshot() }
    }),
    serve(HOST.setCodexResetAutoUse, ([rule, accountKey, providerId]) => {
      const { enabled, window, keepCredits } = fields(rule, 'The rule')
      // The key is compared with that of the current rule, so a rule meant for one account is not
      // set on another after a change of sign-in.
      if (accountKey !== fields(limitsOf(providerId).autoUse).accountKey)
        throw outdated('[ACCOUNT_CHANGED] Another account is signed in')
      // The rule is replaced whole: enabled is off unless it is exactly true, and window and
      // keepCredits must be sent each time.
      limits.setRule({
        enabled: enabled === true,
        window: oneOf(window, 'window', ['any', 'primary', 'secondary']),
        keepCredits: wholeNumber(keepCredits, 'keepCredits', 0, 99),
      })
      return limits.snapshot()
    }),
  ]
}
