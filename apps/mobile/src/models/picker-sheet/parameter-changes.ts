import type { UnifiedModelEntry } from 'model-providers/unified-entries'
import type { AgentKind } from 'tamber-shared/agent-kind'
import type { ModelMemory } from '../choices/model-memory'
import { modelKey } from '../unified/entries'
import { defaultEffortOf, type MobileModelConfig, sameConfiguration } from '../unified/model-config'
import type { UnifiedPickerRow } from '../unified/picker-types'

/** A key of `models.unified`. */
export type ChangeNotice = 'restoredHint' | 'originalFavoriteKept' | 'parametersSaved'

export interface ParameterChange {
  row: UnifiedPickerRow
  config: MobileModelConfig
  /** Back to what the model comes with. */
  reset?: boolean
  /** What is in force, and where the row says the same. */
  live: MobileModelConfig | null
  /** The row said exactly what a favorite says. */
  wasFavorite: boolean
}

export interface ChangePorts {
  /** Puts it in force; false when the user or the computer of the task says no. */
  apply: (row: UnifiedPickerRow, config: MobileModelConfig) => Promise<boolean>
  saveEngine: (key: string, agent: AgentKind | null) => Promise<void>
  memory: ModelMemory | undefined
  agents: readonly AgentKind[]
  /** For rows of other computers, while the sheet is open. */
  remember: (row: UnifiedPickerRow, config: MobileModelConfig | null) => void
}

/**
 * Sets how a model runs. What is in force changes first, and only then is anything remembered: whatever fails, the row
 * and the task say the same afterwards. Null when nothing is worth a word, false when the change was not taken.
 */
export async function changeParameters(
  change: ParameterChange,
  ports: ChangePorts,
): Promise<ChangeNotice | null | false> {
  const { row, config, reset = false, live, wasFavorite } = change
  const isRemote = row.remoteDevice !== undefined
  const isLive = live !== null && (row.selected || (!isRemote && sameConfiguration(row.config, live)))
  if (isLive && !(await ports.apply(row, config))) return false
  if (isRemote) {
    rememberParameters(ports, row.entry, config, reset)
    if (!row.selected || reset) ports.remember(row, reset ? null : config)
    return wasFavorite && !reset ? 'originalFavoriteKept' : null
  }
  try {
    await ports.saveEngine(modelKey(row.entry.providerId, row.entry.modelId), reset ? null : config.agent)
    rememberParameters(ports, row.entry, config, reset)
  } catch (error) {
    if (isLive) await ports.apply(row, live)
    throw error
  }
  return reset ? 'restoredHint' : wasFavorite ? 'originalFavoriteKept' : 'parametersSaved'
}

function rememberParameters(
  { memory, agents }: Pick<ChangePorts, 'memory' | 'agents'>,
  entry: UnifiedModelEntry,
  { agent, modelId, effort, fast }: MobileModelConfig,
  reset: boolean,
): void {
  if (!memory) return
  const { providerId } = entry
  if (!reset) {
    if (effort) memory.setEffort(agent, providerId, modelId, effort)
    memory.setFast(agent, providerId, modelId, fast)
    return
  }
  for (const each of agents) {
    const wireId = entry.capabilities[each]?.wireModelId
    if (wireId === undefined) continue
    const standard = defaultEffortOf(entry, each)
    if (memory.clearEffort) memory.clearEffort(each, providerId, wireId)
    else if (standard) memory.setEffort(each, providerId, wireId, standard)
    if (memory.clearFast) memory.clearFast(each, providerId, wireId)
    else memory.setFast(each, providerId, wireId, false)
  }
}

/** Something is remembered for the model that isn't what it comes with. */
export function hasOwnParameters(
  memory: ModelMemory | undefined,
  entry: UnifiedModelEntry,
  agents: readonly AgentKind[],
): boolean {
  return agents.some((agent) => {
    const wireId = entry.capabilities[agent]?.wireModelId
    if (!memory || wireId === undefined) return false
    const effort = memory.getEffort(agent, entry.providerId, wireId)
    const fast = memory.getFast(agent, entry.providerId, wireId)
    const differs = effort !== undefined && (memory.clearEffort || effort !== defaultEffortOf(entry, agent))
    return Boolean(differs) || (fast !== undefined && (memory.clearFast !== undefined || fast !== false))
  })
}
