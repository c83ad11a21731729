import { AGENT_KINDS, type AgentKind } from 'tamber-shared/agent-kind'
import { DeviceStore } from '@/lib/device-store'
import type { MobileAgentCapabilities } from './agent-capabilities'

const createStore = () => new DeviceStore<MobileAgentCapabilities>('Capabilities read superseded')
/** One store for each agent. A computer is always dropped from all of them, so its generation is the same in each. */
const stores: Record<AgentKind, DeviceStore<MobileAgentCapabilities>> = {
  'claude-code': createStore(),
  codex: createStore(),
  pi: createStore(),
}
const allStores = AGENT_KINDS.map((kind) => stores[kind])

export const buildAgentCapabilitiesCacheKey = (deviceId: string, kind: AgentKind): string => `${deviceId} ${kind}`

export function getCachedAgentCapabilities(cacheKey: string): MobileAgentCapabilities | null {
  const end = cacheKey.lastIndexOf(' ')
  return stores[cacheKey.slice(end + 1) as AgentKind]?.get(cacheKey.slice(0, end)) ?? null
}

/** One read at a time for each computer and agent. Nothing is kept: check the answer, then commit it. */
export function fetchAgentCapabilities<Answer>(
  deviceId: string,
  kind: AgentKind,
  read: () => Promise<Answer>,
): Promise<Answer> {
  return stores[kind].share(deviceId, read)
}

export const getAgentCapabilitiesGeneration = (deviceId: string): number => stores.codex.generation(deviceId)

export const isAgentCapabilitiesGenerationCurrent = (deviceId: string, generation: number): boolean =>
  getAgentCapabilitiesGeneration(deviceId) === generation

/** False, and nothing happens, when the computer was dropped since the generation was noted. */
export function commitAgentCapabilities(
  deviceId: string,
  kind: AgentKind,
  generation: number,
  capabilities: MobileAgentCapabilities,
): boolean {
  if (!isAgentCapabilitiesGenerationCurrent(deviceId, generation)) return false
  stores[kind].set(deviceId, capabilities)
  return true
}

export function subscribeAgentCapabilities(
  deviceId: string,
  kind: AgentKind,
  listener: (capabilities: MobileAgentCapabilities) => void,
): () => void {
  return stores[kind].subscribe(deviceId, () => {
    const capabilities = stores[kind].get(deviceId)
    if (capabilities) listener(capabilities)
  })
}

export function evictAgentCapabilitiesForDevice(deviceId: string): void {
  for (const store of allStores) store.invalidate(deviceId)
}

export function resetAgentCapabilitiesCache(): void {
  for (const deviceId of new Set(allStores.flatMap((store) => store.deviceIds()))) {
    evictAgentCapabilitiesForDevice(deviceId)
  }
}
