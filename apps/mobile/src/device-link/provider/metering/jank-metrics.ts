/*
 * Counts, per channel, what pushes, invokes and decoding cost, along with the lag of the event
 * thread and the UI thread. The `record…` functions add to one shared set of counters and return
 * at once while the switch is off. Two reports read that set, and each takes away only its own
 * half, so they can run at different intervals without losing each other's numbers. Channels are
 * ranked by cost and cut to the first six, while the push and invoke totals still cover every
 * channel.
 */
import { asRecord, own } from '@/lib/read-record'
import type { InvokeMetric } from '../../client/client-types'

/** Measures what keeps the event thread busy. Nothing is counted, and nothing costs, until diagnostics switch it on. */
const REPORTED_CHANNELS = 6

interface PushCost {
  count: number
  totalMs: number
  maxMs: number
}
interface Transfer {
  sent: number
  results: number
  payloadBytes: number
  notModified: number
  gzip: number
}
interface Decode {
  count: number
  inflateMs: number
  parseMs: number
}

const emptyCounters = () => ({
  pushes: new Map<string, PushCost>(),
  invokes: new Map<string, number>(),
  transfers: new Map<string, Transfer>(),
  decodes: new Map<string, Decode>(),
  gunzip: { offThread: 0, onThread: 0, onThreadMs: 0, fallbacks: 0 },
  loopLag: { maxMs: 0, over250: 0, over1000: 0 },
  uiThread: { pings: 0, maxLagMs: 0, over250: 0 },
})

let isEnabled = false
let counters = emptyCounters()
let storeSize: (() => unknown) | null = null

export function setJankMetricsEnabled(enabled: boolean): void {
  if (enabled === isEnabled) return
  isEnabled = enabled
  // Counters start anew in both directions: switching off drops what was not yet reported. Setting
  // the same state again returns above and keeps them.
  counters = emptyCounters()
}
export const jankMetricsEnabled = (): boolean => isEnabled

/**
 * The source is asked at each `takeJankMetrics`, whether or not the switch is on; null removes it,
 * and the report then carries null for the store.
 */
export function setRemoteSessionStoreSizeSource(source: (() => unknown) | null): void {
  storeSize = source
}

export function recordPushHandled(channel: string, ms: number): void {
  if (!isEnabled) return
  const push = entryOf(counters.pushes, channel, () => ({ count: 0, totalMs: 0, maxMs: 0 }))
  push.count++
  push.totalMs += ms
  push.maxMs = Math.max(push.maxMs, ms)
}

export function recordInvokeSent(channel: string): void {
  if (isEnabled) counters.invokes.set(channel, (counters.invokes.get(channel) ?? 0) + 1)
}

export function recordInvokeTransfer(metric: InvokeMetric): void {
  if (!isEnabled) return
  const { channel, phase, payloadBytes = 0, notModified, gzip, inflateMs = 0, parseMs = 0 } = metric
  // Decoding is kept apart from the transfer because it belongs to the other report,
  // `takeSyncWorkMetrics`. Whatever is neither "decoded" nor "sent" counts as a result below.
  if (phase === 'decoded') {
    const decode = entryOf(counters.decodes, channel, () => ({ count: 0, inflateMs: 0, parseMs: 0 }))
    decode.count++
    decode.inflateMs += inflateMs
    decode.parseMs += parseMs
    return
  }
  const none = { sent: 0, results: 0, payloadBytes: 0, notModified: 0, gzip: 0 }
  // `none` is built anew in each call, so two channels never share one counter object.
  const transfer = entryOf(counters.transfers, channel, () => none)
  if (phase === 'sent') {
    transfer.sent++
    return
  }
  transfer.results++
  transfer.payloadBytes += payloadBytes
  if (notModified) transfer.notModified++
  if (gzip) transfer.gzip++
}

export function recordGunzip(decode: { offThread: boolean; onThreadMs?: number; fallback?: boolean }): void {
  if (!isEnabled) return
  counters.gunzip[decode.offThread ? 'offThread' : 'onThread']++
  counters.gunzip.onThreadMs += decode.onThreadMs ?? 0
  if (decode.fallback) counters.gunzip.fallbacks++
}

export function recordLoopLag(ms: number): void {
  if (!isEnabled) return
  const { loopLag } = counters
  loopLag.maxMs = Math.max(loopLag.maxMs, ms)
  if (ms > 250) loopLag.over250++
  // The steps overlap: a lag of 1200 ms counts in `over250` and in `over1000`, one of exactly 250
  // ms in neither.
  if (ms > 1000) loopLag.over1000++
}

export function recordUiThreadLag(ms: number): void {
  if (!isEnabled) return
  const { uiThread } = counters
  uiThread.pings++
  uiThread.maxLagMs = Math.max(uiThread.maxLagMs, ms)
  if (ms > 250) uiThread.over250++
}

/** What the routing of pushes cost and what invokes moved, since the last report. */
export function takeJankMetrics() {
  const { pushes, invokes, transfers } = counters
  // Fresh maps are put in place before the report is built, so the old ones belong to this report
  // alone. The spread keeps the decode, gunzip and lag counters for `takeSyncWorkMetrics`.
  counters = { ...counters, pushes: new Map(), invokes: new Map(), transfers: new Map() }
  return {
    store: storeSize?.() ?? null,
    pushCount: sum([...pushes.values()].map((push) => push.count)),
    pushMs: Math.round(sum([...pushes.values()].map((push) => push.totalMs))),
    pushes: largest(pushes, (push) => push.totalMs).map(([channel, push]) => ({
      channel,
      count: push.count,
      totalMs: Math.round(push.totalMs),
      maxMs: Math.round(push.maxMs),
    })),
    invokeCount: sum([...invokes.values()]),
    invokes: largest(invokes, (count) => count).map(([channel, count]) => ({ channel, count })),
    relayTransfers: largest(transfers, (transfer) => transfer.payloadBytes).map(([channel, transfer]) => ({
      channel,
      ...transfer,
    })),
    relayTransfersOmitted: Math.max(0, transfers.size - REPORTED_CHANNELS),
  }
}

/** What held the event thread itself, since the last report. */
export function takeSyncWorkMetrics() {
  const { decodes, gunzip, loopLag, uiThread } = counters
  const { pushes, invokes, transfers } = counters
  // The mirror image of `takeJankMetrics`: everything is new except the three maps which that
  // report has yet to take.
  counters = { ...emptyCounters(), pushes, invokes, transfers }
  return {
    decodes: largest(decodes, (decode) => decode.inflateMs + decode.parseMs).map(([channel, decode]) => ({
      channel,
      count: decode.count,
      inflateMs: Math.round(decode.inflateMs),
      parseMs: Math.round(decode.parseMs),
    })),
    gunzip: { ...gunzip, onThreadMs: Math.round(gunzip.onThreadMs) },
    loopLag: { ...loopLag, maxMs: Math.round(loopLag.maxMs) },
    uiThread: { ...uiThread, maxLagMs: Math.round(uiThread.maxLagMs) },
  }
}

/**
 * The words that a label may show. A collection, action or operation missing from these lists
 * still gets counted, but under "?", together with all others that are unknown.
 */
const COLLECTIONS = ['teammates', 'bot-groups', 'plugins', 'plugin-results', 'session-import', 'companion-import']
const ACTIONS = [
  'create',
  'import',
  'cancel',
  'delete',
  'archive',
  'hide',
  'mask-mentions',
  'nickname',
  'avatar',
  'transfer',
  'bot-access',
  'set-member-role',
  'remove-member',
  'enable',
  'disable',
  'management:settings',
  'settings:open',
  'todo-update',
  'todo-daily-check',
  'close',
  'suspend',
  'answer',
]
const OPERATIONS = ['caps', 'channels.im.list', 'channels.im.listLanes']

/** One channel carries all that plugins and groups do: its calls are told apart by known words only, never by contents. */
export function invokeMetricLabel(channel: string, args: readonly unknown[]): string {
  if (channel !== 'tamber:remote-resources:invoke') return channel
  const request = asRecord(args[0]) ?? {}
  const operation = own(asRecord(request.input) ?? {}, 'op')
  // The comparison is strict, so a value that is no string also becomes "?".
  const known = (value: unknown, words: string[]) => (words.includes(value as string) ? value : '?')
  const label = `${channel}#${known(request.collectionId, COLLECTIONS)}/${known(request.actionId, ACTIONS)}`
  // Without an `op` the label has two parts, such as "#plugins/enable"; with an unknown one it
  // ends in a third, "/?".
  return operation === undefined ? label : `${label}/${known(operation, OPERATIONS)}`
}

/**
 * Returns the stored object itself, so callers count by changing it in place. That does not work
 * for plain numbers, which is why `recordInvokeSent` writes its count back.
 */
function entryOf<Value>(map: Map<string, Value>, key: string, create: () => Value): Value {
  const value = map.get(key) ?? create()
  map.set(key, value)
  return value
}

/**
 * Sorts a copy, largest first; channels of equal size stay in the order in which they were first
 * seen.
 */
function largest<Value>(map: Map<string, Value>, size: (value: Value) => number): [string, Value][] {
  return [...map].sort(([, a], [, b]) => size(b) - size(a)).slice(0, REPORTED_CHANNELS)
}

function sum(numbers: number[]): number {
  return numbers.reduce((total, number) => total + number, 0)
}
