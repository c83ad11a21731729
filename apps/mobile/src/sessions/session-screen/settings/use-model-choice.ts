import { useState } from 'react'
import { AGENT_KINDS, type AgentKind, agentKindForSession } from 'tamber-shared/agent-kind'
import type { FastMode } from 'tamber-shared/channels'
import type { SessionPatch } from 'tamber-shared/records'
import { useTranslation } from '@/i18n/use-translation'
import { readNumber, readText } from '@/lib/read-record'
import {
  normalizeSessionAgentSwitchIntent,
  type SessionAgentSwitchIntent,
  supportsMobileSessionAgentSwitch,
} from '@/models/agents/agent-switch-intent'
import type { MobileModelOption } from '@/models/catalog/agent-capabilities'
import { shouldBlockLegacyRemoteModelWindowSwitch } from '@/models/catalog/model-window-guard'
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
  models: readonly MobileModelOption[]
  /** The model in force, or the one chosen for the next message; undefined for one that the computer no longer lists. */
  active: MobileModelOption | undefined
  effort: string
  fastMode: FastMode
  offersFastMode: boolean
  loading: boolean
  error: string | null
  selectModel: (model: MobileModelOption) => Promise<boolean>
  selectEffort: (effort: string) => Promise<boolean>
  selectFastMode: (fastMode: boolean) => Promise<boolean>
}

/** A model keeps the present effort when it knows it. */
const effortFor = (model: Pick<MobileModelOption, 'efforts' | 'defaultEffort'>, current: string): string =>
  model.efforts.includes(current) ? current : (model.defaultEffort ?? model.efforts[0] ?? '')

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
  const models = capabilities?.availableModels ?? []
  const active = models.find(({ id }) => id === modelId)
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

  async function selectModel(model: MobileModelOption): Promise<boolean> {
    if (!session) return false
    if (model.id === active?.id) return true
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
    const moves = location.agentDeviceId !== undefined || intent?.agentDeviceId !== undefined
    if (agent !== own || moves) {
      if (!canSwitch || (agent === own && !fitsConversation(model))) return false
      const choice = { targetAgentKind: agent, model: model.id, providerId: null, fastMode: next.fastMode }
      return switchAgent({ ...choice, ...(next.effort && { effort: next.effort }), ...location })
    }
    const patch: SessionPatch = {
      model: model.id,
      ...(next.effort && { effort: next.effort }),
      fastMode: next.fastMode,
      ...(intent && { agentSwitchIntent: null }),
    }
    const apply = async () => {
      if (!fitsConversation(model)) return false
      // A computer that guards the model's window takes all of it in one call.
      const selection = isGuarded ? { effort: next.effort || null, fastMode: next.fastMode } : undefined
      await transport.setModel(sessionId, model.id, undefined, selection)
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
    ...{ agent, intent, models, active, effort, fastMode, loading, error, selectModel },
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
