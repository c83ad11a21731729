import type { QuotaLevel } from '../quotas/quota-levels'

/** What is left of the account behind a task. */
export interface SessionMenuAccountUsage {
  /** "api": paid by use, with a key of its own. "unavailable": nobody can tell. */
  source: 'chatgpt' | 'claude' | 'xai' | 'gateway' | 'api' | 'unavailable'
  plan: string | null
  /** Milliseconds since the epoch. */
  updatedAt: number | null
  windows: AccountUsageWindow[]
  amounts: AccountUsageAmount[]
  credits?: AccountUsageCredits
  /** A Codex task's own account, rather than that of a ChatGPT model which another agent uses. */
  accountOnly?: boolean
}
export interface AccountUsageWindow {
  id: string
  /** The model or limit that it is about. */
  modelLabel?: string
  minutes: number | null
  remainingPercent: number
  /** Seconds since the epoch. */
  resetsAt: number | null
}
export interface AccountUsageAmount {
  id: 'cycle' | 'today' | 'balance'
  amount: number
  limit?: number
  currency: 'CNY' | 'USD'
}
export interface AccountUsageCredits {
  balance: number | null
  status: 'unlimited' | 'depleted' | 'available' | null
}

export interface AccountUsageRow {
  label: string
  value: string
  level: QuotaLevel
}
