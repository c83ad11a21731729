import type { AgentKind } from 'tamber-shared/agent-kind'
import { HOST, type HostCall } from 'tamber-shared/channels'
import { DeviceLinkError } from '@/device-link/client/device-link-error'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'

/** What a change of the team came to: computers may have made it although their answer was lost. */
export type Attempt<Result> =
  { outcome: 'done'; result: Result } | { outcome: 'failed'; error: unknown; wasSent: boolean }

export interface TeamHost {
  reads: Pick<MobileTamberTransport, 'listAvailableAgents' | 'getCapabilities'> & {
    listWorkers(leadSessionId: string): Promise<unknown>
  }
  /** Asks for a change, and knows afterwards whether the question ever left the phone. */
  change<Args extends unknown[], Result>(call: HostCall<Args, Result>, ...args: Args): Promise<Attempt<Result>>
}

export function createTeamHost(deviceId: string, transport: MobileTamberTransport, invoke: DeviceInvoke): TeamHost {
  return {
    reads: {
      listAvailableAgents: transport.listAvailableAgents,
      getCapabilities: (agent: AgentKind) => transport.getCapabilities(agent),
      listWorkers: transport.brume.listWorkers,
    },
    async change<Args extends unknown[], Result>(call: HostCall<Args, Result>, ...args: Args) {
      try {
        return { outcome: 'done', result: await invoke<Result>(deviceId, call.channel, args) }
      } catch (error) {
        // A failure of the road says whether anything was written; any other one is the computer's answer.
        const wasSent = !(error instanceof DeviceLinkError) || error.inFlight === true
        return { outcome: 'failed', error, wasSent }
      }
    },
  }
}

export const { brume: TEAM } = HOST
