import type { AgentKind } from 'tamber-shared/agent-kind'
import { matchesEntry, mobileUnifiedEntries } from '../unified/entries'
import type { RemoteAgentCatalog } from './remote-catalogs'

interface RememberedAgent {
  agentKind: AgentKind
  providerId: string | null
  model: string
}

/** A remembered model of another computer can't be used any more. Nobody is sure of that while lists are on their way. */
export function restoredRemoteAgentUnusable({
  pick,
  catalog,
  settled,
}: {
  pick: RememberedAgent
  catalog?: RemoteAgentCatalog
  settled: boolean
}): boolean {
  if (!catalog) return settled
  if (catalog.status === 'loading') return false
  if (catalog.status === 'error' || catalog.offline) return true
  const { providers, modelVisibilityOverrides: visibilityOverrides } = catalog
  return !mobileUnifiedEntries({ providers, agents: [pick.agentKind], visibilityOverrides }).some(
    (entry) => (pick.providerId === null || entry.providerId === pick.providerId) && matchesEntry(entry, pick.model),
  )
}
