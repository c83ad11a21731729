import type { Clock } from '@/lib/clock'
import type { Acknowledgements } from './acknowledgements'
import type { BacklogLevel, BacklogWarnLimiter, InboundInvokeChannels } from './backlog-warnings'
import type { ClientEvents } from './client-events'
import type { DeviceLinkClientOptions, DeviceLinkLogger, DeviceLinkTiming } from './client-types'
import type { ConnectionHealth } from './connection-health'
import type { DirectDiagnostics } from './direct-diagnostics'
import type { DirectFrames } from './direct-frames'
import type { DirectNegotiation } from './direct-negotiation'
import type { DirectPaths } from './direct-paths'
import type { DirectShares } from './direct-shares'
import type { FrameDispatch } from './frame-dispatch'
import type { FrameWriter } from './frame-writer'
import type { GapRepair } from './gap-repair'
import type { Heartbeat } from './heartbeat'
import type { InvokeScheduler } from './invoke-scheduler'
import type { InvokeTransfers } from './invoke-transfers'
import type { Invokes } from './invokes'
import type { LegacyInbound } from './legacy-inbound'
import type { LinkCapabilities } from './link-capabilities'
import type { LinkConfirmations } from './link-confirmations'
import type { Links } from './links'
import type { SessionMessageReuse } from './message-body-reuse'
import type { NetworkProbe } from './network-probe'
import type { PeerNotices } from './peer-notices'
import type { PeerTransports } from './peer-transports'
import type { PresenceUpdates } from './presence-updates'
import type { ReceivePipeline } from './receive-pipeline'
import type { ReceiveStreams } from './receive-streams'
import type { RelayChallenges } from './relay-challenges'
import type { RelayConnection } from './relay-connection'
import type { RelayWriter } from './relay-writer'
import type { Requests } from './requests'
import type { RetryExhaustion } from './retry-exhaustion'
import type { RetryPasses } from './retry-passes'
import type { RouteHistory } from './route-history'
import type { SendStreams } from './send-streams'
import type { StallDiagnostics } from './stall-diagnostics'
import type { TransportDiagnostics } from './transport-diagnostics'

/**
 * The collaborators of one connection, each with one concern. They know each other only through this record, so a test
 * can give one of them stand-ins for the rest.
 */
export interface ClientParts {
  options: DeviceLinkClientOptions
  timing: DeviceLinkTiming
  clock: Clock
  random: () => number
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
  directFrames: DirectFrames
  negotiation: DirectNegotiation
  shares: DirectShares

  // What the log learns
  diagnostics: TransportDiagnostics
  stalls: StallDiagnostics
  directDiagnostics: DirectDiagnostics
  backlog: Record<BacklogLevel, BacklogWarnLimiter>
  inboundChannels: InboundInvokeChannels
}
