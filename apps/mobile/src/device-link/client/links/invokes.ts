/*
 * Carries calls, answers and pushes between the phone and its peers. `invoke` checks that there is
 * a road, waits for a turn in the scheduler unless the call is exempt, and lets `dispatch` encode
 * the payload, send it and undo the encodings on the reply. `sendResult` answers inbound calls,
 * sometimes over two roads, and `push` sends without expecting a reply. State lives in the shared
 * `ClientParts`, not here.
 */
import { decodeModelSpeedPayload, encodeModelSpeedPayload } from 'tamber-shared/answers/model-speed'
import { decodeSessionTagCatalog, requestSessionTagCatalog } from 'tamber-shared/answers/session-tag-catalog'
import {
  createRequestId,
  type DeviceLinkEnvelope,
  type InvokePayload,
  type InvokeResultPayload,
  type PushPayload,
} from 'tamber-shared/envelope'
import { invokePriority, UNSCHEDULED_INVOKES } from 'tamber-shared/invoke-policy'
import { PROTOCOL_VERSION } from 'tamber-shared/protocol'
import { byteLength, DEVICE_LINK_TRANSPORT_ACK_CHANNEL } from 'tamber-shared/reliable-frames'
import { isScopedPeer } from '@/labels/computers/scoped-peers'
import { errorCode } from '@/lib/coded-error'
import type { ClientParts } from '../client-parts'
import type { InvokeOptions, InvokeRequest, InvokeResult } from '../client-types'
import { DeviceLinkError } from '../device-link-error'
import { diagnosticChannel, diagnosticOperation, diagnosticRef } from '../diagnostics/stall-diagnostics'

/**
 * Caps the wait for a turn, not the call: a timeout of 10 seconds waits at most 10, one of 120
 * seconds at most 30. The reply then gets the full timeout from dispatch on.
 */
const MAX_QUEUE_MS = 30_000
const SLOW_CODEC_MS = 250
const GITHUB_READ_CHANNEL = 'git-context:github-read'

/** Calls of a computer's channels, answers to its own calls, and pushes. */
export class Invokes {
  private readonly parts: ClientParts

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  /** Resolves to what the computer answered, its refusals included; only a failed transport rejects. */
  async invoke(
    peer: string,
    request: InvokeRequest,
    timeoutMs?: number,
    options: InvokeOptions = {},
  ): Promise<InvokeResult> {
    const { clock, connection, direct, log, scheduler, timing } = this.parts
    // A retained direct path is enough to go on while the relay is offline.
    if (!connection.isOnline && !direct.hasRetainedDirectPathReadOnly(peer))
      throw new DeviceLinkError('NOT_CONNECTED', 'not connected to relay')
    const { channel } = request
    const source = options.diagnosticSource ?? 'client'
    // Made before queueing, so the scheduler's reports and the envelope name the same request.
    const id = createRequestId()
    const startedAt = clock.monotonic()
    const waitMs = timeoutMs ?? timing.requestTimeoutMs
    const priority = invokePriority(channel, options.background)
    // Runs when the turn comes, so the time measured inside is the time spent waiting.
    const send = () => {
      const admissionMs = Math.round(clock.monotonic() - startedAt)
      return this.dispatch(
        peer,
        id,
        request,
        waitMs,
        { ...options, background: priority === 'background' },
        admissionMs,
      )
    }
    try {
      if (isUnscheduled(request)) return await send()
      return await scheduler.run(peer, priority, Math.min(waitMs, MAX_QUEUE_MS), send, { channel, request: id, source })
    } catch (error) {
      // Only refusals before sending are logged as admission failures; the error is rethrown
      // either way.
      if (error instanceof DeviceLinkError && error.code === 'BACKPRESSURE' && !error.inFlight) {
        const elapsed = Math.round(clock.monotonic() - startedAt)
        log.debug(
          `device-link invoke admission failed dst=${peer.slice(0, 8)} channel=${diagnosticChannel(channel)} priority=${priority} elapsedMs=${elapsed} reason=${error.message}`,
        )
      }
      throw error
    }
  }

  /** An answer that the numbered stream cannot carry yet goes out plainly too: the asker may still listen. */
  sendResult(peer: string, requestId: string, result: InvokeResultPayload): void {
    const { clock, connection, log, peers, relay, sends, stalls, transfers } = this.parts
    const startedAt = clock.monotonic()
    const payload = isScopedPeer(peer) ? result : transfers.encode(peer, requestId, result)
    const encodeMs = Math.round(clock.monotonic() - startedAt)
    if (encodeMs >= SLOW_CODEC_MS)
      stalls.record('encode', { request: diagnosticRef(requestId), dst: diagnosticRef(peer), encodeMs })
    const envelope: DeviceLinkEnvelope = {
      v: PROTOCOL_VERSION,
      kind: 'invoke-result',
      id: requestId,
      dst: peer,
      payload,
    }
    const record = peers.find(peer)
    // One send is enough here: there is no numbered stream, it is ready, or the relay is offline.
    // `delete` also tells whether the id was listed as an unlinked legacy response, and uses that
    // entry up.
    if (!record?.reliable || record.sendPhase === 'ready' || !connection.isOnline) {
      const mayTravel = record?.unlinkedLegacyResponseIds.delete(requestId) ?? false
      sends.sendPeerEnvelope(envelope, mayTravel)
      return
    }
    const sendPlainCopy = () => {
      // The id is forgotten only once the plain copy has gone out.
      if (relay.sendBestEffort(envelope)) record.unlinkedLegacyResponseIds.delete(requestId)
    }
    try {
      // `has` rather than `delete`, because the plain copy below decides when the entry goes.
      sends.sendPeerEnvelope(envelope, record.unlinkedLegacyResponseIds.has(requestId))
    } catch (full) {
      // The stream is full, so the plain copy is the only one left. If that is too large, the
      // caller gets the original backpressure error, which describes the real obstacle.
      if (errorCode(full) !== 'BACKPRESSURE') throw full
      try {
        sendPlainCopy()
      } catch (error) {
        throw errorCode(error) === 'PAYLOAD_TOO_LARGE' ? full : error
      }
      return
    }
    // The stream has accepted the result by now, so a failed plain copy must not fail the answer.
    try {
      sendPlainCopy()
    } catch (error) {
      if (errorCode(error) !== 'PAYLOAD_TOO_LARGE')
        log.debug('unlinked result direct send failed; reliable copy retained', error)
    }
  }

  push(peer: string, channel: string, payload: unknown, ownerStamp?: unknown): void {
    const { connection, direct, relay, sends } = this.parts
    // Without a road the push is dropped silently; nothing is kept for later.
    if (!connection.isOnline && !direct.hasRetainedDirectPathReadOnly(peer)) return
    const push: PushPayload = { channel, payload: encodeModelSpeedPayload(channel, payload) }
    // Set only when given, so the field is otherwise absent from the push.
    if (ownerStamp !== undefined) push.ownerStamp = ownerStamp
    const envelope: DeviceLinkEnvelope = { v: PROTOCOL_VERSION, kind: 'push', dst: peer, payload: push }
    if (channel === DEVICE_LINK_TRANSPORT_ACK_CHANNEL) relay.sendBestEffort(envelope)
    else sends.sendPeerEnvelope(envelope)
  }

  private async dispatch(
    peer: string,
    id: string,
    request: InvokeRequest,
    timeoutMs: number,
    options: InvokeOptions,
    admissionMs: number,
  ): Promise<InvokeResult> {
    const { bodies, clock, peers, probe, requests, stalls, transfers } = this.parts
    const { channel, args } = request
    // The caller may have given up while the call was queued; later aborts are handled through the
    // signal passed to `requests.send`.
    if (options.signal?.aborted) throw new DeviceLinkError('CANCELLED', 'given up before it was sent')
    options.preSend?.()
    if (channel === GITHUB_READ_CHANNEL && !peers.find(peer)?.supportsGithubRead) {
      const message = 'GITHUB_READ_UNSUPPORTED: update the target computer to use GitHub queries'
      // Returned rather than thrown, so the caller sees it like a refusal by the computer, without
      // anything being sent.
      return { ok: false, error: { code: 'IPC_ERROR', message } }
    }
    // Background calls give way while the connection is being checked; others go out regardless.
    if (options.background && probe.isPending)
      throw new DeviceLinkError('BACKPRESSURE', 'background refresh paused while checking relay connectivity')
    // The payload is wrapped in layers: body reuse, tag catalog, then the transfer offer. The
    // reply must be unwrapped from the outside in, with the transfer first and `reuse.decode`
    // last.
    const reuse = bodies.prepare(peer, { channel, args } as InvokePayload)
    const marked = requestSessionTagCatalog(reuse.payload)
    const transfer = isScopedPeer(peer) ? null : transfers.prepare(peer, marked)
    const payload = transfer?.payload ?? marked
    const envelope = { v: PROTOCOL_VERSION, kind: 'invoke' as const, id, dst: peer, payload }
    this.report(channel)
    const sentAt = clock.monotonic()
    const reply = await requests.send(envelope, 'invoke-result', timeoutMs, options.signal)
    const answer = reply.payload as InvokeResultPayload
    this.report(channel, answer)
    const answeredAt = clock.monotonic()
    // Slow means half the timeout or more: with 30 seconds, a reply after 15 is recorded.
    if (answeredAt - sentAt >= timeoutMs / 2)
      stalls.record('request', {
        outcome: 'slow',
        request: diagnosticRef(id),
        operation: diagnosticOperation(payload),
        source: options.diagnosticSource ?? 'client',
        admissionMs,
        answerMs: Math.round(answeredAt - sentAt),
        answerBytes: requests.answerSize(reply),
      })
    const whole = transfer ? await transfer.decode(answer) : answer
    // A refusal has no result to decode and goes back as it came.
    if (!whole.ok) return whole
    const tagged = decodeSessionTagCatalog(channel, whole.result)
    const result = reuse.decode(decodeModelSpeedPayload(channel, tagged))
    const decodeMs = Math.round(clock.monotonic() - answeredAt)
    if (decodeMs >= SLOW_CODEC_MS)
      stalls.record('decode', { request: diagnosticRef(id), channel: diagnosticChannel(channel), decodeMs })
    return { ok: true, result }
  }

  private report(channel: string, answer?: InvokeResultPayload): void {
    const metrics = this.parts.options.invokeMetrics
    try {
      // Checked first, so that no answer is serialized just to be measured while metrics are off.
      if (!metrics?.enabled()) return
      const label = diagnosticChannel(channel)
      const transfer = answer?.ok ? answer.transfer : undefined
      // Without an answer this is the report made before sending; with one, the report on the
      // reply.
      if (!answer) metrics.record({ channel: label, phase: 'sent' })
      else
        metrics.record({
          channel: label,
          phase: 'result',
          payloadBytes: byteLength(JSON.stringify(answer)),
          notModified: transfer !== undefined && 'notModified' in transfer,
          gzip: transfer !== undefined && 'gzipBase64' in transfer,
        })
    } catch {
      // Measuring never disturbs what it measures.
    }
  }
}

function isUnscheduled({ channel, args }: InvokeRequest): boolean {
  if (UNSCHEDULED_INVOKES.has(channel)) return true
  // `Object` turns a missing first argument into an empty object. On channel `x`, an argument with
  // `op` "read" is looked up as "x read"; `action` counts only when `op` is null or undefined.
  const { op, action } = Object(args[0]) as { op?: unknown; action?: unknown }
  return UNSCHEDULED_INVOKES.has(`${channel} ${String(op ?? action)}`)
}
