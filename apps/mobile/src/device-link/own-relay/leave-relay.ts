import { RELAY_AUTHORIZATION_SCHEME } from 'tamber-shared/relay-auth'
import type { SelfHostedRelay } from '@/auth/self-hosted-relay'
import { createRelayJoinFetch } from './relay-join-fetch'
import type { RelayConfiguration } from './relay-records'

const TIMEOUT_MS = 5_000

/** The relay need not hear of it: whoever runs it can remove the phone as well. */
export function leaveRelay({ baseUrl, deviceId }: RelayConfiguration, route: SelfHostedRelay | null): void {
  if (!route?.credential) return
  const headers = { Authorization: `${RELAY_AUTHORIZATION_SCHEME} ${route.credential}` }
  const url = `${baseUrl}/api/device-link/devices/${encodeURIComponent(deviceId)}`
  createRelayJoinFetch(TIMEOUT_MS)(url, { method: 'DELETE', headers }).catch(() => undefined)
}
