/*
 * Chooses a reasoning effort from competing wishes and from the list that a model offers. Most
 * resolvers share one pattern: they put the wishes in order of priority, take the first that is on
 * offer, and otherwise fall back to the first listed effort or a given value. Clamping and the
 * search for the lowest effort compare by rank instead, and rank is the position in the
 * vocabulary, so reordering that list changes their results. The functions keep no state.
 */
import { MODEL_ACCESS_EFFORTS } from './vocabulary.ts'

export const EFFORT_VALUES = MODEL_ACCESS_EFFORTS

type Maybe = string | null | undefined

/** Efforts that nobody here has heard of stand above all others. */
export function effortRank(effort: string): number {
  const rank = (EFFORT_VALUES as readonly string[]).indexOf(effort)
  return rank < 0 ? EFFORT_VALUES.length : rank
}

/**
 * Empty, null and undefined wishes never count as offered, which lets callers put them in a list
 * unfiltered.
 */
const offeredBy =
  (efforts: readonly string[]) =>
  (effort: Maybe): effort is string =>
    !!effort && efforts.includes(effort)

/**
 * Of equal ranks the earlier entry stays, which matters for unknown efforts, as they all share one
 * rank. An empty list gives null.
 */
export function lowestEffort(efforts: readonly string[]): string | null {
  return efforts.reduce<string | null>(
    (lowest, effort) => (lowest === null || effortRank(effort) < effortRank(lowest) ? effort : lowest),
    null,
  )
}

interface EffortDefaults {
  defaultEffort?: string | null
  perAgent?: Record<string, { defaultEffort?: string | null }>
}

/**
 * A default on the model itself wins, even when it is null. Otherwise the agents are asked, and
 * undefined means that none of them states anything.
 */
export function modelDefaultEffort({ defaultEffort, perAgent }: EffortDefaults): string | null | undefined {
  if (defaultEffort !== undefined) return defaultEffort
  const stated = Object.values(perAgent ?? {}).flatMap((agent) =>
    agent.defaultEffort === undefined ? [] : [agent.defaultEffort],
  )
  const distinct = [...new Set(stated)]
  // One shared answer is returned as it is, null included. When answers differ, nulls drop out and
  // the lowest remains: null and "high" give "high", "high" and "low" give "low".
  return distinct.length < 2 ? distinct[0] : lowestEffort(distinct.filter((effort) => effort !== null))
}

/**
 * Order of preference, not of strength: a model offering "low" and "high" defaults to "high". A
 * list with none of these words falls back to its first entry.
 */
const DEFAULT_PREFERENCES = ['medium', 'high', 'low', 'xhigh', 'max', 'minimal', 'ultra']

export const defaultEffortForCapabilities = (efforts: readonly string[]): string | null =>
  DEFAULT_PREFERENCES.find((effort) => efforts.includes(effort)) ?? efforts[0] ?? null

/** The strongest effort on offer that asks for no more than the wanted one, else the weakest there is. */
export function clampEffortToSupported<T extends Maybe>(effort: T, efforts?: readonly string[]): T | string {
  // Without a wish or a list there is nothing to fit, so the effort passes through unchanged.
  if (!effort || !efforts?.length || efforts.includes(effort)) return effort
  const wanted = effortRank(effort)
  const closest = efforts
    .filter((offered) => effortRank(offered) <= wanted)
    .reduce<string | null>(
      (best, offered) => (best === null || effortRank(offered) > effortRank(best) ? offered : best),
      null,
    )
  // Reached with no match when every offer outranks the wish, as with "minimal" against "medium"
  // and "high", which gives "medium". The list is not empty here, so the cast holds.
  return closest ?? (lowestEffort(efforts) as string)
}

const NEIGHBOURS: Record<string, readonly string[]> = {
  minimal: ['low'],
  ultra: ['max', 'xhigh'],
  max: ['xhigh'],
  xhigh: ['max'],
}

/**
 * The own-property test keeps an effort named like an inherited object member from yielding a
 * function instead of a list.
 */
export const nearestSupportedEffort = (effort: string, efforts: readonly string[]): string | null =>
  [effort, ...(Object.hasOwn(NEIGHBOURS, effort) ? (NEIGHBOURS[effort] ?? []) : [])].find(offeredBy(efforts)) ?? null

export interface EffortWishes {
  efforts: readonly string[]
  defaultEffort?: Maybe
  /** In use before the pick. */
  activeEffort?: Maybe
  preferred?: Maybe
  /** Remembered for this provider and model. */
  providerEffort?: Maybe
  rememberedEffort?: Maybe
}

export function resolveEffort(wishes: EffortWishes): string {
  const { efforts, preferred, providerEffort, rememberedEffort, activeEffort, defaultEffort } = wishes
  // The order is the priority. A wish that isn't on offer is skipped, not clamped to a near one.
  const ordered = [preferred, providerEffort, rememberedEffort, activeEffort, defaultEffort]
  return ordered.find(offeredBy(efforts)) ?? efforts[0] ?? 'low'
}

export function resolveRequestedEffort({ requested, ...wishes }: EffortWishes & { requested?: Maybe }): string {
  const { efforts } = wishes
  // A model that lists no efforts can't contradict the request, so the request is taken as it
  // stands.
  return requested && (efforts.length === 0 || efforts.includes(requested)) ? requested : resolveEffort(wishes)
}

/** The same model from another provider: what was in use before is not carried over. */
export function resolveProviderSwitchEffort<T extends Maybe>({
  efforts,
  preferred,
  providerEffort,
  defaultEffort,
  fallbackEffort,
}: Omit<EffortWishes, 'activeEffort' | 'rememberedEffort'> & { fallbackEffort: T }): T | string {
  return [preferred, providerEffort, defaultEffort].find(offeredBy(efforts)) ?? efforts[0] ?? fallbackEffort
}

export const resolveRemoteSwitchEffort = <T>({
  efforts,
  requested,
  currentEffort,
}: {
  efforts: readonly string[]
  requested: T
  currentEffort: T
}): T => (efforts.length > 0 ? requested : currentEffort)

/**
 * An empty string becomes undefined, but an empty intent still keeps the fallback from being used.
 */
export const resolveIntentReselectEffort = (intentEffort: unknown, fallback?: Maybe): string | undefined =>
  (typeof intentEffort === 'string' ? intentEffort : fallback) || undefined

/**
 * The effort and the fast mode are settled together, so neither can outlast a switch to a model
 * that lacks it.
 */
export const composeAtomicModelSelection = <T, F>({
  efforts,
  effort,
  fastSupported,
  requestedFast,
}: {
  efforts: readonly string[]
  effort: T
  fastSupported: boolean
  requestedFast: F
}): { effort: T | null; fastMode: F | false } => ({
  effort: efforts.length === 0 ? null : effort,
  fastMode: fastSupported && requestedFast,
})

export function reconcileInvocationEffort<T>({
  requested,
  model,
  overrides,
  modelId,
  noEffortFallback,
  noEffortsBehavior = 'fallback-only',
}: {
  requested?: Maybe
  model?: { efforts: readonly string[]; defaultEffort?: string | null }
  overrides?: Readonly<Record<string, string>>
  modelId?: string
  noEffortFallback: T
  noEffortsBehavior?: 'fallback-only' | 'requested-first' | 'override-first'
}): string | T {
  const override =
    overrides && modelId !== undefined && Object.hasOwn(overrides, modelId) ? overrides[modelId] : undefined
  if (model?.efforts.length) {
    // With efforts listed, the request comes before the override, and both before the default. The
    // fallback value plays no part in this branch.
    const wishes = [requested, override, model.defaultEffort]
    return wishes.find(offeredBy(model.efforts)) ?? (model.efforts[0] as string)
  }
  // Without listed efforts nothing can be checked, so the caller's chosen behaviour says whether
  // an unchecked wish may pass.
  if (noEffortsBehavior === 'requested-first' && requested) return requested
  if (noEffortsBehavior === 'override-first' && override) return override
  return noEffortFallback
}
