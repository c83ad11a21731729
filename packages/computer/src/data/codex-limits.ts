/*
 * Keeps the use of a subscription with a five-hour and a weekly limit, and the credits that clear
 * the shorter one. All of it is a single stored value, which each method reads anew and writes
 * back whole. A snapshot offers a key for a reset, and reset takes that key back and spends a
 * credit on it.
 */
import type { CodexResetRule } from 'tamber-shared/channels'
import type { OpenRecord } from 'tamber-shared/records'
import type { HostStore } from './store.ts'

const HOUR_S = 3_600
const NAME = 'codex limits'

/** In seconds. Limits end at fixed times: they don't move away while somebody looks at them. */
export const startOfHour = (nowMs: number) => Math.floor(nowMs / 1_000 / HOUR_S) * HOUR_S

interface Account {
  fiveHourPercent: number
  weekPercent: number
  credits: number
  /** Each key redeems once, however often it is sent. */
  redeemed: string[]
  rule: CodexResetRule
}
/**
 * Used until the first write. It starts with the five-hour limit reached, so the first snapshot
 * already offers a reset.
 */
const FIRST: Account = {
  ...{ fiveHourPercent: 100, weekPercent: 62, credits: 2, redeemed: [] },
  rule: { enabled: false, window: 'any', keepCredits: 0 },
}

/** How much of the subscription is used up, and the credits that set it back. */
export class CodexLimits {
  private readonly store: HostStore
  private readonly now: () => number
  constructor(store: HostStore, now: () => number) {
    this.store = store
    this.now = now
  }

  snapshot(): OpenRecord {
    const { fiveHourPercent, weekPercent, credits, redeemed, rule } = this.account()
    // At 10:40 this is 10:00, so the five-hour limit ends at 13:00 in each snapshot until 11:00.
    const now = startOfHour(this.now())
    const expiresAt = now + 30 * 24 * HOUR_S
    const isReached = fiveHourPercent >= 100
    return {
      account: { email: 'ada@example.com', accountId: 'workspace-garden' },
      rateLimits: {
        planType: 'plus',
        primary: { usedPercent: fiveHourPercent, windowMinutes: 300, resetsAt: now + 3 * HOUR_S },
        secondary: { usedPercent: weekPercent, windowMinutes: 10_080, resetsAt: now + 70 * HOUR_S },
        ...(isReached && { rateLimitReachedType: 'rate_limit_reached' }),
      },
      rateLimitResetCredits: {
        availableCount: credits,
        credits: Array.from({ length: credits }, () => ({ status: 'available', expiresAt })),
      },
      resetOffer: credits > 0 && isReached ? { idempotencyKey: `offer-${redeemed.length + 1}`, expiresAt } : null,
      autoUse: { accountKey: 'ada-openai', ...rule },
    }
  }

  /**
   * Starting from 100 percent and 2 credits, "offer-1" leaves 0 percent and 1 credit, and the week
   * stays at 62. The next offer, once the limit is reached again, is "offer-2".
   */
  reset(key: string): 'reset' | 'alreadyRedeemed' | 'noCredit' | 'nothingToReset' {
    const account = this.account()
    // Has to come before the check for credits: a repeated key that took the last credit should
    // hear that it was redeemed, not that there is no credit.
    if (account.redeemed.includes(key)) return 'alreadyRedeemed'
    if (account.credits === 0) return 'noCredit'
    if (account.fiveHourPercent === 0) return 'nothingToReset'
    const redeemed = [...account.redeemed, key]
    this.store.setValue(NAME, { ...account, fiveHourPercent: 0, credits: account.credits - 1, redeemed })
    return 'reset'
  }

  /**
   * Adds to both limits and stops at 100: 95 and 10 more give 100.
   */
  spend({ fiveHour, week }: { fiveHour: number; week: number }): void {
    const account = this.account()
    this.store.setValue(NAME, {
      ...account,
      fiveHourPercent: Math.min(100, account.fiveHourPercent + fiveHour),
      weekPercent: Math.min(100, account.weekPercent + week),
    })
  }

  setUsed(weekPercent: number): void {
    this.store.setValue(NAME, { ...this.account(), weekPercent })
  }

  setRule(rule: CodexResetRule): void {
    this.store.setValue(NAME, { ...this.account(), rule })
  }

  private account(): Account {
    return this.store.value(NAME, FIRST)
  }
}
