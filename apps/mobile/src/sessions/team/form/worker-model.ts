import {
  chatEligibleSourcesForModel,
  getModel,
  nativeDefaultSourceId,
  type RegistryProvider,
} from 'model-providers/provider-registry'
import type { MobileAgentCapabilities } from '@/device-link/provider/catalogs/agent-capabilities'
import { type BrumeWorkerForm, type BrumeWorkerModelChoice, brumeWorkerAgentElsewhere } from '../actions/worker-fields'

/** What a model can do, as an agent or a provider says it. */
interface Offer {
  efforts?: readonly string[]
  defaultEffort?: string | null
  supportsFastMode?: boolean
  supportsUltrafastMode?: boolean
}

/** Effort and speed as they were chosen, where the model has them. */
function fitted(choice: BrumeWorkerModelChoice, offer: Offer): BrumeWorkerModelChoice {
  const { efforts, defaultEffort, supportsFastMode, supportsUltrafastMode } = offer
  const isKnown = !efforts || (choice.effort !== null && efforts.includes(choice.effort))
  const canHurry = supportsFastMode && (choice.fast !== 'ultrafast' || supportsUltrafastMode)
  return {
    ...choice,
    effort: isKnown ? choice.effort : efforts.length > 0 ? (defaultEffort ?? efforts[0] ?? null) : null,
    fast: canHurry ? choice.fast : false,
  }
}

/** The remembered model as the agent can run it now; null when it no longer can. */
export function convergeBrumeWorkerModel(
  choice: BrumeWorkerModelChoice | null,
  capabilities: MobileAgentCapabilities | null,
): BrumeWorkerModelChoice | null {
  if (!choice || !capabilities) return choice
  const model = capabilities.availableModels.find(({ id }) => id === choice.id)
  if (!model) return null
  if (choice.providerId) return choice
  return fitted(choice, { ...model, supportsFastMode: model.supportsFastMode && capabilities.hasFastMode })
}

/** A remembered provider that no longer has the model makes room for the usual one; one chosen by hand stands. */
export function narrowBrumeWorkerProvider(
  form: BrumeWorkerForm,
  providers: readonly RegistryProvider[] | null,
): BrumeWorkerForm {
  const { model, agent } = form
  if (!model || !providers || brumeWorkerAgentElsewhere(form)) return form
  const eligible = chatEligibleSourcesForModel(providers, model.id, agent)
  const kept = eligible.find(({ id }) => id === model.providerId)
  if (form.modelSelectionExplicit && model.providerId && !kept) return form
  const usual = nativeDefaultSourceId(eligible, agent)
  const serving = kept ?? eligible.find(({ id }) => id === usual)
  const offer = serving && getModel(serving, model.id, agent)
  const choice = { ...model, providerId: kept?.id ?? null }
  return { ...form, model: offer ? fitted(choice, offer) : choice }
}
