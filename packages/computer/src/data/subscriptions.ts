import type { OpenRecord, SessionRecord } from 'tamber-shared/records'
import { CodexLimits, startOfHour } from './codex-limits.ts'
import type { HostStore } from './store.ts'

const HOUR_S = 3_600
const WEEK_MS = 7 * 24 * HOUR_S * 1_000
const NAME = 'claude accounts'
/** From here on the owner would rather go on with another account. */
const RUNS_LOW_PERCENT = 85
/** What a turn takes of the short window and of the week. */
const TURN = { fiveHour: 4, week: 2 }

const SUBSCRIBED: readonly unknown[] = [undefined, null, 'anthropic', 'openai']
export const isPaidBySubscription = (providerId: unknown): boolean => SUBSCRIBED.includes(providerId)

interface Account {
  id: string
  identity: string
  plan: string
  fiveHourPercent: number
  weekPercent: number
}
const FIRST: Account[] = [
  { id: 'ada', identity: 'ada@example.com', plan: 'max', fiveHourPercent: 21, weekPercent: 38 },
  { id: 'studio', identity: 'studio@example.com', plan: 'team', fiveHourPercent: 0, weekPercent: 12 },
]

/** The subscriptions that this computer is signed in to, and how much of them its agents have used up. */
export class Subscriptions {
  readonly codex: CodexLimits
  /** It hears questions about quotas and answers none. */
  isSilent = false
  private readonly store: HostStore
  private readonly now: () => number
  private readonly onChange: () => void

  constructor(store: HostStore, now: () => number, onChange: () => void) {
    this.store = store
    this.now = now
    this.onChange = onChange
    this.codex = new CodexLimits(store, now)
  }

  /** The account on which a task works. */
  accountOf(sessionId: string): Account {
    const accounts = this.accounts()
    const id = this.store.value(`account of ${sessionId}`, 'ada')
    return accounts.find((account) => account.id === id) ?? (accounts[0] as Account)
  }

  /** Every turn takes something off, until nothing is left. */
  spend({ id, providerId }: SessionRecord): void {
    if (providerId === 'openai') this.codex.spend(TURN)
    if (providerId !== 'anthropic') return
    const used = this.accountOf(id)
    this.change(used.id, ({ fiveHourPercent, weekPercent }) => ({
      fiveHourPercent: Math.min(100, fiveHourPercent + TURN.fiveHour),
      weekPercent: Math.min(100, weekPercent + TURN.week),
    }))
  }

  /** All accounts of a provider but the last, so that a group still has somewhere to go. */
  setUsed(providerId: string, percent: number): void {
    if (providerId === 'openai') this.codex.setUsed(percent)
    else this.change('ada', () => ({ weekPercent: percent }))
    this.onChange()
  }

  /** The answer to "tamber:subscription-accounts". */
  pool(providerId: string, taskId: string | undefined, running: number): OpenRecord {
    if (providerId !== 'anthropic') return { providerId, configured: false, accounts: [] }
    return {
      providerId,
      configured: true,
      ...(taskId !== undefined && { boundAccountId: this.accountOf(taskId).id }),
      accounts: this.accounts().map((account) => ({
        ...{ id: account.id, identity: account.identity, plan: account.plan, limit: 4 },
        ...{ paused: false, status: account.weekPercent >= 100 ? 'limited' : 'ready' },
        running: account.id === 'ada' ? running : 0,
        usage: { claude: this.usageOf(account) },
      })),
    }
  }

  /** The older report, which knows one account for each provider: the one that was used last. */
  claudeUsage(): OpenRecord {
    const id = this.store.value('account used last', 'ada')
    return this.usageOf(this.accounts().find((account) => account.id === id) ?? (FIRST[0] as Account))
  }

  /** Another account for a task whose own runs low. */
  suggestion({ id, providerId, providerGroupRebalanceEnabled }: SessionRecord): OpenRecord | null {
    const present = this.accountOf(id)
    const isWanted = providerId === 'anthropic' && providerGroupRebalanceEnabled !== false
    if (!isWanted || present.weekPercent < RUNS_LOW_PERCENT) return null
    const other = this.accounts().find((account) => account.weekPercent < RUNS_LOW_PERCENT)
    return (
      (other && {
        kind: this.store.value('switches accounts by itself', false) ? 'auto' : 'ask',
        memberKey: `account:${other.id}`,
        label: `Anthropic · ${other.identity}`,
        quota: { usedPercent: other.weekPercent, resetAtMs: this.weekEnd() * 1_000, windowMs: WEEK_MS },
      }) ??
      null
    )
  }

  /** False when there is no such account, or when the task works on it already. */
  bind(sessionId: string, memberKey: unknown, remember: boolean): boolean {
    const account = this.accounts().find(({ id }) => memberKey === `account:${id}`)
    if (!account || account.id === this.accountOf(sessionId).id) return false
    this.store.setValue(`account of ${sessionId}`, account.id)
    this.store.setValue('account used last', account.id)
    if (remember) this.store.setValue('switches accounts by itself', true)
    this.onChange()
    return true
  }

  private usageOf({ plan, fiveHourPercent, weekPercent }: Account): OpenRecord {
    const now = startOfHour(this.now())
    return {
      ...{ providerId: 'anthropic', subscriptionType: plan, updatedAt: this.now() },
      fiveHour: { utilization: fiveHourPercent, resetsAt: now + 3 * HOUR_S },
      sevenDay: { utilization: weekPercent, resetsAt: this.weekEnd() },
      scoped: [
        { modelDisplayName: 'Sonnet', modelId: null, utilization: weekPercent / 2, resetsAt: this.weekEnd() },
        { modelDisplayName: 'Opus', modelId: null, utilization: 100, resetsAt: this.weekEnd() },
      ],
    }
  }

  /** Weeks end together, a few days from now. */
  private weekEnd(): number {
    return startOfHour(this.now()) + 100 * HOUR_S
  }

  private accounts(): Account[] {
    return this.store.value(NAME, FIRST)
  }

  private change(id: string, next: (account: Account) => Partial<Account>): void {
    const accounts = this.accounts().map((account) => (account.id === id ? { ...account, ...next(account) } : account))
    this.store.setValue(NAME, accounts)
  }
}
