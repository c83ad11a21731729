import type { DirectPath } from 'tamber-shared/direct-link/types'
import { createRequestId, type DeviceLinkEnvelope } from 'tamber-shared/envelope'
import type { TransportRttEstimate } from 'tamber-shared/reliable-frames'
import { MAX_TRANSPORT_SEQUENCE_WINDOW } from 'tamber-shared/reliable-transport'
import type { Timer } from '@/lib/clock'
import type { ReceiveStream } from './receive-stream'

/** What holds an entry back. */
export type SendGate =
  | 'link'
  | 'receive-window'
  | 'recovery-ack'
  | 'relay-budget'
  | 'socket'
  | 'socket-budget'
  | 'direct-buffer'
  | 'pass-budget'

/** One numbered message on its way to a peer, kept until the peer acknowledges it. */
export interface ReliablePendingEntry {
  readonly seq: number
  envelope: DeviceLinkEnvelope
  /** Reserved bytes: what its frames take on the wire. */
  bytes: number
  /** How many frames they are. */
  frames: number
  /** Writes of the current send round. */
  attempts: number
  /** Wall clock; 0 before the first write. */
  lastSentAt: number
  firstSentAt?: number
  sent: boolean
  enqueuedAt: number
  relaySigningSession: object | null
  lastBlockedBy?: SendGate
  diagChannel?: string
  path?: 'relay' | 'direct'
}

/** How the send side goes on once a link is there (again). */
export interface SendResumePlan {
  duplicateOpen: boolean
  resumedLink: boolean
  enterRecovery: boolean
}

export interface PendingLinkConfirmation {
  requestId: string
  minimumAckSeq: number
  resume: SendResumePlan
  previousSendPhase: 'ready' | 'down'
  timer: Timer | null
}
export interface OutboundLinkConfirmation {
  requestId: string
  streamId: string
  attempts: number
  timer: Timer | null
}
export interface RecoveryTrace {
  requestId: string
  startedAt: number
  connectionEpoch: number
  stages: Set<string>
  ackProgressLogs: number
  replayThroughSeq: number | null
}

/** Both numbered streams between the phone and one peer, and the state of the link that carries them. */
export interface PeerTransport {
  readonly streamId: string
  remoteStreamId: string | null
  remoteBaseSeq: number
  nextSeq: number
  reliable: boolean
  sendPhase: 'down' | 'awaiting-confirm' | 'ready'
  receiveReady: boolean
  pendingLinkConfirmation: PendingLinkConfirmation | null
  outboundLinkConfirmationAck: OutboundLinkConfirmation | null
  explicitlyClosed: boolean
  linkAcceptedInbound: boolean
  outboundExplicitlyClosed: boolean
  /** The peer accepted a link that the phone opened, and it still stands. */
  ownLinkOpen: boolean
  supportsTransportTimeoutClose: boolean
  readonly unlinkedLegacyResponseIds: Set<string>
  /** In ascending order of sequence numbers. */
  readonly pending: Map<number, ReliablePendingEntry>
  pendingBytes: number
  /** Some entry may never have been written. When false, a search for one is spared. */
  mayHaveUnsent: boolean
  retryTimer: (() => void) | null
  readonly receive: Map<string, ReceiveStream>
  highestAckSeq: number
  lastReplayEpoch: number
  lastReplayRemoteStreamId: string | null
  duplicateOpenRepair: { requestId: string; headSeq: number; throughSeq: number } | null
  confirmedGapRepair: { awaitingSeq: number; throughSeq: number } | null
  lastDuplicateOpenRepairSeq: number
  lastDuplicateOpenRepairAt: number
  recoveryNeedsAck: boolean
  recoveryFramesSent: number
  readonly rtt: TransportRttEstimate
  recoveryTrace: RecoveryTrace | null
  pushAdmissionDropCount: number
  pushAdmissionDropLogAt: number
  linkGeneration: number
  lastInboundPath: 'relay' | 'direct'
  lastBusinessSentAt: number | null
  lastBusinessReceivedAt: number | null
  supportsGithubRead?: boolean
  directBufferWait?: { channel: DirectPath; bytes: number; since: number }
  /** The peer's last stream, emptied when its link closed: should it come back, nothing comes twice. */
  parkedStream: { streamId: string; stream: ReceiveStream } | null
}

export function createPeerTransport(connectionEpoch: number): PeerTransport {
  return {
    streamId: createRequestId(),
    remoteStreamId: null,
    remoteBaseSeq: 1,
    nextSeq: 1,
    reliable: false,
    sendPhase: 'down',
    receiveReady: false,
    pendingLinkConfirmation: null,
    outboundLinkConfirmationAck: null,
    explicitlyClosed: false,
    linkAcceptedInbound: false,
    outboundExplicitlyClosed: false,
    ownLinkOpen: false,
    supportsTransportTimeoutClose: false,
    unlinkedLegacyResponseIds: new Set(),
    pending: new Map(),
    pendingBytes: 0,
    mayHaveUnsent: false,
    retryTimer: null,
    receive: new Map(),
    highestAckSeq: 0,
    lastReplayEpoch: connectionEpoch,
    lastReplayRemoteStreamId: null,
    duplicateOpenRepair: null,
    confirmedGapRepair: null,
    lastDuplicateOpenRepairSeq: 0,
    lastDuplicateOpenRepairAt: Number.NEGATIVE_INFINITY,
    recoveryNeedsAck: false,
    recoveryFramesSent: 0,
    rtt: { srttMs: null, rttVarMs: 0 },
    recoveryTrace: null,
    pushAdmissionDropCount: 0,
    pushAdmissionDropLogAt: 0,
    linkGeneration: 0,
    lastInboundPath: 'relay',
    lastBusinessSentAt: null,
    lastBusinessReceivedAt: null,
    parkedStream: null,
  }
}

export const isSendReady = (record: PeerTransport | undefined): record is PeerTransport =>
  record?.reliable === true && record.sendPhase === 'ready'

export const oldestPending = (record: PeerTransport): ReliablePendingEntry | undefined =>
  record.pending.values().next().value

/** Everything below it is finished: acknowledged or given up. */
export const transportBaseSeq = (record: PeerTransport): number => record.pending.keys().next().value ?? record.nextSeq

/**
 * Whether the peer has room to hold the message if those before it are still missing. Counted from the base: numbers that
 * were given up are never acknowledged.
 */
export const isInReceiveWindow = (record: PeerTransport, seq: number): boolean =>
  seq < transportBaseSeq(record) + MAX_TRANSPORT_SEQUENCE_WINDOW

/** The entry goes out afresh: what earlier writes cost it no longer counts. */
export function startSendRound(entry: ReliablePendingEntry): void {
  entry.attempts = 0
  entry.lastSentAt = 0
  entry.firstSentAt = undefined
}

/** As `startSendRound`, for an entry that changes its path and is as good as never written. */
export function markUnsent(record: PeerTransport, entry: ReliablePendingEntry): void {
  record.mayHaveUnsent = true
  startSendRound(entry)
  entry.sent = false
  entry.path = undefined
}
