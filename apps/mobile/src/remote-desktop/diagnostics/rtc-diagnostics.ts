/*
 * Reduces an untyped WebRTC report to a fixed set of fields before it is logged. Each field is
 * copied only if it passes its own list, range or pattern, so a field unknown here cannot slip
 * through.
 */
import { log } from '@/lib/log'
import { asRecord } from '@/lib/read-record'

export const RTC_DIAGNOSTIC_REVISION = 'ice-diag-20260919-2'

const STAGES = [
  ...['config-requested', 'config-deadline', 'config-received', 'config-late-ignored', 'config-applied'],
  ...['answer-applied', 'offer-sent', 'exchange-error', 'exchange-sent', 'exchange-applied', 'candidate-kind'],
  ...['failed', 'selected-pair', 'gathering', 'connection', 'ice-state', 'first-frame', 'ice-error'],
]
const KINDS = ['host', 'srflx', 'prflx', 'relay', 'unknown']
/**
 * The middle row expands to ten names, from local_host to remote_unknown.
 */
const COUNTERS = [
  ...['serverCount', 'turnUrlCount', 'localAck', 'remoteAfter', 'exchangeId', 'batchCount'],
  ...['local', 'remote'].flatMap((side) => KINDS.map((kind) => `${side}_${kind}`)),
  ...['elapsedMs', 'stateCode', 'errorCode'],
]
/**
 * Fields whose value must be one of the listed words. Any other value leaves the field out.
 */
const WORDS: Record<string, readonly string[]> = {
  localKind: KINDS,
  remoteKind: KINDS,
  source: ['bridge', 'native-deadline'],
  serverKind: ['stun', 'turn', 'turns'],
  transportKind: ['udp', 'tcp', 'tls'],
}
const REASONS = [
  ...['answer', 'offer', 'setup', 'host', 'transport', 'disconnected', 'candidates', 'candidate-limit'],
  ...['connect-timeout', 'answer-timeout'],
]
const MAX_COUNT = 86_400_000
/**
 * Both bounds are included. Strings, fractions and NaN fail the integer test, so a number sent as
 * text is dropped.
 */
const isCount = (value: unknown) => Number.isSafeInteger(value) && Number(value) >= 0 && Number(value) <= MAX_COUNT

/** Known words and bounded numbers alone: an address of somebody's network never gets into a log. */
export function rtcDiagnosticSummary(raw: unknown): Record<string, unknown> | null {
  const report = asRecord(raw)
  // A report with an unknown stage is discarded as a whole, whatever else it holds.
  if (!report || !STAGES.includes(String(report.stage))) return null
  const { stage, trickleEnabled, attemptId, reason } = report
  const summary: Record<string, unknown> = { revision: RTC_DIAGNOSTIC_REVISION, stage }
  if (typeof trickleEnabled === 'boolean') summary.trickleEnabled = trickleEnabled
  // The pattern allows no dots or colons, which keeps IP addresses out.
  if (typeof attemptId === 'string' && /^[A-Za-z0-9-]{1,80}$/.test(attemptId)) summary.attempt = attemptId.slice(0, 8)
  for (const name of COUNTERS) if (isCount(report[name])) summary[name] = report[name]
  for (const [name, words] of Object.entries(WORDS))
    if (words.includes(report[name] as string)) summary[name] = report[name]
  // Unlike the other fields, an unknown reason leaves a trace: the log shows that there was one,
  // but not its text.
  if (typeof reason === 'string') summary.reason = REASONS.includes(reason) ? reason : 'other'
  return summary
}

export function logRtcDiagnostic(raw: unknown): void {
  const summary = rtcDiagnosticSummary(raw)
  if (summary) log('info', 'device-link', 'remote-desktop-video', summary)
}
