import type { UnifiedModelEntry } from 'model-providers/unified-entries'
import type { AgentKind } from 'tamber-shared/agent-kind'
import type { FastMode } from 'tamber-shared/channels'
import type { ModelMemory } from '../choices/model-memory'

/** What a row of the picker would run. */
export interface MobileModelConfig {
  providerId: string
  /** As the chosen agent names the model. */
  modelId: string
  agent: AgentKind
  /** Empty when the model takes none. */
  effort: string
  fast: FastMode
}
export interface MobileModelFavorite extends MobileModelConfig {
  uid: string
}

interface ConfigWishes {
  favorite?: MobileModelFavorite
  /** What is in force, for the row that it belongs to. */
  live?: Pick<MobileModelConfig, 'agent' | 'effort' | 'fast'>
  /** The task's agent: models that are not another agent's own stay with it. */
  pinned?: AgentKind
  /** The agent that the user once chose for this model. */
  override?: AgentKind
  memory?: Pick<ModelMemory, 'getEffort' | 'getFast'>
  fastCapable: (agent: AgentKind) => boolean
}

export const sameConfiguration = (a: MobileModelConfig, b: MobileModelConfig): boolean =>
  a.providerId === b.providerId &&
  a.modelId === b.modelId &&
  a.agent === b.agent &&
  a.effort === b.effort &&
  a.fast === b.fast

export function resolveMobileModelConfig(entry: UnifiedModelEntry, wishes: ConfigWishes): MobileModelConfig {
  const { favorite, live, override, memory, fastCapable } = wishes
  const isOwn = entry.nativeAgent === null || entry.nativeAgent === wishes.pinned
  const ordered = favorite ? [favorite.agent] : [live?.agent, override, isOwn ? wishes.pinned : undefined]
  const agent = ordered.find((wanted) => wanted && entry.candidates.includes(wanted)) ?? entry.recommended
  return withAgent(entry, agent, {
    effort: favorite?.effort ?? live?.effort,
    fast: favorite?.fast ?? live?.fast,
    memory,
    fastCapable,
  })
}

interface DetailWishes extends Pick<ConfigWishes, 'memory' | 'fastCapable'> {
  effort?: string
  fast?: FastMode
}

/** The model as an agent of the entry would run it, with as much of the wanted effort and speed as that agent offers. */
export function withAgent(entry: UnifiedModelEntry, agent: AgentKind, wishes: DetailWishes): MobileModelConfig {
  const { providerId } = entry
  const capability = entry.capabilities[agent]
  const modelId = capability?.wireModelId ?? entry.modelId
  const efforts = capability?.efforts ?? []
  const effort = wishes.effort ?? wishes.memory?.getEffort(agent, providerId, modelId)
  const fast = wishes.fast ?? wishes.memory?.getFast(agent, providerId, modelId) ?? false
  const offersSpeed =
    capability?.supportsFastMode &&
    wishes.fastCapable(agent) &&
    (fast !== 'ultrafast' || capability.supportsUltrafastMode)
  return {
    providerId,
    modelId,
    agent,
    effort: effort && efforts.includes(effort) ? effort : defaultEffortOf(entry, agent),
    fast: offersSpeed ? fast : false,
  }
}

export function defaultEffortOf(entry: UnifiedModelEntry, agent: AgentKind): string {
  const capability = entry.capabilities[agent]
  return capability?.defaultEffort ?? capability?.efforts[0] ?? ''
}
