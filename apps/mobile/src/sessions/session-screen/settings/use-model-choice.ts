/*
 * Works out which agent and model a task uses and carries out a new pick. A pending switch intent
 * outranks the session's own fields when the selection is read. A pick passes through capability
 * lookup and confirmations, then takes one of two routes: a switch of agent or place goes to the
 * agent switch hook, while a change within the same agent is applied optimistically with calls to
 * the computer. Both routes share the screen's busy and error stores, and a refusal along the way
 * resolves to false.
 */
import { findCatalogModel } from 'model-providers/catalog-models'
import { AGENT_KINDS, type AgentKind, agentKindForSession } from 'tamber-shared/agent-kind'
import type { FastMode } from 'tamber-shared/channels'
import type { OpenRecord, SessionPatch } from 'tamber-shared/records'
import {
  type MobileAgentCapabilities,
  normalizeMobileAgentCapabilities,
} from '@/device-link/provider/catalogs/agent-capabilities'
import {
  buildAgentCapabilitiesCacheKey,
  getCachedAgentCapabilities,
} from '@/device-link/provider/catalogs/agent-capabilities-cache'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { asRecord, readName, readNumber } from '@/lib/read-record'
import {
  effectiveAgentDeviceId,
  intentChangesAgentLocation,
  normalizeSessionAgentSwitchIntent,
  type SessionAgentSwitchIntent,
  supportsMobileSessionAgentSwitch,
} from '@/models/agents/agent-switch-intent'
import { buildMobileModelSwitchConfirmation } from '@/models/catalog/model-families'
import { shouldBlockLegacyRemoteModelWindowSwitch } from '@/models/catalog/model-window-guard'
import { providersOfAgent } from '@/models/other-computers/agent-place'
import type { AgentTarget, ChosenModel } from '@/models/picker-sheet/picker-props'
import { useDeviceProviders } from '@/models/providers/use-device-providers'
import type { ModelSelection } from '@/models/unified/picker-types'
import { formatCompactNumber } from '@/models/usage/number-texts'
import { showAlert } from '@/platform/device/alerts'
import { showConfirm } from '@/ui/sheets/confirm'
import type { RemoteSession } from '../../store/remote-session'
import { useSessionScreen } from '../session-screen-context'
import { confirmAgentLocationForPick, confirmMobileSessionAgentSwitch } from './agent-confirmations'
import { useAgentSwitch } from './use-agent-switch'
import { useOptimisticSessionChange } from './use-optimistic-session-change'
import { useSessionCapabilities } from './use-session-capabilities'

/** What is known of a model, whoever tells it. */
interface KnownModel {
  label: string
  effortDisplayNames: Record<string, string>
  contextWindow?: number
}

export interface ModelChoice {
  /** The agents that can go on with the task. */
  agents: readonly AgentKind[]
  /** What is in force, or chosen for the next message. */
  selection: ModelSelection | null
  /** Undefined for a model that nobody lists any more. */
  active: KnownModel | undefined
  effort: string
  fastMode: FastMode
  choose: (choice: ChosenModel, target?: AgentTarget) => Promise<boolean>
}

function selectionOf(session: RemoteSession, intent: SessionAgentSwitchIntent | null): ModelSelection {
  // The intent replaces the session as a whole, not field by field: an intent without effort
  // yields '' even when the session has 'high'.
  const chosen: OpenRecord = { ...(intent ?? session) }
  return {
    agentKind: intent?.targetAgentKind ?? agentKindForSession(session.agentKind),
    modelId: readName(chosen.model) ?? '',
    providerId: readName(chosen.providerId),
    effort: readName(chosen.effort) ?? '',
    fastMode: (chosen.fastMode ?? false) as FastMode,
    agentDeviceId: effectiveAgentDeviceId(session, intent),
  }
}

/** Which agent and model work on the task, how hard the model thinks, and the one way to change that. */
export function useModelChoice(): ModelChoice {
  const { t } = useTranslation()
  const { place, session, transport, busy, errorLine } = useSessionScreen()
  const { deviceId, sessionId } = place
  const change = useOptimisticSessionChange()
  const switchAgent = useAgentSwitch()
  const own = agentKindForSession(session?.agentKind)
  const intent = normalizeSessionAgentSwitchIntent(session?.agentSwitchIntent)
  const ownCapabilities = useSessionCapabilities().capabilities
  const canSwitch = session !== null && supportsMobileSessionAgentSwitch(session, ownCapabilities)
  const selection = session && selectionOf(session, intent)
  // Drawn again once the computer has told of its providers: only they know what their models are called.
  useDeviceProviders(deviceId)

  // Without a providerId all providers of the agent are searched and the first hit wins. When no
  // catalog names the model, the agent's capabilities are tried, and undefined is left if they
  // don't list it either.
  function knownModel(agent: AgentKind, choice: { modelId: string; providerId: string | null }, at: string | null) {
    const providers = providersOfAgent(deviceId, at).filter(({ id }) => !choice.providerId || id === choice.providerId)
    for (const provider of providers) {
      const model = findCatalogModel(provider, choice.modelId, agent)
      if (model) return { ...model, label: model.name, effortDisplayNames: model.effortDisplayNames ?? {} }
    }
    return cachedCapabilities(agent)?.availableModels.find(({ id }) => id === choice.modelId)
  }
  // Must be assigned before the active model is looked up below, because the hoisted function
  // above calls it then.
  const cachedCapabilities = (agent: AgentKind): MobileAgentCapabilities | null =>
    agent === own ? ownCapabilities : getCachedAgentCapabilities(buildAgentCapabilitiesCacheKey(deviceId, agent))
  const active = selection ? knownModel(selection.agentKind, selection, selection.agentDeviceId) : undefined

  // False means the switch is blocked and the user has already been told, so callers just stop.
  function fitsConversation(agentKind: AgentKind, target: KnownModel | undefined, isGuarded: boolean): boolean {
    const contextTokens = session?.contextTokens
    const targetContextWindow = target?.contextWindow
    const windows = { contextTokens, currentContextWindow: active?.contextWindow, targetContextWindow }
    if (!shouldBlockLegacyRemoteModelWindowSwitch({ hostGuardSupported: isGuarded, agentKind, ...windows })) return true
    // With 180000 tokens used and a window of 128000 the alert says 141 percent. A window of 0
    // would divide by zero, so 100 is shown instead.
    const used = readNumber(contextTokens) ?? 0
    const total = targetContextWindow ?? 0
    showAlert({
      title: t('models.contextWindowSwitch.remoteTitle'),
      message: t('models.contextWindowSwitch.remoteDescription', {
        ...{ used: formatCompactNumber(used), total: formatCompactNumber(total) },
        pct: total > 0 ? Math.round((used / total) * 100) : 100,
      }),
    })
    return false
  }

  async function choose(choice: ChosenModel, target?: AgentTarget): Promise<boolean> {
    // Nothing is chosen while another change runs. The flag is set later, by whichever hook
    // applies the change.
    if (!session || !selection || busy.get()) return false
    const { agent, modelId, providerId, effort } = choice
    errorLine.set(null)
    let capabilities = cachedCapabilities(agent)
    try {
      // Asks the computer only when nothing is cached, and a failure ends the pick before any
      // question is put to the user.
      capabilities ??= normalizeMobileAgentCapabilities(await transport.getCapabilities(agent))
    } catch (error) {
      errorLine.set(humanizeRemoteError(error))
      return false
    }
    const model = knownModel(agent, choice, target?.deviceId ?? null)
    // The "or" is evaluated before the question mark: the fast choice is kept if the agent has a
    // fast mode or a target is given, else it is forced to false.
    const fastMode = capabilities?.hasFastMode || target ? choice.fast : false
    const isGuarded = capabilities?.supportsModelWindowSwitchGuard === true

    const location = await confirmAgentLocationForPick({
      ...{ session, intent, sourceAgentKind: own, targetAgentKind: agent, movable: canSwitch },
      catalogDeviceId: target?.deviceId ?? null,
      deviceName: () => target?.name ?? '',
      hostName: session.deviceLinkDeviceName || place.deviceName,
    })
    if (!location) return false
    // Only undefined means staying put; a null agentDeviceId counts as a move too.
    const isMoving = location.agentDeviceId !== undefined
    // A pending intent that relocates the agent also leads here, even if the pick names the
    // session's own agent and asks for no move.
    if (agent !== own || isMoving || intentChangesAgentLocation(intent)) {
      if (!canSwitch) return false
      // Picking the same other agent again while an intent for it is pending counts as settled, as
      // does any move or a return to the session's own agent.
      const isSettled = isMoving || agent === own || intent?.targetAgentKind === agent
      if (!(await confirmMobileSessionAgentSwitch(agent, isSettled))) return false
      if (agent === own && !isMoving && !fitsConversation(agent, model, isGuarded)) return false
      const wish = { targetAgentKind: agent, model: modelId, providerId, fastMode }
      return switchAgent({ ...wish, ...(effort && { effort }), ...location })
    }

    const question = buildMobileModelSwitchConfirmation({
      ...{ currentModelId: selection.modelId, targetModelId: modelId, targetName: model?.label ?? modelId },
      messageCount: readNumber(asRecord(session._count)?.messages) ?? 0,
    })
    if (question && !(await showConfirm(question))) return false
    // Names just the fields to show and, on failure, to restore. An empty provider or effort is
    // left out, and a pending intent is cleared because this pick replaces it.
    const patch: SessionPatch = {
      ...{ model: modelId, fastMode },
      ...(providerId && { providerId }),
      ...(effort && { effort }),
      ...(intent && { agentSwitchIntent: null }),
    }
    // Resolving to false makes the optimistic change put the old fields back without an error
    // line.
    const apply = async (host: MobileTamberTransport) => {
      // A pending intent forces the call even when model and provider stay the same.
      if (modelId !== session.model || providerId !== selection.providerId || intent) {
        if (!fitsConversation(agent, model, isGuarded)) return false
        // A computer that guards the model's window takes all of it in one call.
        const details = isGuarded ? { effort: effort || null, fastMode } : undefined
        await host.setModel(sessionId, modelId, providerId, details)
        // Effort and fast mode went along with setModel, so the separate calls below would repeat
        // them.
        if (isGuarded) return true
      }
      // Sent only where they differ: with the same model, going from 'low' to 'high' and leaving
      // fast mode alone makes one call.
      if (effort && effort !== session.effort) await host.setEffort(sessionId, effort)
      if (fastMode !== (session.fastMode ?? false)) await host.setFastMode(sessionId, fastMode)
      return true
    }
    // The calls are not atomic: if setModel succeeds and setEffort throws, the restored fields
    // would be out of date, so the real ones are fetched.
    return change(apply, patch, { recover: 'refetch' })
  }

  const { effort = '', fastMode = false } = selection ?? {}
  return { agents: canSwitch ? AGENT_KINDS : [own], selection, active, effort, fastMode, choose }
}
