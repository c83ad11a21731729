/*
 * Declares the record through which the parts of one client connection reach each other. All its
 * imports are types and vanish when compiled, so parts can import this record while it names them,
 * without a cycle at run time. No field is optional: a part may use another without checking for
 * it, but whoever builds the record has to provide them all.
 */
import type { Clock } from '@/lib/clock'
import type { ClientEvents } from './client-events'
import type { DeviceLinkClientOptions, DeviceLinkLogger, DeviceLinkTiming } from './client-types'
import type { BacklogLevel, BacklogWarnLimiter, InboundInvokeChannels } from './diagnostics/backlog-warnings'
import type { DirectDiagnostics } from './diagnostics/direct-diagnostics'
import type { StallDiagnostics } from './diagnostics/stall-diagnostics'
import type { TransportDiagnostics } from './diagnostics/transport-diagnostics'
import type { DirectFrames } from './direct/direct-frames'
import type { DirectNegotiation } from './direct/direct-negotiation'
import type { DirectPaths } from './direct/direct-paths'
import type { DirectShares } from './direct/direct-shares'
import type { InvokeScheduler } from './links/invoke-scheduler'
import type { InvokeTransfers } from './links/invoke-transfers'
import type { Invokes } from './links/invokes'
import type { LinkCapabilities } from './links/link-capabilities'
import type { LinkConfirmations } from './links/link-confirmations'
import type { Links } from './links/links'
import type { SessionMessageReuse } from './links/message-body-reuse'
import type { Requests } from './links/requests'
import type { ConnectionHealth } from './relay/connection-health'
import type { FrameDispatch } from './relay/frame-dispatch'
import type { Heartbeat } from './relay/heartbeat'
import type { LegacyInbound } from './relay/legacy-inbound'
import type { NetworkProbe } from './relay/network-probe'
import type { PresenceUpdates } from './relay/presence-updates'
import type { ReceivePipeline } from './relay/receive-pipeline'
import type { RelayConnection } from './relay/relay-connection'
import type { RelayWriter } from './relay/relay-writer'
import type { RouteHistory } from './relay/route-history'
import type { RelayChallenges } from './self-hosted/relay-challenges'
import type { Acknowledgements } from './streams/acknowledgements'
import type { FrameWriter } from './streams/frame-writer'
import type { GapRepair } from './streams/gap-repair'
import type { PeerNotices } from './streams/peer-notices'
import type { PeerTransports } from './streams/peer-transports'
import type { ReceiveStreams } from './streams/receive-streams'
import type { RetryExhaustion } from './streams/retry-exhaustion'
import type { RetryPasses } from './streams/retry-passes'
import type { SendStreams } from './streams/send-streams'

/**
 * The collaborators of one connection, each with one concern. They know each other only through this record, so a test
 * can give one of them stand-ins for the rest.
 */
export interface ClientParts {
  /**
   * As the host gave them, with most fields optional. Where a field below covers the same matter,
   * that one is complete.
   */
  options: DeviceLinkClientOptions
  /**
   * Every duration and limit has a value here, whereas options.timing may give only some of them.
   */
  timing: DeviceLinkTiming
  /**
   * Time comes from here and not from global timers, so that a test can move it by hand.
   */
  clock: Clock
  /**
   * Required here though optional in the options, so no part needs a fallback of its own.
   */
  random: () => number
  /**
   * Present even when the options name no logger.
   */
  log: DeviceLinkLogger
  events: ClientEvents

  // The one socket to the relay
  connection: RelayConnection
  health: ConnectionHealth
  heartbeat: Heartbeat
  probe: NetworkProbe
  presence: PresenceUpdates
  relay: RelayWriter
  routes: RouteHistory
  /**
   * Exists even if the options give no frameAuth, which is itself a function that may return
   * nothing.
   */
  challenges: RelayChallenges

  // What comes in
  pipeline: ReceivePipeline
  dispatch: FrameDispatch
  legacy: LegacyInbound

  // Links and requests
  links: Links
  capabilities: LinkCapabilities
  requests: Requests
  invokes: Invokes
  scheduler: InvokeScheduler
  /**
   * Required although the transferCodec of the options is optional, so its users need not ask
   * whether there is one.
   */
  transfers: InvokeTransfers
  bodies: SessionMessageReuse

  // The numbered streams
  peers: PeerTransports
  sends: SendStreams
  writer: FrameWriter
  receives: ReceiveStreams
  acks: Acknowledgements
  gaps: GapRepair
  retries: RetryPasses
  confirmations: LinkConfirmations
  exhaustion: RetryExhaustion
  notices: PeerNotices

  // The road past the relay
  direct: DirectPaths
  /**
   * Like its neighbours it is there even when the options bring no direct runtime; the other parts
   * can call it without first asking whether direct paths are possible.
   */
  directFrames: DirectFrames
  negotiation: DirectNegotiation
  shares: DirectShares

  // What the log learns
  diagnostics: TransportDiagnostics
  stalls: StallDiagnostics
  directDiagnostics: DirectDiagnostics
  /**
   * Record asks for one limiter per level, so a level that is added to BacklogLevel does not
   * compile until it has its own. Warnings of one level therefore do not use up the limiter of
   * another.
   */
  backlog: Record<BacklogLevel, BacklogWarnLimiter>
  inboundChannels: InboundInvokeChannels
}
