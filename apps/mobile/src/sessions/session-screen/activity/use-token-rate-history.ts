/*
 * Keeps the record of a session's output speed and withholds the latest rate once its sample is
 * too old. Each change of the measure is recorded on top of the current record, and the result
 * goes both into state and into the cache, from which recall restores it. A timer causes the
 * render that drops the rate; the caller then gets a masked copy, while the stored record stays as
 * it was.
 */
import { useEffect, useRef, useState } from 'react'
import {
  emptyRateHistory,
  RATE_SAMPLE_FRESH_MS,
  type RateHistory,
  recordRunningTokenRate,
  recordTokenSpeed,
  type TokenSpeedSnapshot,
} from '../../presentation/figures/token-rate'
import { loadCachedRateHistory, saveCachedRateHistory } from '../../presentation/figures/token-rate-cache'

interface RateMeasure {
  sessionKey: string
  startedAt: number | null
  outputTokens: number
  generationDurationMs: number
  generationReliable: boolean
  tokenSpeed: TokenSpeedSnapshot | null
  streaming: boolean
}

const withoutRate = (history: RateHistory): RateHistory => ({
  ...history,
  baseline: null,
  lastReport: null,
  latestRate: null,
})
/** Figures of a run that has no start say nothing about now. */
const settled = (history: RateHistory, startedAt: number | null) =>
  startedAt === null ? withoutRate(history) : history

const recall = (sessionKey: string, startedAt: number | null): RateHistory =>
  settled(loadCachedRateHistory(sessionKey) ?? emptyRateHistory(startedAt), startedAt)

/** How fast a session's agent writes, remembered while the user looks elsewhere. */
export function useRunningTokenRateHistory(measure: RateMeasure): RateHistory {
  const { sessionKey, startedAt, outputTokens, generationDurationMs, generationReliable } = measure
  const { tokenSpeed, streaming } = measure
  const [history, setHistory] = useState(() => recall(sessionKey, startedAt))
  const key = useRef(sessionKey)
  const [staleAt, setStaleAt] = useState<number | null>(null)

  useEffect(() => {
    // After a switch the state still holds the other session's record, so the cached one has to
    // replace it before anything is recorded and saved under the new key.
    const isOther = key.current !== sessionKey
    key.current = sessionKey
    setHistory((current) => {
      const base = isOther ? recall(sessionKey, startedAt) : current
      const next =
        tokenSpeed && generationReliable
          ? recordTokenSpeed(base, { startedAt, speed: tokenSpeed })
          : recordRunningTokenRate(base, { startedAt, outputTokens, generationDurationMs, generationReliable })
      const kept = streaming && startedAt === null ? withoutRate(next) : next
      saveCachedRateHistory(sessionKey, kept)
      return kept
    })
  }, [sessionKey, startedAt, outputTokens, generationDurationMs, generationReliable, tokenSpeed, streaming])

  const sampleAt = history.latestRate === null ? null : (history.latestSampleAt ?? null)
  useEffect(() => {
    if (sampleAt === null) return
    const timer = setTimeout(() => setStaleAt(sampleAt), Math.max(0, sampleAt + RATE_SAMPLE_FRESH_MS - Date.now()))
    return () => clearTimeout(timer)
  }, [sampleAt])

  // staleAt holds the time of the sample that ran out, not a flag, so a newer sample counts as
  // fresh without any reset.
  const isStale = sampleAt === null || staleAt === sampleAt
  // Until the effect has recorded the new run, the history still carries the rate of the run
  // before.
  const isOtherRun = startedAt !== null && startedAt !== history.startedAt
  return isStale || isOtherRun ? { ...history, startedAt: startedAt ?? history.startedAt, latestRate: null } : history
}
