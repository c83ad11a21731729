import { useEffect, useSyncExternalStore } from 'react'
import { AGENT_KINDS, type AgentKind } from 'tamber-shared/agent-kind'
import type { FastMode } from 'tamber-shared/channels'
import { subscribeMobileAuthOwner } from '@/auth/auth-owner'
import type { Push } from '@/device-link/link-features'
import {
  useDeviceConnection,
  useDeviceLinkOperations,
  useIsDeviceWithinReach,
} from '@/device-link/provider/device-link-context'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { sleep } from '@/lib/clock'
import { DeviceStore } from '@/lib/device-store'
import { Listeners } from '@/lib/listeners'
import { asRecord, readFlag, readName, readOneOf, readTrimmed } from '@/lib/read-record'
import { remoteSessionStore } from '../../store/remote-session-store'

/** What a computer starts an agent's new tasks with. */
export interface HostDraftRuntime {
  agentKind: AgentKind
  model: string
  effort: string
  providerId: string | null
}
/** Null: the computer has said that it has none. */
type HostDefaults = Partial<Record<AgentKind, HostDraftRuntime | null>>

/** Kept for the life of the app, so that the next new task begins with them. */
const store = new DeviceStore<HostDefaults>()
subscribeMobileAuthOwner(() => store.clear())

/** The owner has chosen something else at the desk, or another phone has. */
const changes = new Listeners<[deviceId: string, agentKind: AgentKind]>()
export function noteHostDefaultsChanged({ source, data }: Push): void {
  const agentKind = readOneOf(asRecord(data)?.agent, AGENT_KINDS)
  if (agentKind) changes.emit(source, agentKind)
}

const ASKS = 3
const ASK_AGAIN_MS = 1_500
const NOTHING: HostDefaults = {}

export function hostDraftRuntimeFromDefaults(value: unknown, agentKind: AgentKind): HostDraftRuntime | null {
  const answer = asRecord(value)
  const model = readTrimmed(answer?.model)
  const providerId = readName(answer?.providerId)
  // A model that the computer took by itself, from nobody in particular, is no memory.
  if (!answer || !model || (answer.modelChosenByUser === false && !providerId)) return null
  return { agentKind, model, effort: readTrimmed(answer.effort) ?? '', providerId }
}

const remember = (deviceId: string, agentKind: AgentKind, runtime: HostDraftRuntime | null) =>
  store.set(deviceId, { ...store.get(deviceId), [agentKind]: runtime })

const picked = new Set<string>()

/** The user's own pick is what the next task begins with, here and at the computer, whatever was asked before. */
export async function keepHostRuntime(
  deviceId: string,
  transport: MobileTamberTransport,
  { fastMode, ...runtime }: HostDraftRuntime & { fastMode: FastMode },
): Promise<void> {
  const { agentKind: agent, model: modelId, providerId, effort } = runtime
  picked.add(`${deviceId} ${agent}`)
  remember(deviceId, agent, runtime)
  const pref = { agent, modelId, providerId: providerId ?? '', active: true, markModelChoice: true, fast: fastMode }
  await transport.applyNewTamberDraftPref({ ...pref, ...(effort && { effort }) }).catch(() => undefined)
}

/** Reads what a computer remembers for new tasks, of each agent, and whether they get worktrees. */
export function useHostDefaults(deviceId: string, transport: MobileTamberTransport) {
  const { connectionEpoch } = useDeviceConnection(deviceId)
  const isWithinReach = useIsDeviceWithinReach(deviceId)
  const { openLink } = useDeviceLinkOperations()

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new connection asks again
  useEffect(() => {
    if (!deviceId || !isWithinReach) return
    let isLive = true
    const ask = async (agentKind: AgentKind): Promise<void> => {
      picked.delete(`${deviceId} ${agentKind}`)
      const worktrees = remoteSessionStore.getNewTamberWorktreePreference(deviceId).revision
      for (let asked = 1; ; asked++) {
        const answer = await withTransientRemoteRetry(
          async () => {
            await openLink(deviceId)
            return transport.getNewTamberDefaults(agentKind)
          },
          { maxAttempts: 2 },
        ).catch(() => null)
        if (!isLive) return
        if (answer && !answer.settled && asked < ASKS) {
          await sleep(ASK_AGAIN_MS)
          if (!isLive) return
          continue
        }
        const known = store.get(deviceId)?.[agentKind]
        // Some computers never say that they are done: what they said last is better than nothing.
        const counts = answer?.settled || !known
        if (!picked.has(`${deviceId} ${agentKind}`))
          remember(deviceId, agentKind, counts ? hostDraftRuntimeFromDefaults(answer, agentKind) : known)
        const isEnabled = readFlag(asRecord(answer)?.worktreeEnabled)
        const isUnchanged = remoteSessionStore.getNewTamberWorktreePreference(deviceId).revision === worktrees
        if (isEnabled !== null && isUnchanged) remoteSessionStore.setNewTamberWorktreePreference(deviceId, isEnabled)
        return
      }
    }
    for (const agentKind of AGENT_KINDS) void ask(agentKind)
    const unfollow = changes.add((source, agentKind) => {
      if (source === deviceId) void ask(agentKind)
    })
    return () => {
      isLive = false
      unfollow()
    }
  }, [deviceId, isWithinReach, connectionEpoch, transport, openLink])

  return useSyncExternalStore(
    (listener) => store.subscribe(deviceId, listener),
    () => store.get(deviceId) ?? NOTHING,
  )
}
