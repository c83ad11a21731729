import { type AgentKind, agentKindForSession } from 'tamber-shared/agent-kind'
import {
  type KnownCapabilities,
  useAgentCapabilities as useCapabilitiesOn,
} from '@/models/catalog/use-agent-capabilities'
import { useSessionScreen } from '../session-screen-context'

/** What the session's agent offers on its computer. */
export function useSessionCapabilities(): KnownCapabilities {
  const { session } = useSessionScreen()
  return useAgentCapabilities(session && agentKindForSession(session.agentKind))
}

/** What an agent offers on the session's computer. */
export const useAgentCapabilities = (kind: AgentKind | null): KnownCapabilities =>
  useCapabilitiesOn(useSessionScreen().place.deviceId, kind)
