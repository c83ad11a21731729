/*
 * Puts together the one object from which the rows of the picker are worked out: selection,
 * engines, model memories, abilities of the host's agents, key status and pricing. Its identity is
 * the signal to work the rows out again, so each input is either stable or reduced to something
 * comparable. The returned remember function feeds back into it: it stores configs under row keys,
 * which makes a new context.
 */
import { useEffect, useMemo, useState } from 'react'
import type { AgentKind } from 'tamber-shared/agent-kind'
import { type KnownCapabilities, useAgentCapabilities } from '../catalog/use-agent-capabilities'
import type { ModelMemory } from '../choices/model-memory'
import {
  hydrateRemoteAgentModelMemory,
  remoteAgentModelMemoryFor,
  useRemoteAgentModelMemoryVersion,
} from '../choices/remote-agent-model-memory'
import type { ChosenEngines } from '../favorites/chosen-engines'
import { useDeviceApiKeyStatus, useDeviceModelPricing } from '../providers/use-device-model-meta'
import type { MobileModelConfig } from '../unified/model-config'
import type { ModelSelection } from '../unified/picker-types'
import type { RowContext } from '../unified/rows'
import type { ModelPickerProps } from './picker-props'

/** What the agents of the computer can do. One that has not answered yet is given the benefit of the doubt. */
function useHostAgents(deviceId: string, agents: readonly AgentKind[]) {
  // Hooks must run in the same order on each render, so all three agents are asked about and those
  // not in the list are passed as null.
  const asked = (agent: AgentKind) => (agents.includes(agent) ? agent : null)
  const claude = useAgentCapabilities(deviceId, asked('claude-code'))
  const codex = useAgentCapabilities(deviceId, asked('codex'))
  const pi = useAgentCapabilities(deviceId, asked('pi'))
  // With no answer and no error, both come out true. With an error and no capabilities, isUsable
  // turns false while hasFastMode stays true.
  const faceOf = ({ capabilities, error }: KnownCapabilities) => ({
    hasFastMode: capabilities?.hasFastMode ?? true,
    isUsable: capabilities !== null || error === null,
  })
  // The rows are worked out again only for an answer that says something new.
  const text = JSON.stringify({ 'claude-code': faceOf(claude), codex: faceOf(codex), pi: faceOf(pi) })
  return useMemo(() => {
    const known = JSON.parse(text) as Record<AgentKind, ReturnType<typeof faceOf>>
    return {
      fastCapable: (agent: AgentKind) => known[agent].hasFastMode,
      isUsable: (agent: AgentKind) => known[agent].isUsable,
    }
  }, [text])
}

/** All that decides what the rows would run. It changes only when a row may change. */
export function useRowContext(props: ModelPickerProps, selection: ModelSelection | null, engines: ChosenEngines) {
  const { deviceId, agents, existingSessionRoute: isSession = false, modelMemory } = props
  const hostAgents = useHostAgents(deviceId, agents)
  const apiKeyStatus = useDeviceApiKeyStatus(deviceId)
  const pricing = useDeviceModelPricing(deviceId)
  // The memo below does not read this value. It is listed there so that a change in the remote
  // memories makes a new context.
  const memoryVersion = useRemoteAgentModelMemoryVersion()
  // Runs when the picker becomes visible; nothing waits for it.
  useEffect(() => {
    if (props.visible) void hydrateRemoteAgentModelMemory()
  }, [props.visible])
  const [remembered, setRemembered] = useState<ReadonlyMap<string, MobileModelConfig>>(new Map())
  // biome-ignore lint/correctness/useExhaustiveDependencies: rows read the memories anew when these changed
  const context = useMemo((): RowContext => {
    // A null place is the host, which uses the memory handed in by the caller.
    const memoryOf = (place: string | null): ModelMemory | undefined =>
      place === null ? modelMemory : remoteAgentModelMemoryFor(place)
    return { selection, isSession, engines, memoryOf, remembered, ...hostAgents, apiKeyStatus, pricing }
  }, [selection, isSession, engines, modelMemory, memoryVersion, remembered, hostAgents, apiKeyStatus, pricing])
  const remember = (keys: readonly string[], config: MobileModelConfig | null) =>
    setRemembered((known) => {
      // React compares state by identity, so the map is copied; changing the known one in place
      // would redraw nothing.
      const next = new Map(known)
      for (const key of keys) {
        // A null config makes the keys forgotten.
        if (config) next.set(key, config)
        else next.delete(key)
      }
      return next
    })
  return { context, remember }
}
