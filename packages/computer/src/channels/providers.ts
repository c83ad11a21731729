/*
 * Answers what agents, providers, prices and received catalogs there are, and reads or changes the
 * favourite models. Nearly all of it is passed on to models or to the favourites functions, with
 * no state kept here. Received catalogs are awaited before ready is reported.
 */
import { AGENT_KINDS } from 'tamber-shared/agent-kind'
import { HOST } from 'tamber-shared/channels'
import { MODEL_FAVORITES_APPLY, MODEL_FAVORITES_GET } from 'tamber-shared/model-favorites'
import { changeFavorites, favoritesOf } from '../data/favorites.ts'
import { isAgentKind } from '../models/agent-names.ts'
import { invalidRequest } from '../refusal.ts'
import { type ChannelGroup, serve } from './channel.ts'

/** Which models the computer can use, and which of them its owner likes. */
export const providerChannels: ChannelGroup = (desktop) => {
  const { models } = desktop
  return [
    serve(HOST.listAvailableAgents, () => [...AGENT_KINDS]),
    serve(HOST.getCapabilities, ([agentKind]) => {
      // Checked first, so that capabilities is only asked about agent kinds that isAgentKind
      // accepts.
      if (!isAgentKind(agentKind)) throw invalidRequest('Unknown agent')
      return models.capabilities(agentKind)
    }),
    serve(HOST.listProviders, () => models.directory()),
    serve(HOST.getModelPricing, () => models.prices),
    serve(HOST.getApiKeyPresent, () => ({ present: false })),
    serve('tamber:provider-share:received-catalogs', async () => ({
      shares: await models.receivedCatalogs(),
      ready: true,
    })),
    serve(MODEL_FAVORITES_GET, () => favoritesOf(desktop)),
    serve(MODEL_FAVORITES_APPLY, ([change]) => changeFavorites(desktop, change)),
  ]
}
