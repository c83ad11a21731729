/*
 * Builds the history of a session's token rate from two sources: running reports, whose rate is
 * worked out between two of them, and speed snapshots, whose rate comes ready-made. Both add
 * samples to one list on one time axis, each going on from the position of the last sample. The
 * histories passed in are not changed, so a caller has to keep the returned one and hand it to the
 * next call. A restart clears the measuring points but keeps the samples.
 */
import { asRecord, readFlag, readNumber } from '@/lib/read-record'

/** What a running turn reports of itself. */
export interface TokenRateReport {
  startedAt?: number | null
  outputTokens: number
  generationDurationMs: number
  generationReliable: boolean
  now?: number
}
/** The speed that the computer itself measured. */
export interface TokenSpeedSnapshot {
  rate: number
  average: number
  tokens: number
  elapsedMs: number
  streaming: boolean
  peak?: number
}
/**
 * `durationMs` is the position on the shared time axis, not the length of the sample; `rate` is in
 * tokens per second.
 */
export interface RateSample {
  durationMs: number
  outputTokens: number
  rate: number
}
interface RatePoint {
  durationMs: number
  outputTokens: number
}
export interface RateHistory {
  startedAt: number | null
  /** The report that the next rate is measured from. */
  baseline: RatePoint | null
  /**
   * The newest usable report. It moves on with each report, while the baseline waits until a rate
   * can be measured.
   */
  lastReport: RatePoint | null
  samples: readonly RateSample[]
  peak: number
  latestRate: number | null
  latestSampleAt?: number
  /** Where the computer's own measurement begins on the time axis of the samples. */
  speedOffsetMs?: number
  /**
   * The last snapshot's elapsed time; a smaller one means that the computer began measuring anew.
   */
  speedElapsedMs?: number
}

/** A rate older than this says nothing about now. */
export const RATE_SAMPLE_FRESH_MS = 60_000
const MIN_SAMPLE_GAP_MS = 1_000
const MAX_SAMPLES = 60

export const emptyRateHistory = (startedAt: number | null): RateHistory => ({
  startedAt,
  baseline: null,
  lastReport: null,
  samples: [],
  peak: 0,
  latestRate: null,
})

const withSample = (samples: readonly RateSample[], sample: RateSample) => [...samples, sample].slice(-MAX_SAMPLES)
const lastPosition = ({ samples }: RateHistory) => samples.at(-1)?.durationMs ?? 0

/** The history from which to go on measuring after another run began or a report went backwards. */
function restarted(history: RateHistory, startedAt: number | null): RateHistory {
  // Both keys are removed so that the next speed snapshot sets a new offset.
  const { speedOffsetMs: _offset, speedElapsedMs: _elapsed, ...kept } = history
  // The peak belongs to a run: it survives a report that goes backwards but not a new start time.
  const peak = startedAt === history.startedAt ? history.peak : 0
  return { ...kept, startedAt, peak, baseline: null, lastReport: null, latestRate: null }
}

export function recordRunningTokenRate(history: RateHistory, report: TokenRateReport): RateHistory {
  const startedAt = report.startedAt ?? history.startedAt
  const point: RatePoint = { durationMs: report.generationDurationMs, outputTokens: report.outputTokens }
  const last = history.lastReport
  const wentBack = last !== null && (point.durationMs < last.durationMs || point.outputTokens < last.outputTokens)
  const restarts = startedAt !== history.startedAt || wentBack
  const base = restarts ? restarted(history, startedAt) : history
  const isUsable = [point.durationMs, point.outputTokens].every((figure) => Number.isFinite(figure) && figure >= 0)
  if (!report.generationReliable || startedAt === null || !isUsable)
    return { ...base, baseline: null, lastReport: null, latestRate: null }
  // A repeated report changes nothing, so the same object is returned.
  if (!restarts && last?.durationMs === point.durationMs && last.outputTokens === point.outputTokens) return base
  const next: RateHistory = { ...base, lastReport: point }
  if (!base.baseline) return { ...next, baseline: point }
  // While no token arrives the window keeps growing.
  if (point.outputTokens > 0 && point.outputTokens === last?.outputTokens) return next
  const duration = point.durationMs - base.baseline.durationMs
  // More tokens in no time give no rate; moving the baseline avoids a division by zero.
  if (duration === 0) return { ...next, baseline: point }
  if (duration < MIN_SAMPLE_GAP_MS) return next
  const rate = ((point.outputTokens - base.baseline.outputTokens) * 1_000) / duration
  if (!Number.isFinite(rate)) return { ...next, baseline: point }
  // Counted from the last sample, so after a restart the axis goes on: a sample at 1,200 and a new
  // span of 1,000 give 2,200.
  const sample = { durationMs: lastPosition(base) + duration, outputTokens: point.outputTokens, rate }
  return {
    ...next,
    baseline: point,
    samples: withSample(base.samples, sample),
    peak: Math.max(base.peak, rate),
    latestRate: rate,
    latestSampleAt: report.now ?? Date.now(),
  }
}

export function recordTokenSpeed(
  history: RateHistory,
  { startedAt: reportedStart, speed, now }: { startedAt?: number | null; speed: TokenSpeedSnapshot; now?: number },
): RateHistory {
  const startedAt = reportedStart ?? history.startedAt
  const isNewRun = startedAt !== history.startedAt
  const known = history.speedOffsetMs
  const restarts = isNewRun || known === undefined || speed.elapsedMs < (history.speedElapsedMs ?? 0)
  // A new measurement is laid behind the samples already there; a continuing one keeps its offset,
  // so its positions stay comparable.
  const offset = restarts ? lastPosition(history) : known
  const isFresh = speed.streaming && speed.rate > 0
  const { latestSampleAt, ...kept } = history
  // A snapshot that is not fresh keeps the old time, unless it restarts the measurement; then the
  // time is dropped along with the rate.
  const sampleAt = isFresh ? (now ?? Date.now()) : restarts ? undefined : latestSampleAt
  // Clearing both report points makes the next running report a new baseline, so no rate is
  // measured across the snapshot.
  const next: RateHistory = {
    ...kept,
    startedAt,
    baseline: null,
    lastReport: null,
    speedOffsetMs: offset,
    speedElapsedMs: speed.elapsedMs,
    peak: Math.max(isNewRun ? 0 : history.peak, speed.peak ?? 0, speed.streaming ? speed.rate : 0),
    latestRate: isFresh ? speed.rate : restarts ? null : history.latestRate,
    ...(sampleAt !== undefined && { latestSampleAt: sampleAt }),
  }
  const position = offset + speed.elapsedMs
  // After a restart the gap is simply `elapsedMs`, so a first snapshot at 800 ms adds no sample
  // yet.
  const previous = restarts ? offset : (history.samples.at(-1)?.durationMs ?? offset)
  if (!isFresh || position - previous < MIN_SAMPLE_GAP_MS) return next
  const sample = { durationMs: position, outputTokens: speed.tokens, rate: speed.rate }
  return { ...next, samples: withSample(history.samples, sample) }
}

export function readTokenSpeedSnapshot(value: unknown): TokenSpeedSnapshot | null {
  const record = asRecord(value)
  const [rate, average, tokens, elapsedMs, peak] = ['rate', 'average', 'tokens', 'elapsedMs', 'peak'].map((name) =>
    readNumber(record?.[name], 0),
  ) as [number | null, number | null, number | null, number | null, number | null]
  const streaming = readFlag(record?.streaming)
  // Compared with null because 0 and false are valid values; only `peak` may be missing.
  if (rate === null || average === null || tokens === null || elapsedMs === null || streaming === null) return null
  return { rate, average, tokens, elapsedMs, streaming, ...(peak !== null && { peak }) }
}
