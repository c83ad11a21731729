import { AGENT_KINDS, agentKindForSession } from 'tamber-shared/agent-kind'
import {
  buildAgentCapabilitiesCacheKey,
  getCachedAgentCapabilities,
} from '@/device-link/provider/catalogs/agent-capabilities-cache'
import { getCachedDeviceProviders } from '@/device-link/provider/device-providers'
import { useDeviceProviders } from './use-device-providers'

/** What the users of a computer call a model of which only the id is known: by its providers, else by its agents. */
export function modelNameOf(deviceId: string, agent: unknown, modelId: string): string {
  const kinds = agent == null ? AGENT_KINDS : [agentKindForSession(agent)]
  const providers = getCachedDeviceProviders(deviceId)?.providers ?? []
  for (const kind of kinds) {
    const listed = providers.flatMap(({ models }) => models[kind] ?? []).find(({ id }) => id === modelId)
    const offered = getCachedAgentCapabilities(buildAgentCapabilitiesCacheKey(deviceId, kind))?.availableModels
    const name = listed?.name || offered?.find(({ id }) => id === modelId)?.label
    if (name) return name
  }
  return modelId
}

/** The same for what stays on screen: drawn again once the computer has told of its providers. */
export function useModelName(deviceId: string): (agent: unknown, modelId: string) => string {
  useDeviceProviders(deviceId)
  return (agent, modelId) => modelNameOf(deviceId, agent, modelId)
}
