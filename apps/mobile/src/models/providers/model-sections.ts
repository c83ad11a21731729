import type { AgentKind } from 'tamber-shared/agent-kind'
import type { ProviderModel, ProviderRecord } from 'tamber-shared/records'
import { type MobileModelOption, readModelOption } from '../catalog/agent-capabilities'

export interface ProviderSection {
  provider: ProviderRecord
  models: MobileModelOption[]
}
interface SectionsInput {
  providers: readonly ProviderRecord[]
  agentKind: AgentKind
  /** What the task works with now: it is listed whatever else holds. */
  selectedModelId: string
  selectedProviderId: string | null
  /** By agent, provider and model; what is missing goes by the model's own default. */
  visibilityOverrides?: Record<string, boolean>
}

const CHAT_MODES: readonly unknown[] = [undefined, 'chat', 'responses']

/** The models that an agent can go on with, by who delivers them, and who delivers the present one. */
export function buildMobileModelSections(input: SectionsInput): {
  sections: ProviderSection[]
  activeSourceId: string | null
} {
  const { agentKind, selectedModelId, selectedProviderId, visibilityOverrides } = input
  const modelsOf = ({ models }: ProviderRecord) =>
    (models[agentKind] ?? []).filter(({ mode }) => CHAT_MODES.includes(mode))
  const connected = input.providers.filter(({ connected, agents }) => connected && agents.includes(agentKind))
  const sources = connected.filter((provider) => modelsOf(provider).some(({ id }) => id === selectedModelId))
  const activeSourceId = selectedProviderId
    ? (sources.find(({ id }) => id === selectedProviderId)?.id ?? null)
    : defaultSourceId(sources, agentKind)

  const isOffered = ({ id, suspended }: ProviderRecord, model: ProviderModel) => {
    if (id === activeSourceId && model.id === selectedModelId) return true
    const override = visibilityOverrides?.[`${agentKind}:${id}:${model.id}`]
    const isVisible = override ?? (!visibilityOverrides || model.defaultEnabled !== false)
    const isUsable = !model.disabled && model.status !== 'retired' && model.availability !== 'requires_payment'
    return isVisible && isUsable && !suspended
  }
  const sections = connected.flatMap((provider) => {
    const models = modelsOf(provider)
      .filter((model) => isOffered(provider, model))
      .flatMap((model) => readModelOption({ ...model, displayName: model.name }) ?? [])
    return models.length > 0 ? [{ provider, models }] : []
  })
  return { sections, activeSourceId }
}

/** Who delivers a model of which only the name is known. */
function defaultSourceId(sources: readonly ProviderRecord[], agentKind: AgentKind): string | null {
  const preferred = agentKind === 'codex' ? ['openai', 'zq'] : ['zq']
  const ids = sources.map(({ id }) => id)
  return preferred.find((id) => ids.includes(id)) ?? ids[0] ?? null
}
