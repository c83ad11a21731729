/*
 * Adds up the bytes and frames on the wire and, per channel, the size of invokes and pushes. The
 * `record…` functions fill module-wide totals while the switch is on; `meterDeviceLinkInvokes`
 * feeds them by wrapping a client's `invoke`. A snapshot copies the totals, and the report turns a
 * snapshot into text, the busiest channel first. Switching the meter does not clear the totals or
 * restart their period; only the reset does.
 */
import { byteLength } from 'tamber-shared/reliable-frames'
import type { InvokeOptions, InvokeRequest, InvokeResult } from '../../client/client-types'

interface ChannelTraffic {
  invokes: number
  requestBytes: number
  resultBytes: number
  pushes: number
  pushBytes: number
}
export interface TrafficSnapshot {
  since: number
  wire: { inBytes: number; inFrames: number; outBytes: number; outFrames: number }
  channels: Record<string, ChannelTraffic>
}

/** Off unless somebody diagnoses: it stands on the path of every frame. */
let enabled = false
let since = Date.now()
let wire = { inBytes: 0, inFrames: 0, outBytes: 0, outFrames: 0 }
let channels = new Map<string, ChannelTraffic>()

export const deviceLinkTrafficMeterEnabled = (): boolean => enabled

export function setDeviceLinkTrafficMeterEnabled(on: boolean): void {
  enabled = on
}

export function recordDeviceLinkWireFrame(direction: 'in' | 'out', data: unknown): void {
  if (!enabled) return
  try {
    // Measured before either counter moves: if this throws, the frame adds neither bytes nor a
    // count.
    const bytes = byteLength(String(data))
    wire[`${direction}Bytes`] += bytes
    wire[`${direction}Frames`] += 1
  } catch {
    // The meter never disturbs what it measures.
  }
}

export function recordDeviceLinkInvoke(channel: string, request: unknown, result: unknown): void {
  if (!enabled) return
  const traffic = trafficOf(channel)
  traffic.invokes += 1
  traffic.requestBytes += sizeOf(request)
  traffic.resultBytes += sizeOf(result)
}

export function recordDeviceLinkPush(channel: string, data: unknown): void {
  if (!enabled) return
  const traffic = trafficOf(channel)
  traffic.pushes += 1
  traffic.pushBytes += sizeOf(data)
}

type Invoke = (
  deviceId: string,
  request: InvokeRequest,
  timeoutMs?: number,
  options?: InvokeOptions,
) => Promise<InvokeResult>

/**
 * Replaces `invoke` on the client itself, and only if the meter is already on at this moment. Wrap
 * a client once: a second call would wrap the wrapper and count each invoke twice. Switching off
 * later leaves the wrapper in place, but it then records nothing.
 */
export function meterDeviceLinkInvokes(client: { invoke: Invoke }): void {
  if (!enabled) return
  // Bound first, because the original is called below without its client.
  const invoke = client.invoke.bind(client)
  client.invoke = async (deviceId, request, timeoutMs, options) => {
    const channel = typeof request?.channel === 'string' ? request.channel : '(unknown)'
    try {
      const result = await invoke(deviceId, request, timeoutMs, options)
      recordDeviceLinkInvoke(channel, request, result)
      return result
    } catch (error) {
      // A failed invoke still counts with its request bytes; the undefined result adds 0. The
      // error goes on to the caller unchanged.
      recordDeviceLinkInvoke(channel, request, undefined)
      throw error
    }
  }
}

export function snapshotDeviceLinkTraffic(): TrafficSnapshot {
  // Each entry is copied, since the live ones keep counting in place and would change a snapshot
  // already handed out.
  const copies = [...channels].map(([channel, traffic]) => [channel, { ...traffic }] as const)
  return { since, wire: { ...wire }, channels: Object.fromEntries(copies) }
}

export function resetDeviceLinkTraffic(): void {
  since = Date.now()
  wire = { inBytes: 0, inFrames: 0, outBytes: 0, outFrames: 0 }
  channels = new Map()
}

/**
 * Units of 1024 bytes with one decimal: 1536 becomes "1.5KB".
 */
const kb = (bytes: number) => `${(bytes / 1024).toFixed(1)}KB`

export function formatDeviceLinkTrafficReport(snapshot: TrafficSnapshot = snapshotDeviceLinkTraffic()): string {
  const { inBytes, inFrames, outBytes, outFrames } = snapshot.wire
  // The period ends now, not when the snapshot was taken, so an older snapshot shows a longer
  // time.
  const seconds = Math.round((Date.now() - snapshot.since) / 1000)
  const total = (traffic: ChannelTraffic) => traffic.requestBytes + traffic.resultBytes + traffic.pushBytes
  const lines = Object.entries(snapshot.channels)
    .sort(([, a], [, b]) => total(b) - total(a))
    .map(
      ([channel, traffic]) =>
        `${channel}  invoke×${traffic.invokes} req ${kb(traffic.requestBytes)} res ${kb(traffic.resultBytes)}` +
        `  push×${traffic.pushes} ${kb(traffic.pushBytes)}  total ${kb(total(traffic))}`,
    )
  const head =
    `device-link traffic over ${seconds}s: ` +
    `wire in ${kb(inBytes)} (${inFrames} frames) out ${kb(outBytes)} (${outFrames} frames)`
  return [head, ...lines].join('\n')
}

function trafficOf(channel: string): ChannelTraffic {
  let traffic = channels.get(channel)
  if (!traffic) {
    traffic = { invokes: 0, requestBytes: 0, resultBytes: 0, pushes: 0, pushBytes: 0 }
    channels.set(channel, traffic)
  }
  return traffic
}

/**
 * The size as JSON text in bytes. Null, undefined and values that JSON cannot express, such as a
 * circular object, count as 0, so that measuring never makes a call fail.
 */
function sizeOf(value: unknown): number {
  try {
    return value == null ? 0 : byteLength(JSON.stringify(value) ?? '')
  } catch {
    return 0
  }
}
