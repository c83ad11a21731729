/*
 * Turns stored picks of agents on other computers into runtimes that can be offered again. The
 * picks decide which catalogs are asked for, and each pick is then held against its device's
 * catalog; with no picks the catalog lookup is disabled.
 */
import { useMemo } from 'react'
import type { AgentKind } from 'tamber-shared/agent-kind'
import { restoredRemoteAgentUnusable } from '@/models/other-computers/restored-remote-agent'
import { useRemoteAgentCatalogsWithStatus } from '@/models/other-computers/use-remote-agent-catalogs'
import type { RemoteAgentPick } from '../draft/new-session-preferences'
import type { ChosenRuntime } from './choose-runtime'

type Picks = Partial<Record<AgentKind, RemoteAgentPick>>
/**
 * Shared on purpose: a fresh `{}` as the default would be a new `picks` on each render and defeat
 * the memo below.
 */
const NONE: Picks = {}

/** The agents elsewhere that worked for a computer's last tasks, without those that are known to be out of reach. */
export function useRememberedAgents(deviceId: string, picks = NONE) {
  const keepDeviceIds = Object.values(picks).map((pick) => pick.deviceId)
  const { catalogs, settled } = useRemoteAgentCatalogsWithStatus({
    ...{ controlledDeviceId: deviceId, enabled: keepDeviceIds.length > 0, keepDeviceIds, keepOnly: true },
  })
  return useMemo(() => {
    const usable: Partial<Record<AgentKind, ChosenRuntime>> = {}
    for (const { deviceId: agentDeviceId, ...pick } of Object.values(picks)) {
      const catalog = catalogs.find((known) => known.deviceId === agentDeviceId)
      if (!restoredRemoteAgentUnusable({ pick, catalog, settled })) usable[pick.agentKind] = { ...pick, agentDeviceId }
    }
    return usable
  }, [picks, catalogs, settled])
}
