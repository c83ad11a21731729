import { type Clock, every, systemClock } from '@/lib/clock'
import { asRecord } from '@/lib/read-record'
import { createStore } from '@/lib/store'
import type { AppStateSource } from '@/platform/device/app-state-types'
import { type CodexRateLimitSnapshot, isCodexBucketStale } from './codex-buckets'
import { quotaCountdown } from './quota-levels'
import { type AccountQuota, type QuotaInvoke, type QuotaTarget, readQuota, type StoredQuota } from './read-quota'
import { subscriptionQuotaOverview } from './subscription-accounts'
import { codexTableOf, mobileWeeklyQuota, type WeeklyQuota } from './weekly-quota'

const READ_EVERY_MS = 30_000
const LOOK_EVERY_MS = 1_000

export interface QuotaWatchOptions {
  targets: readonly QuotaTarget[]
  /** The task whose account is asked for, on its own computer alone. */
  task?: { id: string; deviceId: string }
  invoke: QuotaInvoke
  appState: AppStateSource
  onAccountsChanged: (listener: (deviceId: string) => void) => () => void
  clock?: Clock
}
interface QuotaFigures {
  values: Readonly<Record<string, StoredQuota>>
  /** The moment for which they are told: it moves on only when that changes what is shown. */
  now: number
}

/** Quotas while somebody looks at them. Each is there as soon as its computer has answered. */
export class QuotaWatch {
  readonly figures
  private readonly options: QuotaWatchOptions
  private readonly clock: Clock
  private followers = 0
  private stop: (() => void) | null = null
  /** Reads under way. A target that was forgotten meanwhile has another one, or none. */
  private readonly reads = new Map<string, { again: boolean }>()

  constructor(options: QuotaWatchOptions) {
    this.options = options
    this.clock = options.clock ?? systemClock
    this.figures = createStore<QuotaFigures>({ values: {}, now: this.clock.now() })
  }

  get isFollowed(): boolean {
    return this.followers > 0
  }

  follow(): () => void {
    this.followers += 1
    if (this.followers === 1) this.stop = this.start()
    let isFollowing = true
    return () => {
      if (!isFollowing) return
      isFollowing = false
      this.followers -= 1
      if (this.followers > 0) return
      this.stop?.()
      this.stop = null
      this.reads.clear()
    }
  }

  private start(): () => void {
    const { appState, onAccountsChanged } = this.options
    let timers: (() => void)[] = []
    const rest = () => {
      for (const end of timers) end()
      timers = []
    }
    const settle = () => {
      rest()
      if (appState.get() !== 'active') return
      this.refresh()
      timers = [
        every(READ_EVERY_MS, () => this.refresh(), this.clock),
        every(LOOK_EVERY_MS, () => this.moveOn(), this.clock),
      ]
    }
    const ends = [appState.subscribe(settle), onAccountsChanged((deviceId) => this.startAnew(deviceId)), rest]
    settle()
    return () => {
      for (const end of ends) end()
    }
  }

  private refresh(): void {
    for (const target of this.options.targets) void this.read(target)
  }

  /** The accounts of a computer have changed: neither its figures nor answers on their way hold any more. */
  private startAnew(deviceId: string): void {
    const changed = this.options.targets.filter((target) => target.deviceId === deviceId)
    if (changed.length === 0) return
    const gone = new Set(changed.map(({ key }) => key))
    for (const key of gone) this.reads.delete(key)
    this.figures.set(({ values, now }) => ({
      values: Object.fromEntries(Object.entries(values).filter(([key]) => !gone.has(key))),
      now,
    }))
    if (this.options.appState.get() === 'active') for (const target of changed) void this.read(target)
  }

  /** One read at a time for each provider: a computer that is silent holds nobody else up. */
  private async read(target: QuotaTarget): Promise<void> {
    const running = this.reads.get(target.key)
    if (running) {
      running.again = true
      return
    }
    const { task, invoke, appState } = this.options
    const own = { again: false }
    this.reads.set(target.key, own)
    const isCurrent = () => this.reads.get(target.key) === own
    const taskId = task?.deviceId === target.deviceId ? task.id : undefined
    const value = await readQuota(target, taskId, invoke).catch(() => null)
    if (!isCurrent()) return
    this.reads.delete(target.key)
    if (appState.get() !== 'active') return
    if (value) this.take(target.key, value)
    if (own.again) void this.read(target)
  }

  /** Most answers say what the last one said. Only its date is kept then: nobody has to draw anything for that. */
  private take(key: string, value: StoredQuota): void {
    const { values, now } = this.figures.get()
    const known = values[key]
    // What was too old to be shown comes back with a newer date, though its figures are the same.
    const isSame =
      known &&
      withoutDates(known) === withoutDates(value) &&
      shownAt({ known }, now) === shownAt({ value }, this.clock.now())
    if (isSame) Object.assign(known, value)
    else this.figures.set({ values: { ...values, [key]: value }, now: this.clock.now() })
  }

  private moveOn(): void {
    const { values, now } = this.figures.get()
    const next = this.clock.now()
    if (shownAt(values, now) !== shownAt(values, next)) this.figures.set({ values, now: next })
  }
}

const withoutDates = (quota: StoredQuota): string =>
  JSON.stringify(quota, (name, part) => (name === 'updatedAt' ? undefined : part))

/** All that people see of the figures at a moment. */
function shownAt(values: QuotaFigures['values'], now: number): string {
  const accounts = Object.values(values).flatMap((value) => (value.members?.length ? value.members : value))
  return JSON.stringify(accounts.map((account) => shownOfAccount(account, now)))
}

function shownOfAccount({ source, raw }: AccountQuota, now: number): unknown {
  if (source !== 'codex') return shownOfWeek(mobileWeeklyQuota(source, raw, now), now)
  const buckets = Object.values(codexTableOf(asRecord(raw) ?? {}) ?? {})
  return buckets.map((bucket: CodexRateLimitSnapshot) => [
    isCodexBucketStale(bucket, now),
    shownOfWeek(mobileWeeklyQuota('codex', { rateLimits: bucket, rateLimitsByLimitId: { codex: bucket } }, now), now),
  ])
}

const shownOfWeek = (quota: WeeklyQuota | null, now: number) =>
  quota && [
    quota.remaining,
    quota.resetsAt,
    subscriptionQuotaOverview([quota], now).reset,
    quotaCountdown(quota.resetsAt, now, undefined, quota.windowMinutes),
  ]
