import { useMemo, useState } from 'react'
import { AGENT_KINDS, type AgentKind, agentKindForSession } from 'tamber-shared/agent-kind'
import type { FastMode } from 'tamber-shared/channels'
import type { OpenRecord, SessionPatch } from 'tamber-shared/records'
import { useTranslation } from '@/i18n/use-translation'
import { readName, readNumber, readText } from '@/lib/read-record'
import {
  intentChangesAgentLocation,
  normalizeSessionAgentSwitchIntent,
  type SessionAgentSwitchIntent,
  supportsMobileSessionAgentSwitch,
} from '@/models/agents/agent-switch-intent'
import type { MobileAgentCapabilities, MobileModelOption } from '@/models/catalog/agent-capabilities'
import { shouldBlockLegacyRemoteModelWindowSwitch } from '@/models/catalog/model-window-guard'
import type { ModelGroup } from '@/models/pickers/model-picker-list'
import { buildMobileModelSections } from '@/models/providers/model-sections'
import { useDeviceProviders } from '@/models/providers/use-device-providers'
import { formatCompactNumber } from '@/models/usage/number-texts'
import { showAlert } from '@/platform/device/alerts'
import { useSessionScreen } from '../session-screen-context'
import { confirmAgentLocationForPick, confirmMobileSessionAgentSwitch } from './agent-confirmations'
import { useAgentSwitch } from './use-agent-switch'
import { useOptimisticSessionChange } from './use-optimistic-session-change'
import { useAgentCapabilities, useSessionCapabilities } from './use-session-capabilities'

export interface ModelChoice {
  /** The agents that can go on with the task; none when it has to stay with its own. */
  agents: readonly AgentKind[]
  /** The agent whose models are shown. */
  agent: AgentKind
  browse: (agent: AgentKind) => Promise<void>
  /** What the next message changes. */
  intent: SessionAgentSwitchIntent | null
  groups: readonly ModelGroup[]
  /** Who delivers the model in force; null when that is not known. */
  activeSourceId: string | null
  /** The model in force, or the one chosen for the next message; undefined for one that the computer no longer lists. */
  active: MobileModelOption | undefined
  effort: string
  fastMode: FastMode
  offersFastMode: boolean
  loading: boolean
  error: string | null
  selectModel: (model: MobileModelOption, providerId: string | null) => Promise<boolean>
  selectEffort: (effort: string) => Promise<boolean>
  selectFastMode: (fastMode: boolean) => Promise<boolean>
}

/** A model keeps the present effort when it knows it. */
const effortFor = (model: Pick<MobileModelOption, 'efforts' | 'defaultEffort'>, current: string): string =>
  model.efforts.includes(current) ? current : (model.defaultEffort ?? model.efforts[0] ?? '')

/** The models to choose from: by provider where the computer tells of them, else as the agent lists them. */
function useOfferedModels(
  deviceId: string,
  agentKind: AgentKind,
  chosen: OpenRecord | SessionAgentSwitchIntent | null,
  capabilities: MobileAgentCapabilities | null,
): { groups: readonly ModelGroup[]; activeSourceId: string | null } {
  const { providers, modelVisibilityOverrides: visibilityOverrides } = useDeviceProviders(deviceId)
  const selectedModelId = readText(chosen?.model) ?? ''
  const selectedProviderId = readName(chosen?.providerId)
  const { sections, activeSourceId } = useMemo(
    () => buildMobileModelSections({ providers, agentKind, selectedModelId, selectedProviderId, visibilityOverrides }),
    [providers, agentKind, selectedModelId, selectedProviderId, visibilityOverrides],
  )
  if (sections.length > 0) return { groups: sections, activeSourceId }
  const listed = capabilities?.availableModels ?? []
  return { groups: listed.length > 0 ? [{ provider: null, models: listed }] : [], activeSourceId: null }
}

/** Which agent and model work on the task, and how hard the model thinks. */
export function useModelChoice(isChoosing: boolean): ModelChoice {
  const { t } = useTranslation()
  const { place, session, transport } = useSessionScreen()
  const { sessionId } = place
  const change = useOptimisticSessionChange()
  const switchAgent = useAgentSwitch()
  const own = agentKindForSession(session?.agentKind)
  const intent = normalizeSessionAgentSwitchIntent(session?.agentSwitchIntent)
  const [browsed, setBrowsed] = useState<AgentKind | null>(null)
  if (browsed && !isChoosing) setBrowsed(null)
  const agent = browsed ?? intent?.targetAgentKind ?? own
  const ownCapabilities = useSessionCapabilities()
  const otherCapabilities = useAgentCapabilities(agent === own ? null : agent)
  const { capabilities, loading, error } = agent === own ? ownCapabilities : otherCapabilities
  const canSwitch = session !== null && supportsMobileSessionAgentSwitch(session, ownCapabilities.capabilities)

  // What is chosen for the next message stands for what is in force.
  const chosen = intent?.targetAgentKind === agent ? intent : agent === own ? session : null
  const modelId = readText(chosen?.model) ?? ''
  const effort = readText(chosen?.effort) ?? ''
  const fastMode = (chosen?.fastMode ?? false) as FastMode
  const { groups, activeSourceId } = useOfferedModels(place.deviceId, agent, chosen, capabilities)
  const shown = groups.find(({ provider }) => (provider?.id ?? null) === activeSourceId) ?? groups[0]
  const active = [...(shown?.models ?? []), ...(capabilities?.availableModels ?? [])].find(({ id }) => id === modelId)
  const isGuarded = capabilities?.supportsModelWindowSwitchGuard === true

  function fitsConversation(model: MobileModelOption): boolean {
    const contextTokens = session?.contextTokens
    const currentContextWindow = active?.contextWindow
    const targetContextWindow = model.contextWindow
    const windows = { contextTokens, currentContextWindow, targetContextWindow }
    if (!shouldBlockLegacyRemoteModelWindowSwitch({ hostGuardSupported: isGuarded, agentKind: agent, ...windows }))
      return true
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

  async function selectModel(model: MobileModelOption, providerId: string | null): Promise<boolean> {
    if (!session) return false
    if (model.id === active?.id && providerId === activeSourceId) return true
    const next = {
      effort: effortFor(model, effort),
      fastMode: capabilities?.hasFastMode && model.supportsFastMode ? fastMode : false,
    }
    const location = await confirmAgentLocationForPick({
      ...{ session, intent, sourceAgentKind: own, targetAgentKind: agent, catalogDeviceId: null },
      movable: canSwitch,
      deviceName: (id) => id,
      hostName: session.deviceLinkDeviceName || place.deviceName,
    })
    if (!location) return false
    const moves = location.agentDeviceId !== undefined || intentChangesAgentLocation(intent)
    if (agent !== own || moves) {
      if (!canSwitch || (agent === own && !fitsConversation(model))) return false
      const choice = { targetAgentKind: agent, model: model.id, providerId, fastMode: next.fastMode }
      return switchAgent({ ...choice, ...(next.effort && { effort: next.effort }), ...location })
    }
    const patch: SessionPatch = {
      model: model.id,
      ...(providerId && { providerId }),
      ...(next.effort && { effort: next.effort }),
      fastMode: next.fastMode,
      ...(intent && { agentSwitchIntent: null }),
    }
    const apply = async () => {
      if (!fitsConversation(model)) return false
      // A computer that guards the model's window takes all of it in one call.
      const selection = isGuarded ? { effort: next.effort || null, fastMode: next.fastMode } : undefined
      await transport.setModel(sessionId, model.id, providerId, selection)
      if (isGuarded) return true
      if (next.effort && next.effort !== effort) await transport.setEffort(sessionId, next.effort)
      if (next.fastMode !== fastMode) await transport.setFastMode(sessionId, next.fastMode)
      return true
    }
    return change(apply, patch, { recover: 'refetch' })
  }

  /** A detail of the choice: of the one for the next message when there is one, else of what is in force. */
  async function selectDetail(detail: { effort: string } | { fastMode: FastMode }, apply: () => Promise<unknown>) {
    if (intent?.targetAgentKind === agent) return switchAgent({ ...intent, ...detail })
    return change(apply, detail, { recover: 'refetch' })
  }

  return {
    ...{ agent, intent, groups, activeSourceId, active, effort, fastMode, loading, error, selectModel },
    agents: canSwitch ? AGENT_KINDS : [],
    async browse(next) {
      const isSettled = next === own || intent?.targetAgentKind === next
      if (next !== agent && (await confirmMobileSessionAgentSwitch(next, isSettled))) setBrowsed(next)
    },
    offersFastMode: capabilities?.hasFastMode === true && active?.supportsFastMode === true,
    selectEffort: (next) => selectDetail({ effort: next }, () => transport.setEffort(sessionId, next)),
    selectFastMode: (next) => selectDetail({ fastMode: next }, () => transport.setFastMode(sessionId, next)),
  }
}
