import { DirectLinkNegotiator } from 'tamber-shared/direct-link/negotiator'
import type { DirectRuntime } from 'tamber-shared/direct-link/types'
import { RELAY_SOCKET_PATH } from 'tamber-shared/protocol'
import { RELAY_AUTHORIZATION_SCHEME } from 'tamber-shared/relay-auth'
import { getActiveSelfHostedRelay } from '@/auth/self-hosted-relay'
import { DEVICE_LINK_API_BASE_URL, getOfficialDeviceLinkApiBaseUrl } from '@/auth/session-realm'
import type { Clock } from '@/lib/clock'
import { log } from '@/lib/log'
import type { DeviceLinkClientOptions } from '../../client/client-types'
import type { CrossAccountConfig, LegacyConfig } from '../../client/routed-client'
import { currentSelfHostedRelayFrameAuth } from '../../client/self-hosted/relay-frame-auth'
import { mobileSkeinTransportProof } from '../../skein/identity/transport-proof'
import { isMobileSkeinActive, mobileSkeinAllowsLegacy } from '../../skein/skein-preferences'
import {
  mobileSkeinPrefersPrimary,
  mobileSkeinShouldProbeLegacyPeer,
  mobileSkeinShouldUseLegacyPeer,
} from '../../skein/skein-runtime'
import { jankMetricsEnabled, recordInvokeTransfer } from '../metering/jank-metrics'
import { resultTransferCodec } from '../packing/result-transfer'
import type { ClientRoute } from './client-route'

const line = (level: 'debug' | 'info' | 'warn') => (message: string, details?: unknown) =>
  log(level, 'device-link', message, details === undefined ? undefined : { details })
const logger = { debug: line('debug'), info: line('info'), warn: line('warn'), error: line('warn') }

const relaySocketUrl = (baseUrl: string) => baseUrl.replace(/^http/, 'ws') + RELAY_SOCKET_PATH

/** How this phone's client of the account connects and presents itself. */
export function buildClientOptions(
  route: ClientRoute,
  {
    deviceName,
    appVersion,
    clock,
    directRuntime,
  }: { deviceName: string; appVersion: string; clock: Clock; directRuntime?: DirectRuntime },
): DeviceLinkClientOptions {
  return {
    getWsUrl: () => relaySocketUrl(DEVICE_LINK_API_BASE_URL),
    getToken: route.getMainToken,
    createWebSocket: route.openMainSocket,
    authorizationScheme: () => (getActiveSelfHostedRelay()?.credential ? RELAY_AUTHORIZATION_SCHEME : 'Bearer'),
    // The peer network proves by itself who speaks; only on a relay's socket must each frame.
    frameAuth: () => (route.runsOverPeerNetwork() ? null : currentSelfHostedRelayFrameAuth()),
    // The browser run says "android" too: a phone is never offered as a computer.
    getHello: () => ({
      deviceName,
      platform: 'android',
      appVersion,
      remoteControlEnabled: false,
      busy: false,
      capabilities: [],
    }),
    transportAttestation: mobileSkeinTransportProof,
    transferCodec: resultTransferCodec,
    invokeMetrics: { enabled: jankMetricsEnabled, record: recordInvokeTransfer },
    ...(directRuntime && {
      directRuntime,
      // Connections of the peer network find a direct way themselves.
      directRuntimeEnabled: () => !route.runsOverPeerNetwork(),
      createDirectNegotiator: (deps) => new DirectLinkNegotiator(deps, clock),
      retainDirectPathsOnRelayLoss: true,
    }),
    peerFailurePolicy: 'isolate-peer',
    logger,
    clock,
  }
}

/** What others share stays with the service while a relay of the user's own carries everything else. */
export function buildServiceConnection(
  route: ClientRoute,
  { getHello, transferCodec, invokeMetrics, peerFailurePolicy, logger, clock }: DeviceLinkClientOptions,
): CrossAccountConfig | undefined {
  if (!getActiveSelfHostedRelay()) return undefined
  return {
    active: () => true,
    options: {
      getWsUrl: () => relaySocketUrl(getOfficialDeviceLinkApiBaseUrl()),
      getToken: route.getServiceToken,
      createWebSocket: route.openSeparateSocket,
      ...{ getHello, transferCodec, invokeMetrics, peerFailurePolicy, logger, clock },
    },
  }
}

/** Computers that know only the plain relay stay in reach beside the peer network, unless the user forbids it. */
export function buildLegacyConnection(
  route: ClientRoute,
  {
    getWsUrl,
    authorizationScheme,
    getHello,
    transferCodec,
    invokeMetrics,
    peerFailurePolicy,
    logger,
    clock,
  }: DeviceLinkClientOptions,
): LegacyConfig {
  return {
    active: () => isMobileSkeinActive() && mobileSkeinAllowsLegacy(),
    useForPeer: mobileSkeinShouldUseLegacyPeer,
    probeForPeer: mobileSkeinShouldProbeLegacyPeer,
    prefersPrimary: mobileSkeinPrefersPrimary,
    options: {
      getToken: route.getRelayToken,
      createWebSocket: route.openSeparateSocket,
      frameAuth: currentSelfHostedRelayFrameAuth,
      ...{ getWsUrl, authorizationScheme, getHello, transferCodec, invokeMetrics, peerFailurePolicy, logger, clock },
    },
  }
}
