/*
 * Reads a session's account figures and its estimated cost side by side, at once and then on a
 * timer while enabled, and keeps the last good figures when a reading fails. Results are merged
 * into one state that is tagged with a scope and a task. Rendering filters that state through the
 * same function as merging, so figures of another account vanish in the very render that switches,
 * before any effect has run.
 */
import { useEffect, useReducer, useRef, useState } from 'react'
import { normalizeUsageCostRows, type UsageCostRow } from 'tamber-shared/conversation/usage-costs'
import { normalizeRemoteMoney, type RemoteMoney } from 'tamber-shared/remote-money'
import { every } from '@/lib/clock'
import { asRecord, readNumber } from '@/lib/read-record'
import { isPreconditionFailedRemoteError } from '@/lib/remote-error'
import type { SessionMenuAccountUsage } from '@/models/usage/account-usage'
import {
  type AccountUsageReader,
  readSessionMenuAccountUsage,
  unavailableSessionMenuAccountUsage,
} from '@/models/usage/read-account-usage'
import type { UsageProvider } from '@/models/usage/session-subscription'
import type { RemoteSession } from '../../store/remote-session'
import { sessionMenuUsageScope, taskScope } from './usage-scope'

const READ_EVERY_MS = 30_000

interface UsageFigures {
  account: SessionMenuAccountUsage | null
  /** What subscriptions paid for. */
  estimate: RemoteMoney | null
  /** Missing before the first answer; null from a computer that can't tell. */
  costBreakdown?: UsageCostRow[] | null
  accountFailed: boolean
  estimateFailed: boolean
  loading: boolean
}
export interface SessionMenuUsage extends UsageFigures {
  refresh: () => void
}
/**
 * The tags say what the figures were read for: scope guards all of them, while task alone is
 * enough to keep the estimate.
 */
interface StoredFigures extends UsageFigures {
  scope: string
  task: string
}
const NOTHING: UsageFigures = {
  ...{ account: null, estimate: null, accountFailed: false, estimateFailed: false, loading: true },
}

export interface UsageReader extends AccountUsageReader {
  getSessionEstimatedValue(sessionId: string, options: { includeBreakdown: true }): Promise<unknown>
}

/** What a task has cost and what is left of its account, read while somebody looks. */
export function useSessionMenuUsage(
  session: RemoteSession,
  usageReader: UsageReader,
  enabled: boolean,
  changeKey: unknown = null,
  provider?: UsageProvider | null,
  /** Null: nobody can tell of the account. */
  accountUsageReader: AccountUsageReader | null = usageReader,
): SessionMenuUsage {
  const scope = sessionMenuUsageScope(session)
  const task = taskScope(session)
  const [stored, setStored] = useState<StoredFigures>({ ...NOTHING, scope, task })
  const [round, refresh] = useReducer((count: number) => count + 1, 0)
  // The timer outlives many renders, because a new session object with the same scope and task
  // does not restart the effect. Through this ref each pass still reads the newest session.
  const latest = useRef(session)
  latest.current = session

  // biome-ignore lint/correctness/useExhaustiveDependencies: another round or change reads again at once
  useEffect(() => {
    if (!enabled) return
    let isCurrent = true
    // Belongs to this run of the effect, not to the component: a refresh gets a flag of its own
    // and is not held up by an earlier reading that hangs.
    let isReading = false
    const merge = (change: Partial<UsageFigures>) =>
      isCurrent && setStored((known) => ({ ...figuresFor(known, scope, task), ...change, scope, task }))

    // Both readers catch their own errors, so one failure neither hides the other's figures nor
    // rejects the pass that waits for them.
    const readAccount = async () => {
      try {
        // Without a reader the account is reported as unavailable, which counts as an answer and
        // not as a failure.
        const account = accountUsageReader
          ? await readSessionMenuAccountUsage(latest.current, accountUsageReader, provider)
          : unavailableSessionMenuAccountUsage()
        merge({ account, accountFailed: false })
      } catch (error) {
        // Another account is signed in by now: the last figures were not its own.
        merge({ accountFailed: true, ...(isPreconditionFailedRemoteError(error) && { account: null }) })
      }
    }
    const readEstimate = async () => {
      try {
        const reply = await usageReader.getSessionEstimatedValue(latest.current.id, { includeBreakdown: true })
        merge({ ...estimateOf(reply), estimateFailed: false })
      } catch {
        merge({ estimateFailed: true })
      }
    }
    // A tick that comes while a pass is still open is dropped, not queued. With an answer that
    // takes 70 seconds, the ticks at 30 and 60 do nothing and the one at 90 reads again.
    const read = async () => {
      if (isReading) return
      isReading = true
      merge({ loading: true })
      // The flag is cleared only after both have settled, so a slow account reading also delays
      // the next estimate. Each still shows its own figures as soon as they arrive.
      await Promise.all([readAccount(), readEstimate()])
      isReading = false
      merge({ loading: false })
    }
    void read()
    const stop = every(READ_EVERY_MS, () => void read())
    // Stopping the timer does not end a reading under way; clearing the flag is what makes its
    // merges do nothing.
    return () => {
      isCurrent = false
      stop()
    }
  }, [enabled, scope, task, round, changeKey, usageReader, accountUsageReader, provider])

  return { ...figuresFor(stored, scope, task), refresh }
}

/** Of another account only what the task has cost still holds. */
function figuresFor({ scope, task, ...figures }: StoredFigures, wantedScope: string, wantedTask: string): UsageFigures {
  if (scope === wantedScope) return figures
  // A change of model within the same task keeps the estimate but starts the account, the
  // breakdown and the failure flags afresh. If the task differs too, nothing is kept.
  return task === wantedTask ? { ...NOTHING, estimate: figures.estimate } : NOTHING
}

function estimateOf(reply: unknown): Pick<UsageFigures, 'estimate' | 'costBreakdown'> {
  const record = asRecord(reply)
  const amount = readNumber(record?.totalValueUsd, 0)
  const inDollars: RemoteMoney | null =
    amount === null ? null : { amount, currency: 'USD', approximate: true, kind: 'value-estimate' }
  // The money value wins if it can be normalized, since it may be in another currency; the dollar
  // amount is only the fallback, marked as approximate. A breakdown that is not a list becomes
  // null, which differs from the undefined that stands before any answer.
  return {
    estimate: normalizeRemoteMoney(record?.totalValueMoney) ?? inDollars,
    costBreakdown: Array.isArray(record?.costBreakdown) ? normalizeUsageCostRows(record.costBreakdown) : null,
  }
}
