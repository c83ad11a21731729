import {
  effectiveSourceIdForModel,
  movedZephynAutoSourceId,
  type RegistryProvider,
} from 'model-providers/provider-registry'
import { AGENT_KINDS, type AgentKind } from 'tamber-shared/agent-kind'
import type { FastMode, PermissionMode } from 'tamber-shared/channels'
import type { MobileAgentCapabilities } from '@/device-link/provider/catalogs/agent-capabilities'
import {
  buildMobileModelSections,
  flattenProviderSections,
  isFastRestorable,
  modelNeedsReselection,
  type ProviderModelRow,
  reconcileEffortForModel,
} from '@/models/providers/model-sections'
import type { NewSessionDraft } from '../draft/new-session-draft'
import type { NewSessionPreferences } from '../draft/new-session-preferences'
import type { HostDraftRuntime } from './host-defaults'

/** What the phone knows of the computer so far. Its parts arrive in any order, and some never. */
export interface KnownComputer {
  providers: readonly RegistryProvider[]
  visibilityOverrides?: Record<string, boolean>
  /** "none": the computer does not tell phones who delivers its models. */
  catalogue: 'loading' | 'ready' | 'none'
  capabilitiesOf: (agentKind: AgentKind) => MobileAgentCapabilities | null
  /** An agent elsewhere that worked for this computer's last tasks, as long as it can. */
  remoteAgentOf?: (agentKind: AgentKind) => ChosenRuntime | undefined
  /** The runtime that its owner used last; undefined until it has said. */
  hostRuntimeOf: (agentKind: AgentKind) => HostDraftRuntime | null | undefined
  /** How fast the model was to work when it was picked last. */
  speedOf?: (agentKind: AgentKind, providerId: string, modelId: string) => FastMode | undefined
}

/** A model that the user has picked, with its agent. */
export interface ChosenRuntime {
  agentKind: AgentKind
  model: string
  providerId: string | null
  effort: string
  fastMode: FastMode
  /** The agent runs on this other computer, which knows the model; the task's own need not. */
  agentDeviceId?: string
}
/** What the user has decided on this screen. Nothing that arrives later changes it. */
export interface ChosenByUser {
  agentKind?: AgentKind
  runtime?: ChosenRuntime
  /** It was picked before another computer was: there it is a wish. */
  isRuntimeFromElsewhere?: boolean
  permissionMode?: PermissionMode
}

type Runtime = Pick<
  NewSessionDraft,
  'agentKind' | 'model' | 'providerId' | 'effort' | 'fastMode' | 'permissionMode' | 'agentDeviceId'
>
/** Computers without providers list their models in another form; this much both have. */
interface RowModel {
  id: string
  efforts: readonly string[]
  defaultEffort?: string | null | undefined
  supportsFastMode?: boolean | undefined
  supportsUltrafastMode?: boolean | undefined
  newSessionDefault?: readonly string[] | undefined
}
interface Row {
  provider: RegistryProvider | null
  model: RowModel
}

export const DEFAULT_PERMISSION_MODE: PermissionMode = 'default'
const PERMISSION_MODES: readonly PermissionMode[] = ['ask', 'default', 'acceptEdits', 'auto', 'bypassPermissions']

const wanted = (runtime?: { model: string; providerId: string | null } | null) => ({
  selectedModelId: runtime?.model ?? '',
  selectedProviderId: runtime?.providerId ?? null,
})

function rowsOf(known: KnownComputer, agentKind: AgentKind, runtime?: HostDraftRuntime | ChosenRuntime | null): Row[] {
  const { providers, visibilityOverrides, catalogue } = known
  if (catalogue !== 'none') {
    const input = { providers, agentKind, visibilityOverrides, ...wanted(runtime) }
    return flattenProviderSections(buildMobileModelSections(input).sections)
  }
  const flat = known.capabilitiesOf(agentKind)?.availableModels ?? []
  return flat.map((model) => ({ provider: null, model }))
}

const isDefaultFor = (agentKind: AgentKind) => (row: Row) => row.model.newSessionDefault?.includes(agentKind) === true

/** The row that serves a wanted model: from its own provider, or from the one that stands in for it. */
function rowFor(
  { providers }: KnownComputer,
  rows: readonly Row[],
  { agentKind, model, providerId }: { agentKind: AgentKind; model: string; providerId: string | null },
) {
  const serving = rows.filter((row) => row.model.id === model)
  const from = (id: string | null) => serving.find(({ provider }) => provider?.id === id)
  const wantedId = movedZephynAutoSourceId(providers, { model, providerId, agent: agentKind }) ?? providerId
  return from(wantedId) ?? from(effectiveSourceIdForModel(providers, null, model, agentKind)) ?? serving[0]
}

interface FirstChoice {
  agentKind: AgentKind
  /** The rows for whose sake the agent was chosen. */
  isMeant: (row: Row) => boolean
}

/**
 * For somebody who never chose, on a computer where nobody has: an agent that a subscription pays for, else the one that
 * comes with the product.
 */
function firstChoice(computer: KnownComputer): FirstChoice | null {
  if (computer.hostRuntimeOf(AGENT_KINDS[0]) !== null) return null
  const known = { ...computer, providers: computer.providers.filter((provider) => !provider.modelDiscoveryFailure) }
  const isManaged = ({ provider, model }: Row) =>
    provider?.id === 'zq' &&
    provider.source === 'builtin' &&
    accessOf(provider) === 'managed' &&
    model.newSessionDefault?.includes('pi') === true
  if (!rowsOf(known, 'pi').some(isManaged)) return null
  const isSubscribed = ({ provider }: Row) => provider?.source === 'builtin' && accessOf(provider) === 'subscription'
  const inOrder: AgentKind[] = ['codex', 'claude-code', 'pi']
  const subscribed = inOrder.find((agentKind) => rowsOf(known, agentKind).some(isSubscribed))
  return subscribed ? { agentKind: subscribed, isMeant: isSubscribed } : { agentKind: 'pi', isMeant: isManaged }
}
const accessOf = ({ access }: RegistryProvider) => (access as { kind?: unknown } | undefined)?.kind

/** The wanted speed, if the agent and the model offer it. An agent that has not answered yet is trusted to. */
function fastModeFor(known: KnownComputer, agentKind: AgentKind, row: Row, wanted: FastMode = false): FastMode {
  const { provider, model } = row
  const hasFastMode = known.capabilitiesOf(agentKind)?.hasFastMode ?? true
  const isOffered = provider
    ? isFastRestorable(agentKind, provider.id, model.id, [row as ProviderModelRow], hasFastMode, wanted)
    : hasFastMode && model.supportsFastMode && (wanted !== 'ultrafast' || model.supportsUltrafastMode)
  return isOffered ? wanted : false
}

function permissionModeFor(agentKind: AgentKind, preferences: NewSessionPreferences | null): PermissionMode {
  const remembered = PERMISSION_MODES.find((mode) => mode === preferences?.permissionModeByAgent[agentKind])
  // Modes are remembered for the phone: nobody gets the full access that somebody else has allowed.
  const isAllowed = remembered !== 'bypassPermissions' || preferences?.hasConfirmedFullAccess
  return (isAllowed && remembered) || DEFAULT_PERMISSION_MODE
}

/** Agents differ in the modes that they have. In place of one that is missing never comes full access. */
function offeredMode(known: KnownComputer, agentKind: AgentKind, mode: PermissionMode): PermissionMode {
  const offered = known.capabilitiesOf(agentKind)?.permissionModes?.map(({ id }) => id) ?? []
  if (offered.length === 0 || offered.includes(mode)) return mode
  return PERMISSION_MODES.find((other) => other !== 'bypassPermissions' && offered.includes(other)) ?? mode
}

/**
 * With what a new task works, from all that is known now. What the user chose comes first, then what was chosen for
 * earlier tasks here and at the computer, then the catalogue's own default. An empty model: nothing is known yet.
 */
export function chooseRuntime(
  known: KnownComputer,
  preferences: NewSessionPreferences | null,
  chosen: ChosenByUser,
): Runtime {
  const chosenAgent = chosen.runtime?.agentKind ?? chosen.agentKind ?? preferences?.agentKind
  const first = chosenAgent ? null : firstChoice(known)
  const agentKind = chosenAgent ?? first?.agentKind ?? AGENT_KINDS[0]
  const wantedMode = chosen.permissionMode ?? permissionModeFor(agentKind, preferences)
  const permissionMode = offeredMode(known, agentKind, wantedMode)
  // An agent elsewhere was picked for the computer that the task was to begin on, and for no other.
  const isForAnother = chosen.isRuntimeFromElsewhere && chosen.runtime?.agentDeviceId !== undefined
  const own = (isForAnother ? undefined : chosen.runtime) ?? known.remoteAgentOf?.(agentKind)
  if (own?.agentDeviceId) return { ...own, permissionMode }
  const hostRuntime = known.hostRuntimeOf(agentKind)
  const runtime = own ?? hostRuntime
  const rows = rowsOf(known, agentKind, runtime)
  const asked = { effort: runtime?.effort ?? '', fastMode: own?.fastMode ?? (false as FastMode) }
  const remembered = ({ provider, model }: Row) => provider && known.speedOf?.(agentKind, provider.id, model.id)
  if (runtime) {
    const row = rowFor(known, rows, { ...runtime, agentKind })
    const isListed = row !== undefined && known.catalogue !== 'loading'
    // A pick stands even when the computer does not list it: sending says so then. A list of before says nothing.
    const stands = known.catalogue === 'loading' || (own !== undefined && !chosen.isRuntimeFromElsewhere)
    if (isListed || stands || rows.length === 0) {
      const { model, providerId } = runtime
      const served = row
        ? { providerId: row.provider?.id ?? null, effort: reconcileEffortForModel(row.model, asked.effort) }
        : {}
      const speed = own ? own.fastMode : row && remembered(row)
      const fastMode = row ? fastModeFor(known, agentKind, row, speed || false) : asked.fastMode
      return { agentKind, model, providerId, ...asked, ...served, fastMode, permissionMode }
    }
  }
  const meant = first ? rows.filter(first.isMeant) : rows
  const row = meant.find(isDefaultFor(agentKind)) ?? meant[0] ?? rows[0]
  const model = row?.model
  return {
    ...{ agentKind, permissionMode },
    ...{ model: model?.id ?? '', providerId: row?.provider?.id ?? null },
    fastMode: row ? fastModeFor(known, agentKind, row, remembered(row) || false) : false,
    effort: model ? reconcileEffortForModel(model, asked.effort) : asked.effort,
  }
}

/** Whatever decides about the runtime is known. Before that, a default may stand where somebody has chosen. */
export const isRuntimeSettled = (
  known: KnownComputer,
  preferences: NewSessionPreferences | null,
  chosen: ChosenByUser,
  { agentKind, model }: Runtime,
): boolean =>
  model !== '' &&
  (chosen.runtime !== undefined || (preferences !== null && known.hostRuntimeOf(agentKind) !== undefined))

/** The computer has said what it offers, and the chosen model is not among it, or its owner has hidden it. */
export function isModelGone(known: KnownComputer, { agentKind, model, providerId, agentDeviceId }: Runtime): boolean {
  if (agentDeviceId || !model || known.catalogue === 'loading') return false
  if (modelNeedsReselection(known.visibilityOverrides, agentKind, model, providerId)) return true
  const rows = rowsOf(known, agentKind)
  return rows.length > 0 && !rowFor(known, rows, { agentKind, model, providerId })
}

/** Nobody has signed in to this agent on the computer. */
export function isAgentSignedOut({ catalogue, providers }: KnownComputer, runtime: Runtime): boolean {
  if (catalogue !== 'ready' || runtime.agentDeviceId || providers.length === 0) return false
  const { agentKind } = runtime
  const serves = ({ connected, suspended, agents, routing }: RegistryProvider) => {
    const route = (routing as Record<string, { disabled?: unknown } | undefined> | undefined)?.[agentKind]
    return connected && !suspended && agents.includes(agentKind) && route !== undefined && route.disabled !== true
  }
  return !providers.some(serves)
}

/** The model's own name, where the computer tells it. */
export function modelLabelOf(known: KnownComputer, { agentKind, model }: Runtime): string {
  const row = rowsOf(known, agentKind).find((candidate) => candidate.model.id === model)?.model as
    | { label?: string; displayName?: string }
    | undefined
  return row?.label ?? row?.displayName ?? model
}
