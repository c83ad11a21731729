/*
 * Asks the user before a task changes its agent or the computer its agent runs on. The pick is
 * first resolved into a target and a need to ask; the relocation question follows only where both
 * call for it. The asking function can be passed in, which lets tests answer without a sheet.
 */
import type { AgentKind } from 'tamber-shared/agent-kind'
import type { OpenRecord } from 'tamber-shared/records'
import { i18n } from '@/i18n/i18n'
import { mobileAgentLabel } from '@/models/agents/agent-names'
import {
  isProviderShareAgentDeviceId,
  resolveAgentLocationPick,
  type SessionAgentSwitchIntent,
} from '@/models/agents/agent-switch-intent'
import { type ConfirmRequest, showConfirm } from '@/ui/sheets/confirm'

type Ask = (request: ConfirmRequest) => Promise<boolean>

/** Two agents don't understand a task in the same way. What is already settled isn't asked again. */
export async function confirmMobileSessionAgentSwitch(
  agentKind: AgentKind,
  isConfirmed: boolean,
  ask: Ask = showConfirm,
): Promise<boolean> {
  if (isConfirmed) return true
  const agent = mobileAgentLabel(agentKind)
  return ask({
    title: i18n.t('models.agentSwitch.confirmTitle', { agent }),
    message: i18n.t('models.agentSwitch.confirmMessage', { agent }),
    cancelLabel: i18n.t('models.agentSwitch.cancel'),
    confirmLabel: i18n.t('models.agentSwitch.confirm'),
    cancelable: true,
  })
}

export type RelocationTarget = { kind: 'device'; name: string } | { kind: 'host'; name: string }

export function confirmMobileAgentRelocation(
  { kind, name }: RelocationTarget,
  hasNativeHistory: boolean,
  ask: Ask = showConfirm,
): Promise<boolean> {
  // A host called 'Desk' gives titleHost, a host with an empty name titleHostUnnamed, and a device
  // titleOther whatever its name.
  const title = kind === 'device' ? 'titleOther' : name ? 'titleHost' : 'titleHostUnnamed'
  return ask({
    title: i18n.t(`models.agentRelocation.${title}`, { device: name, host: name }),
    message: i18n.t(`models.agentRelocation.${hasNativeHistory ? 'messageNativeHistory' : 'message'}`),
    cancelLabel: i18n.t('models.agentRelocation.cancel'),
    confirmLabel: i18n.t('models.agentRelocation.confirm'),
    cancelable: true,
  })
}

interface LocationRequest {
  /** Whether this task's agent can go elsewhere at all. */
  movable: boolean
  session: OpenRecord
  intent: SessionAgentSwitchIntent | null
  sourceAgentKind: AgentKind
  targetAgentKind: AgentKind
  catalogDeviceId: string | null
  deviceName: (deviceId: string) => string
  hostName: string
}

/** Where the agent runs after a pick: nothing in it when it stays, null when the user changed their mind. */
export async function confirmAgentLocationForPick(
  request: LocationRequest,
  ask: Ask = showConfirm,
): Promise<{ agentDeviceId?: string | null } | null> {
  const { movable, session, catalogDeviceId, sourceAgentKind, targetAgentKind, deviceName, hostName } = request
  const { relocateTo, needsConfirm } = resolveAgentLocationPick(request)
  // Undefined means that the agent stays. Null is a real target, the task's own computer, so a
  // test for falsy values would swallow the way home.
  if (relocateTo === undefined) return {}
  // Comes before the question, so nobody is asked about a move that cannot happen. The caller gets
  // the same null as for a refusal.
  if (!movable) return null
  if (needsConfirm) {
    // The message about native history is used only when the agent kind stays the same and neither
    // the old nor the new place is a provider share.
    const isShared = [session.agentDeviceId, catalogDeviceId].some(isProviderShareAgentDeviceId)
    const target: RelocationTarget = catalogDeviceId
      ? { kind: 'device', name: deviceName(catalogDeviceId) }
      : { kind: 'host', name: hostName }
    if (!(await confirmMobileAgentRelocation(target, sourceAgentKind === targetAgentKind && !isShared, ask)))
      return null
  }
  return { agentDeviceId: relocateTo }
}
