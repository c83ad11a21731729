import type { RegistryProvider } from 'model-providers/provider-registry'
import { createProviderShareApi } from 'tamber-shared/sharing/provider-share-api'
import type { ReceivedProviderShare } from 'tamber-shared/sharing/provider-share-records'
import { parseRemoteAgentCaps, type RemoteAgentCaps } from 'tamber-shared/sharing/remote-agent-host'

/** Absent on a computer to which nobody can lend anything. */
export interface HostProviderShares {
  ask(path: string, request: { method: 'GET' | 'POST'; body?: object }): Promise<unknown>
  /** The computer that lends; null while it is away. */
  lender(deviceId: string): { capabilities: unknown; providers: readonly RegistryProvider[] } | null
}
interface ReceivedShare {
  share: ReceivedProviderShare
  capabilities: RemoteAgentCaps | null
  providers: readonly RegistryProvider[]
}

/** What a lending computer offers to run. */
export const LENDER_CAPABILITIES = {
  version: 1,
  agents: [{ kind: 'pi', available: true }],
  ...{ maxRuns: 4, uploadChunkBytes: 65_536, maxPayloadBytes: 1_048_576, directGuestExecution: true },
}

/** Providers that others lend to the owner of this computer. */
export class ReceivedShares {
  private readonly shares: HostProviderShares | undefined
  private received: ReceivedShare[] = []

  constructor(shares: HostProviderShares | undefined) {
    this.shares = shares
  }

  /** True when something is other than before. */
  async refresh(): Promise<boolean> {
    const { shares } = this
    if (!shares) return false
    const api = createProviderShareApi({
      captureScope: () => ({ isCurrent: () => true }),
      request: (path, { method, body }) => shares.ask(path, { method, ...(body && { body }) }),
    })
    const before = JSON.stringify(this.received)
    const list = await api.listReceived()
    this.received = list.map((share) => {
      const lender = shares.lender(share.hostDeviceId)
      return {
        share,
        capabilities: lender && readCapabilities(lender.capabilities),
        providers: lender?.providers.filter(({ id }) => id === share.providerId) ?? [],
      }
    })
    return JSON.stringify(this.received) !== before
  }

  /** As phones read them: they take a device's id for its name here. */
  catalogs(): object[] {
    return this.received.map(({ share, providers }) => {
      const { shareId, memberId, providerId, providerLabel, hostDeviceId, owner, status, hostOnline } = share
      return {
        ...{ agentDeviceId: `share:${shareId}`, shareId, providerId, providerLabel, deviceName: hostDeviceId },
        ...{ owner, status, hostOnline, catalog: { providers } },
        favoriteSource: { shareId, memberId, providerId, owner: { region: owner.region } },
      }
    })
  }

  /** Where an agent runs that works with a lent provider; null while it can't. */
  placeOf(agentDeviceId: string): { name: string; providers: readonly RegistryProvider[] } | null {
    const found = this.received.find(({ share }) => `share:${share.shareId}` === agentDeviceId)
    if (!found) return null
    const { share, capabilities, providers } = found
    const isThere = share.status === 'active' && share.hostOnline && capabilities?.agents.some((one) => one.available)
    return isThere ? { name: `${share.owner.displayName}'s ${share.providerLabel}`, providers } : null
  }
}

/** A computer that says something odd lends nothing, and costs the other shares nothing. */
function readCapabilities(value: unknown): RemoteAgentCaps | null {
  try {
    return parseRemoteAgentCaps(value)
  } catch {
    return null
  }
}
