/*
 * Gathers what a model picker can offer: one catalog for the host device and one for each other
 * computer that is online and ready, then splits them all by provider. Remote catalogs feed the
 * provider groups, the groups decide how the selection is shown, and the shown selection goes into
 * building both the host catalog and the remote ones. Each step is a memo over the one before, so
 * a new object early in the chain makes the later steps run again. That is why the selection and
 * the agents are compared by their text.
 */
import {
  actualSourceIdForModel,
  effectiveSourceIdForModel,
  type RegistryProvider,
} from 'model-providers/provider-registry'
import { useMemo } from 'react'
import type { AgentKind } from 'tamber-shared/agent-kind'
import type { ChosenEngines } from '../favorites/chosen-engines'
import { collectMobileProviderGroups, providerGroupEntryKey } from '../groups/provider-groups'
import type { RemoteAgentCatalog } from '../other-computers/remote-catalogs'
import { useRemoteAgentCatalogs } from '../other-computers/use-remote-agent-catalogs'
import type { KnownProviders } from '../providers/use-device-providers'
import { mobileUnifiedEntries, modelKey } from '../unified/entries'
import type { ModelSelection, PickerCatalog } from '../unified/picker-types'
import { modelsByProvider } from './picker-list'
import type { ModelPickerProps } from './picker-props'

type Providers = readonly RegistryProvider[]

/** Who delivers the model in force; null when it runs elsewhere. */
function activeSource(
  providers: Providers,
  deviceId: string | null,
  selection: ModelSelection | null,
  isSession: boolean,
) {
  // The host's catalog goes by a null deviceId, so a selection whose agentDeviceId is null matches
  // the host alone, and one made on another computer matches only that computer's catalog.
  if (!selection?.modelId || selection.agentDeviceId !== deviceId) return null
  const resolve = isSession ? actualSourceIdForModel : effectiveSourceIdForModel
  return resolve(providers, selection.providerId, selection.modelId, selection.agentKind)
}

/** The selection as the list shows it: a member of a group stands under the group's own provider. */
function useShownSelection({ selection: given, providerGroup }: ModelPickerProps, sizes: ReadonlyMap<string, number>) {
  // The group must also be among those just collected. If its entry is missing from sizes, the
  // selection is shown as it was given.
  const isGrouped =
    given && providerGroup && sizes.has(providerGroupEntryKey(providerGroup.deviceId, providerGroup.providerId))
  const shown = isGrouped
    ? { ...given, agentDeviceId: providerGroup.deviceId, providerId: providerGroup.providerId }
    : given
  // Callers may make a new record each time; all models are gone through again only when it says something else.
  const text = JSON.stringify(shown)
  // A null selection survives the trip as the text "null". Fields set to undefined are dropped on
  // the way, so they do not count as a difference.
  const selection = useMemo((): ModelSelection | null => JSON.parse(text), [text])
  return { selection, isGrouped: Boolean(isGrouped) }
}

/** All models that can be chosen, by computer and provider. */
export function usePickerSources(
  props: ModelPickerProps,
  { providers, modelVisibilityOverrides: overrides }: KnownProviders,
  engines: ChosenEngines,
) {
  const { deviceId, visible, agents, existingSessionRoute = false, otherComputers = false } = props
  const { selection, modelMemory } = props
  // The device to keep comes from the selection as given, not as shown: the shown one depends on
  // the groups, and those are built from these very catalogs.
  const remote = useRemoteAgentCatalogs({
    controlledDeviceId: deviceId,
    enabled: visible && otherComputers,
    keepDeviceIds: selection?.agentDeviceId ? [selection.agentDeviceId] : [],
  })
  // Two results are used below: sizes tells whether the selection's group exists, and hidden names
  // the remote providers to leave out.
  const groups = useMemo(
    () => collectMobileProviderGroups({ hostDeviceId: deviceId, hostProviders: providers, catalogs: remote }),
    [deviceId, providers, remote],
  )
  const { selection: shown, isGrouped } = useShownSelection(props, groups.sizes)

  // As text, a new array with the same agents in the same order leaves the memos below alone; each
  // splits it again at the commas.
  const agentsText = agents.join()
  // Only two names of one model need to know what was chosen for each.
  const joinsNames = useMemo(() => providers.some(hasAliases), [providers])
  // Without aliases these stay null and undefined, so choosing an engine or an effort does not
  // build the host's entries again.
  const aliasEngines = joinsNames ? engines : null
  const aliasMemory = joinsNames ? modelMemory : undefined
  const host = useMemo((): PickerCatalog => {
    const sourceId = activeSource(providers, null, shown, existingSessionRoute)
    // This tests the shown selection: one that stands under a group of another computer is not
    // here, and no keepModel is passed for it.
    const isHere = shown?.modelId && shown.agentDeviceId === null
    const entries = mobileUnifiedEntries({
      ...{ providers, agents: agentsText.split(',') as AgentKind[] },
      ...(overrides ? { visibilityOverrides: overrides } : {}),
      ...(isHere
        ? { keepModel: { agent: shown.agentKind, providerId: shown.providerId, modelId: shown.modelId } }
        : {}),
      preferencesOf: (providerId, agent, modelId) => {
        const engine = aliasEngines?.[modelKey(providerId, modelId)]
        const effort = aliasMemory?.getEffort(agent, providerId, modelId)
        const fast = aliasMemory?.getFast(agent, providerId, modelId)
        // A remembered fast of false is a choice and must get through, so only undefined is left
        // out, whereas an empty effort is dropped.
        return { ...(engine && { engine }), ...(effort && { effort }), ...(fast !== undefined && { fast }) }
      },
    })
    return { deviceId: null, name: '', providers, entries, sourceId }
  }, [providers, overrides, agentsText, existingSessionRoute, shown, aliasEngines, aliasMemory])

  // Computers that are offline or not ready add no models, but they stay in the returned remote
  // list.
  const elsewhere = useMemo(
    () =>
      remote.flatMap((catalog) =>
        catalog.offline || catalog.status !== 'ready' ? [] : remoteCatalog(catalog, agentsText, shown, groups.hidden),
      ),
    [remote, agentsText, shown, groups.hidden],
  )
  // The host comes first, and the sources keep this order.
  const catalogs = useMemo(() => [host, ...elsewhere], [host, elsewhere])
  const sources = useMemo(() => catalogs.flatMap(modelsByProvider), [catalogs])
  return { remote, groups, selection: shown, isGrouped, catalogs, sources }
}

const hasAliases = ({ models }: RegistryProvider) =>
  Object.values(models).some((list) => list?.some(({ selectionAliasKey }) => selectionAliasKey))

function remoteCatalog(
  { deviceId, name, providers, favoriteSource, modelVisibilityOverrides }: RemoteAgentCatalog,
  agentsText: string,
  selection: ModelSelection | null,
  hidden: ReadonlySet<string>,
): PickerCatalog {
  // Hidden providers go before anything else is worked out, so they yield no entries and cannot
  // become the active source.
  const own = providers.filter(({ id }) => !hidden.has(providerGroupEntryKey(deviceId, id)))
  const entries = mobileUnifiedEntries({
    ...{ providers: own, agents: agentsText.split(',') as AgentKind[] },
    ...(modelVisibilityOverrides ? { visibilityOverrides: modelVisibilityOverrides } : {}),
  })
  // The true makes remote catalogs resolve their source as for a session, whatever route the
  // picker was opened from.
  return {
    ...{ deviceId, name, providers: own, entries, sourceId: activeSource(own, deviceId, selection, true) },
    ...(favoriteSource ? { favoriteSource } : {}),
  }
}
