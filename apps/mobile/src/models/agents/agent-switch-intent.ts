import { AGENT_KINDS, type AgentKind } from 'tamber-shared/agent-kind'
import type { FastMode } from 'tamber-shared/channels'
import type { OpenRecord } from 'tamber-shared/records'
import type { MobileAgentCapabilities } from '@/device-link/provider/catalogs/agent-capabilities'
import { asRecord, own, readName, readOneOf, readText } from '@/lib/read-record'

/** With what a task goes on once its next message is sent. */
export interface SessionAgentSwitchIntent {
  targetAgentKind: AgentKind
  model: string
  providerId: string | null
  effort?: string
  fastMode?: FastMode
  /** Missing: where it runs now. Null: on the computer that holds the task. */
  agentDeviceId?: string | null
}

const isFastMode = (value: unknown): value is FastMode => typeof value === 'boolean' || value === 'ultrafast'

export function normalizeSessionAgentSwitchIntent(value: unknown): SessionAgentSwitchIntent | null {
  const record = asRecord(value)
  const targetAgentKind = readOneOf(record?.targetAgentKind, AGENT_KINDS)
  const model = readName(record?.model)
  if (!record || !targetAgentKind || !model) return null
  const { providerId = null, effort = '', fastMode, agentDeviceId } = record
  const isValid =
    (providerId === null || readText(providerId) !== null) &&
    readText(effort) !== null &&
    (fastMode === undefined || isFastMode(fastMode)) &&
    (agentDeviceId == null || readName(agentDeviceId) !== null)
  if (!isValid) return null
  return {
    ...{ targetAgentKind, model, providerId: providerId as string | null },
    ...(effort !== '' && { effort: effort as string }),
    ...(isFastMode(fastMode) && { fastMode }),
    ...(agentDeviceId !== undefined && { agentDeviceId: agentDeviceId as string | null }),
  }
}

/** An agent that is reached through another computer can't be exchanged from here. */
export const supportsMobileSessionAgentSwitch = (
  session: OpenRecord,
  capabilities: MobileAgentCapabilities | null,
): boolean => capabilities?.supportsSessionAgentSwitch === true && !session.remoteHostId

export const sessionAgentRunsOnOtherComputer = (session: OpenRecord | null | undefined): boolean =>
  readName(session?.agentDeviceId) !== null

export const intentChangesAgentLocation = (intent: SessionAgentSwitchIntent | null): boolean =>
  intent?.agentDeviceId !== undefined

/** Where the agent works from the next message on; null on the computer that holds the task. */
export const effectiveAgentDeviceId = (session: OpenRecord, intent: SessionAgentSwitchIntent | null): string | null =>
  intent?.agentDeviceId === undefined ? readName(session.agentDeviceId) : intent.agentDeviceId

export interface AgentLocationPick {
  /** Missing when the agent stays where it is. */
  relocateTo?: string | null
  needsConfirm: boolean
}
interface LocationPickInput {
  session: OpenRecord
  intent: SessionAgentSwitchIntent | null
  /** The computer that offered the model; null for the one that holds the task. */
  catalogDeviceId: string | null
}

export function resolveAgentLocationPick({ session, intent, catalogDeviceId }: LocationPickInput): AgentLocationPick {
  if (catalogDeviceId === readName(session.agentDeviceId)) return { needsConfirm: false }
  return { relocateTo: catalogDeviceId, needsConfirm: catalogDeviceId !== effectiveAgentDeviceId(session, intent) }
}

export type AgentSwitchLocationTarget =
  { kind: 'named'; name: string } | { kind: 'thisComputer' } | { kind: 'otherComputer' }

/** Where an agent went, as the conversation remembers it. */
export function readAgentSwitchLocationTarget(record: OpenRecord): AgentSwitchLocationTarget | null {
  if (!Object.hasOwn(record, 'toAgentDeviceId')) return null
  const name = readText(own(record, 'toAgentDeviceName'))?.trim()
  if (name) return { kind: 'named', name }
  return { kind: record.toAgentDeviceId === null ? 'thisComputer' : 'otherComputer' }
}

const PROVIDER_SHARE_AGENT_DEVICE_PREFIX = 'share:'
/** The agent runs on somebody else's account, not on a computer of one's own. */
export const isProviderShareAgentDeviceId = (value: unknown): boolean =>
  typeof value === 'string' &&
  value.startsWith(PROVIDER_SHARE_AGENT_DEVICE_PREFIX) &&
  value.length > PROVIDER_SHARE_AGENT_DEVICE_PREFIX.length
