/*
 * Finds a title and a line of detail for each route of a chain. Providers come from two sources,
 * the companion's own computer and the catalogs of the other computers in the chain, and are
 * joined in one map keyed by place. The returned function looks up a route's place there and falls
 * back to the raw ids where nothing is known.
 */
import { findCatalogModel } from 'model-providers/catalog-models'
import { useTranslation } from '@/i18n/use-translation'
import { mobileAgentLabel } from '@/models/agents/agent-names'
import { useRemoteAgentCatalogs } from '@/models/other-computers/use-remote-agent-catalogs'
import { buildMobileModelSections } from '@/models/providers/model-sections'
import { mobileProviderAccountTitle } from '@/models/providers/provider-account-title'
import { useDeviceProviders } from '@/models/providers/use-device-providers'
import { useModelName } from '@/models/providers/use-model-name'
import { agentKindOf, type CompanionModelRoute, modelRouteLocationKey } from './model-routes'

/** How each model of a chain is called, and how it runs. */
export function useRouteTexts(deviceId: string, routes: readonly CompanionModelRoute[]) {
  const { t } = useTranslation()
  const host = useDeviceProviders(deviceId)
  const nameOf = useModelName(deviceId)
  // A missing or null computer becomes an empty list, which `flatMap` drops. Without other
  // computers the catalogs stay disabled.
  const elsewhere = routes.flatMap(({ agentDeviceId }) => agentDeviceId ?? [])
  const catalogs = useRemoteAgentCatalogs({
    ...{ controlledDeviceId: deviceId, enabled: elsewhere.length > 0 },
    ...{ keepDeviceIds: elsewhere, keepOnly: true },
  })
  // The empty name keeps the companion's own computer out of the detail line. Its providers count
  // only once they are ready.
  const own = { name: '', providers: host.ready ? host.providers : [] }
  // The own computer has the empty string as its key, the others a key made from their id, so they
  // can't collide.
  const places = new Map([
    [modelRouteLocationKey(null), own],
    ...catalogs.map((catalog) => [modelRouteLocationKey(catalog.deviceId), catalog] as const),
  ])
  return (route: CompanionModelRoute): { title: string; detail: string } => {
    const { agentDeviceId, effort, fastMode, model } = route
    const agentKind = agentKindOf(route)
    // A computer without a catalog, perhaps one still loading, gets no name and no providers, so
    // the texts below use the ids of the route.
    const { name, providers } = places.get(modelRouteLocationKey(agentDeviceId)) ?? { name: '', providers: [] }
    // A route without a provider leaves the choice to the agent; the source that the model
    // sections mark as active stands in for it here.
    const providerId =
      route.providerId ??
      buildMobileModelSections({ providers, agentKind, selectedModelId: model, existingSessionRoute: true })
        .activeSourceId
    const provider = providers.find(({ id }) => id === providerId)
    // An unknown provider is shown by the id in the route, if it has one.
    const source = provider ? mobileProviderAccountTitle(provider) : route.providerId
    const speed = fastMode === 'ultrafast' ? 'speed.ultrafast' : 'fastMode'
    // Empty, null and false parts are filtered out before joining, so a default effort and a
    // normal speed leave no trace.
    const parts = [
      source,
      name,
      mobileAgentLabel(agentKind),
      effort && t(`models.options.effortLevels.${effort}`, { defaultValue: effort }),
      fastMode !== false && t(`models.options.${speed}`),
    ]
    // `nameOf` is bound to the companion's own computer, so a model elsewhere that isn't in its
    // catalog shows its plain id.
    return {
      title: findCatalogModel(provider, model, agentKind)?.name || (agentDeviceId ? model : nameOf(agentKind, model)),
      detail: parts.filter(Boolean).join(' · '),
    }
  }
}
