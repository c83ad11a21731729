/*
 * Turns the statistics of a peer connection and the counters of a running transfer into one JSON
 * text. It lists the entries of the report, then follows ids from the transport to its selected
 * pair and on to the two candidates. `pick` and `countBy` read named fields alone, so the
 * addresses that candidates carry stay out. Ages and waits are measured against a single reading
 * of the clock, so they fit together.
 */
import { isRecord, type PlainRecord } from '../is-record.ts'
import type { ReceiveStats } from './file-receiver.ts'
import type { SendStats } from './file-sender.ts'

/**
 * Limits the pairs listed one by one; the counts under `candidates` still cover all of them.
 */
const MAX_CHECKS = 8
type Entry = PlainRecord

/** Numbers rounded, short texts, and no group that holds nothing. */
function pick(entry: Entry | undefined, ...names: string[]): PlainRecord | undefined {
  // Gives undefined when nothing fits, and JSON then leaves the whole group out. NaN, infinite
  // numbers and texts over 32 characters are skipped; 3.6 becomes 4.
  const picked: PlainRecord = {}
  for (const name of names) {
    const value = entry?.[name]
    if (typeof value === 'number' && Number.isFinite(value)) picked[name] = Math.round(value)
    else if (typeof value === 'string' && value.length <= 32) picked[name] = value
  }
  return Object.keys(picked).length > 0 ? picked : undefined
}

function countBy(entries: Entry[], name: string): Record<string, number> {
  const counts: Record<string, number> = {}
  for (const entry of entries) {
    const value = entry[name]
    // A missing or long value is counted as "other", so unexpected text cannot become a key: two
    // "host" and one without a type give host 2, other 1.
    const key = typeof value === 'string' && value.length <= 16 ? value : 'other'
    counts[key] = (counts[key] ?? 0) + 1
  }
  return counts
}

/**
 * Null rather than a division by zero before the first read or write; 10 ms over 4 writes round to
 * 3.
 */
const average = (total: number, count: number) => (count > 0 ? Math.round(total / count) : null)

export interface StatsSources {
  peer: RTCPeerConnection
  channel: RTCDataChannel | null
  receive: ReceiveStats | null
  send: SendStats | null
}

/** How a connection runs and by which way, without an address in it. */
export async function describeTransport({ peer, channel, receive, send }: StatsSources): Promise<string> {
  const entries: Entry[] = []
  ;(await peer.getStats()).forEach((entry) => {
    if (isRecord(entry)) entries.push(entry)
  })
  const ofType = (type: string) => entries.filter((entry) => entry.type === type)
  const byId = (id: unknown) => entries.find((entry) => entry.id === id)
  const transport = ofType('transport').at(-1)
  // The id is checked first, because byId(undefined) would match an entry that has no id.
  const selected =
    transport?.selectedCandidatePairId === undefined ? undefined : byId(transport.selectedCandidatePairId)
  const local = selected && byId(selected.localCandidateId)
  const remote = selected && byId(selected.remoteCandidateId)
  // One relayed end is enough for the path to count as relayed.
  const isRelayed = local?.candidateType === 'relay' || remote?.candidateType === 'relay'
  const pairs = ofType('candidate-pair')
  const locals = ofType('local-candidate')
  // Reported in seconds and turned into milliseconds below: 0.0456 becomes 46.
  const rtt = selected?.currentRoundTripTime
  const now = Date.now()
  // Matched by label, since the connection may also have a channel for calls, whose traffic does
  // not belong in these numbers.
  const data = ofType('data-channel').find((entry) => entry.label === channel?.label)
  // Fields that are undefined vanish from the text, while null stays and says that a value is not
  // known yet. `creditWaitMs` adds a wait that is still running: 300 ms finished and one begun 50
  // ms ago give 350.
  return JSON.stringify({
    connectionState: peer.connectionState,
    iceConnectionState: peer.iceConnectionState,
    checks: pairs.slice(0, MAX_CHECKS).map((pair) => ({
      ...pick(pair, 'state', 'requestsSent', 'responsesReceived'),
      local: pick(byId(pair.localCandidateId), 'candidateType', 'protocol'),
      remote: pick(byId(pair.remoteCandidateId), 'candidateType', 'protocol'),
      selected: pair === selected,
    })),
    path: selected ? (isRelayed ? 'relay' : 'direct') : 'unknown',
    protocol: typeof local?.protocol === 'string' ? local.protocol : 'unknown',
    rttMs: typeof rtt === 'number' ? Math.round(rtt * 1_000) : null,
    streaming: channel?.label === 'files-v2',
    local: pick(local, 'candidateType', 'protocol', 'relayProtocol', 'networkType'),
    remote: pick(remote, 'candidateType', 'protocol'),
    candidates: {
      local: countBy(locals, 'candidateType'),
      remote: countBy(ofType('remote-candidate'), 'candidateType'),
      pairs: countBy(pairs, 'state'),
      localRelay: countBy(
        locals.filter(({ candidateType }) => candidateType === 'relay'),
        'relayProtocol',
      ),
    },
    pair: pick(
      selected,
      'state',
      'bytesSent',
      'bytesReceived',
      'packetsSent',
      'packetsReceived',
      'packetsDiscardedOnSend',
      'availableOutgoingBitrate',
      'availableIncomingBitrate',
      'requestsSent',
      'responsesReceived',
      'consentRequestsSent',
    ),
    transport: pick(
      transport,
      'dtlsState',
      'bytesSent',
      'bytesReceived',
      'packetsSent',
      'packetsReceived',
      'selectedCandidatePairChanges',
    ),
    channel: {
      ...pick(data, 'messagesSent', 'bytesSent', 'messagesReceived', 'bytesReceived'),
      bufferedAmount: channel?.bufferedAmount,
    },
    ...(receive && {
      receive: {
        size: receive.size,
        elapsedMs: now - receive.startedAt,
        received: receive.received,
        written: receive.written,
        queued: receive.queued,
        queuedMax: receive.queuedMax,
        granted: receive.granted,
        writes: receive.writes,
        writeAvgMs: average(receive.writeMs, receive.writes),
        writeMaxMs: receive.writeMaxMs,
        idleMs: receive.lastDataAt === null ? null : now - receive.lastDataAt,
      },
    }),
    ...(send && {
      send: {
        elapsedMs: now - send.startedAt,
        sent: send.sent,
        credit: send.credit,
        reads: send.reads,
        readAvgMs: average(send.readMs, send.reads),
        readMaxMs: send.readMaxMs,
        creditWaitMs: send.creditWaitMs + (send.waitingSince === null ? 0 : now - send.waitingSince),
      },
    }),
  })
}
