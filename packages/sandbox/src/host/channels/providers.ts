/*
 * Tells phones which agents, providers, models and prices there are, and lets them read and change
 * the favorites. The answers are derived from the host's options at each request; the number of
 * resold models is the one thing that this code itself keeps in the store. offerModels changes
 * that number and announces it, and the next listing of the providers takes it up.
 */
import { AGENT_KINDS } from 'tamber-shared/agent-kind'
import { HOST } from 'tamber-shared/channels'
import { MODEL_FAVORITES_APPLY, MODEL_FAVORITES_GET } from 'tamber-shared/model-favorites'
import { changeFavorites, favoritesOf } from '../data/favorites.ts'
import { aggregator, capabilitiesOf, isAgentKind, MODEL_PRICES, providersOf, receivedShares } from '../data/models.ts'
import type { Desktop } from '../desktop.ts'
import { invalidRequest } from '../refusal.ts'
import { type ChannelGroup, serve } from './channel.ts'

/**
 * offerModels writes under this key and the provider list reads it, so both have to use the same
 * one.
 */
const RESOLD_MODELS = 'resold models'

/** The computer's owner signs in to a provider with so many models. */
export function offerModels({ store, push }: Pick<Desktop, 'store' | 'push'>, count: number): void {
  // Stored before the push: the push has an empty payload, so a phone learns the new count by
  // listing the providers again.
  store.setValue(RESOLD_MODELS, count)
  push('tamber:provider:changed', {})
}

/** Which models the computer can use, and which of them its owner likes. */
export const providerChannels: ChannelGroup = (desktop) => {
  const { options, store } = desktop
  return [
    serve(HOST.listAvailableAgents, () => [...AGENT_KINDS]),
    serve(HOST.getCapabilities, ([agentKind]) => {
      // The argument comes from the phone as an unknown value; this check also narrows it to an
      // AgentKind for capabilitiesOf.
      if (!isAgentKind(agentKind)) throw invalidRequest('Unknown agent')
      return capabilitiesOf(agentKind, options)
    }),
    serve(HOST.listProviders, () => {
      const { providers, ...more } = providersOf(options)
      // A count that was never set reads as 0 and adds nothing. With a count of 3, one more
      // provider with three models is put after the computer's own.
      const resold = store.value(RESOLD_MODELS, 0)
      return { ...more, providers: resold > 0 ? [...providers, aggregator(resold)] : providers }
    }),
    serve(HOST.getModelPricing, () => MODEL_PRICES),
    serve(HOST.getApiKeyPresent, () => ({ present: false })),
    serve('tamber:provider-share:received-catalogs', () => ({ shares: receivedShares(options), ready: true })),
    serve(MODEL_FAVORITES_GET, () => favoritesOf(desktop)),
    serve(MODEL_FAVORITES_APPLY, ([change]) => changeFavorites(desktop, change)),
  ]
}
