import { agentKindForSession } from 'tamber-shared/agent-kind'
import { getCachedDeviceProviders } from '@/device-link/provider/device-providers'
import { buildAgentCapabilitiesCacheKey, getCachedAgentCapabilities } from '../catalog/agent-capabilities-cache'
import { useDeviceProviders } from './use-device-providers'

/** What the users of a computer call a model of which only the id is known: by its providers, else by its agent. */
export function modelNameOf(deviceId: string, agent: unknown, modelId: string): string {
  const kind = agentKindForSession(agent)
  const providers = getCachedDeviceProviders(deviceId)?.providers ?? []
  const listed = providers.flatMap(({ models }) => models[kind] ?? []).find(({ id }) => id === modelId)
  const offered = getCachedAgentCapabilities(buildAgentCapabilitiesCacheKey(deviceId, kind))?.availableModels
  return listed?.name || offered?.find(({ id }) => id === modelId)?.label || modelId
}

/** The same for what stays on screen: drawn again once the computer has told of its providers. */
export function useModelName(deviceId: string): (agent: unknown, modelId: string) => string {
  useDeviceProviders(deviceId)
  return (agent, modelId) => modelNameOf(deviceId, agent, modelId)
}
