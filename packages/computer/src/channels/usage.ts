/*
 * Answers what phones ask about context size, costs, accounts and rate limits. Context and costs
 * are worked out from stored messages, while account figures come from the subscriptions or are
 * put together here. Many account answers go through spoken, which holds them back for good while
 * the subscriptions are silent. Calls about rate limits share limitsOf, so a foreign subscription
 * is refused before anything is read or changed.
 */
import { agentKindForSession } from 'tamber-shared/agent-kind'
import { HOST } from 'tamber-shared/channels'
import { groupUsageCostRows, messageUsageCostRows, usageCostTotals } from 'tamber-shared/conversation/usage-costs'
import { startOfHour } from '../data/codex-limits.ts'
import type { StoredMessage } from '../data/store.ts'
import { outdated, unknownId } from '../refusal.ts'
import { fields, knownSession, oneOf, text, wholeNumber } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

const CHARACTERS_PER_TOKEN = 4
const FIXED = { 'System prompt': 3_200, 'System tools': 11_800 }
const BUDGET = 20

const costRowsOf = (messages: StoredMessage[]) =>
  groupUsageCostRows(messages.flatMap(({ agentMeta, role }) => messageUsageCostRows(agentMeta, role)))

/** What tasks cost, how full the agents' contexts are, and what is left of the accounts. */
export const usageChannels: ChannelGroup = (desktop) => {
  const { store, options, subscriptions } = desktop
  const { codex } = subscriptions
  /** A computer that says nothing leaves its phones waiting. */
  const spoken = <Answer>(answer: () => Answer): Answer | Promise<Answer> =>
    subscriptions.isSilent ? new Promise<Answer>(() => undefined) : answer()
  /** Only one subscription has such limits; those of another must not pass for its own. */
  const limitsOf = (providerId: unknown) => {
    // Leaving out the provider means the same as naming this one.
    if (providerId !== undefined && providerId !== 'openai') throw unknownId('subscription')
    return codex.snapshot()
  }
  const runningTasks = () => store.sessions().filter(({ id }) => desktop.agents.isRunning(id)).length
  /** What the gateway has charged since the month began. */
  const gatewaySpend = () =>
    store
      .sessions()
      .filter(({ providerId }) => providerId === 'zq')
      .reduce((sum, { totalCostUsd }) => sum + Number(totalCostUsd ?? 0), 0)

  return [
    serve(HOST.getContextUsage, ([id]) => {
      const session = knownSession(desktop, id)
      const model = desktop.models.find(agentKindForSession(session.agentKind), session)
      // Measures the content as JSON, so quotes, brackets and escapes count too: the text "hello"
      // adds 7 characters, not 5.
      const characters = store.messages(session.id).reduce((sum, row) => sum + JSON.stringify(row.content).length, 0)
      // Rounded up, so any content counts as at least one token. With 1,001 characters the
      // messages make 251 tokens, and the total is 3,200 + 11,800 + 251 = 15,251.
      const tokens = { ...FIXED, Messages: Math.ceil(characters / CHARACTERS_PER_TOKEN) }
      return {
        model: model?.name ?? session.model,
        totalTokens: Object.values(tokens).reduce((sum, count) => sum + count, 0),
        maxTokens: model?.contextWindow,
        categories: Object.entries(tokens).map(([name, count]) => ({ name, tokens: count })),
      }
    }),
    serve(HOST.getSessionEstimatedValue, ([id, request]) => {
      const { clientId } = fields(request, 'The second argument')
      const session = knownSession(desktop, id)
      // With a clientId only that one message is counted. If it is not found, the flattened list
      // is empty, and the answer has no costs instead of failing.
      const messages =
        clientId === undefined
          ? store.messages(session.id)
          : [store.messageByClientId(session.id, text(clientId, 'clientId')) ?? []].flat()
      const costBreakdown = costRowsOf(messages)
      // Only estimates enter the total; rows of another kind still show in the breakdown.
      const estimates = usageCostTotals(costBreakdown.filter(({ money }) => money.kind === 'value-estimate'))
      // Just the first total is reported. Without any, the money is null and the plain amount 0.
      const totalValueMoney = estimates[0] ?? null
      return { costBreakdown, totalValueMoney, totalValueUsd: totalValueMoney?.amount ?? 0 }
    }),

    serve('tamber:subscription-accounts', ([request]) => {
      const { action, providerId, taskId } = fields(request)
      // Called for its check alone; the result is not needed, as reading is the only action.
      oneOf(action, 'action', ['read'])
      // A task may be left out, but one that is given must exist. This is checked outside spoken,
      // so an unknown task is refused even while the subscriptions are silent.
      const task = taskId === undefined ? undefined : knownSession(desktop, taskId).id
      return spoken(() => subscriptions.pool(text(providerId, 'providerId'), task, runningTasks()))
    }),
    serve('tamber:usage:claude-subscription', () => spoken(() => subscriptions.claudeUsage())),
    serve('tamber:usage:xai-subscription', ([providerId]) =>
      spoken(() => ({
        ...{ providerId: providerId ?? 'xai', planLabel: 'SuperGrok', updatedAt: options.clock.now() },
        ...{ creditUsagePercent: 34, resetsAt: startOfHour(options.clock.now()) + 200_000, prepaidBalance: 4.2 },
      })),
    ),
    serve(HOST.getClaudeSessionRoute, ([id]) => knownSession(desktop, id) && 'subscription'),
    serve(HOST.getAccountUsage, ([agent]) => {
      const now = options.clock.now()
      return spoken(() =>
        oneOf(agent, 'agent', ['codex', 'claude-code']) === 'codex'
          ? { updatedAt: now, credits: { hasCredits: true, unlimited: false, balance: '1,250.00' } }
          : { fetchedAt: now, currency: 'USD', spend: gatewaySpend(), maxBudget: BUDGET, todaySpend: gatewaySpend() },
      )
    }),

    serve(HOST.getCodexRateLimits, ([providerId]) => spoken(() => limitsOf(providerId))),
    serve(HOST.resetCodexRateLimits, ([key, providerId]) => {
      // Called only for its refusal, which has to come before the reset below uses anything up.
      limitsOf(providerId)
      // The key lets a repeated request be told from a new one, so a phone must send the same key
      // when it tries again.
      const outcome = codex.reset(text(key, 'The key', 200))
      return { outcome, rateLimits: codex.snapshot() }
    }),
    serve(HOST.setCodexResetAutoUse, ([rule, accountKey, providerId]) => {
      const { enabled, window, keepCredits } = fields(rule, 'The rule')
      // The phone names the account its rule was meant for. If the current limits belong to
      // another one, the rule is refused and not set for the wrong account.
      if (accountKey !== fields(limitsOf(providerId).autoUse).accountKey)
        throw outdated('[ACCOUNT_CHANGED] Another account is signed in')
      // Anything but a literal true switches the rule off, and between 0 and 99 credits can be
      // held back.
      codex.setRule({
        enabled: enabled === true,
        window: oneOf(window, 'window', ['any', 'primary', 'secondary']),
        keepCredits: wholeNumber(keepCredits, 'keepCredits', 0, 99),
      })
      return codex.snapshot()
    }),
  ]
}
