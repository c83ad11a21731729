import { readProviderShareGroupSize } from 'tamber-shared/sharing/shared-provider-scrubbing'
import { asRecord, matches, readFitting, readName, readTrimmed } from '@/lib/read-record'
import { isProviderShareAgentDeviceId } from '../agents/agent-switch-intent'

const MAX_MEMBERS = 512
const GROUP_ID = /^[A-Za-z0-9._-]{1,128}$/

/** Names a provider of a computer; null stands for the one that holds the task. */
export const providerGroupEntryKey = (deviceId: string | null, providerId: string): string =>
  JSON.stringify([deviceId, providerId])

/** A provider that may stand in for others, as its computer lists it. */
interface GroupedProvider {
  id: string
  /** Other computers may use it. */
  remoteInvocationEnabled?: unknown
  group?: unknown
}
interface Member {
  /** Null for the provider that owns the group. */
  agentDeviceId: string | null
  providerId: string
  /** Which computer it is on, however it is reached. */
  computer: string
}

/** Providers on several computers that count as one. */
export interface MobileProviderGroups {
  /** How many computers, by the provider that stands for the group. */
  sizes: Map<string, number>
  /** The group that covers a provider of another computer. */
  memberOf: Map<string, { deviceId: string | null; providerId: string }>
  /** Need no place of their own in a list. */
  hidden: Set<string>
}

function readMembers(provider: GroupedProvider): Member[] {
  const members = asRecord(provider.group)?.members
  const read = readFitting(Array.isArray(members) ? members.slice(0, MAX_MEMBERS) : [], (member) =>
    readMember(member, provider.id),
  )
  const byKey = new Map<string, Member>()
  for (const member of read) {
    const key = providerGroupEntryKey(member.agentDeviceId, member.providerId)
    if (!byKey.has(key)) byKey.set(key, member)
  }
  return [...byKey.values()]
}

function readMember(value: unknown, ownerId: string): Member | null {
  const record = asRecord(value)
  const kind = record?.kind
  if (kind === 'local') return { agentDeviceId: null, providerId: ownerId, computer: 'local' }
  const agentDeviceId = readName(record?.agentDeviceId, 160)
  const providerId = readName(record?.providerId, 128)
  const isKnown = kind === 'device' || kind === 'share'
  if (!isKnown || !agentDeviceId || !providerId) return null
  if (isProviderShareAgentDeviceId(agentDeviceId) !== (kind === 'share')) return null
  const hostDeviceId = kind === 'share' ? readName(record?.hostDeviceId, 128) : null
  const computer = hostDeviceId ? `share-host:${hostDeviceId}` : `${kind}:${agentDeviceId}`
  return { agentDeviceId, providerId, computer }
}

interface GroupsInput {
  /** The computer that holds the task. */
  hostDeviceId: string
  hostProviders: readonly GroupedProvider[]
  /** Other computers, and what other people share. */
  catalogs: readonly { deviceId: string; providers: readonly GroupedProvider[] }[]
}

export function collectMobileProviderGroups(input: GroupsInput): MobileProviderGroups {
  const { hostDeviceId, hostProviders, catalogs } = input
  const sizes: MobileProviderGroups['sizes'] = new Map()
  const memberOf: MobileProviderGroups['memberOf'] = new Map()
  const owners = new Set<string>()
  for (const { deviceId, providers } of [{ deviceId: null, providers: hostProviders }, ...catalogs]) {
    for (const provider of providers) {
      if (provider.remoteInvocationEnabled !== true) continue
      const key = providerGroupEntryKey(deviceId, provider.id)
      const members = readMembers(provider)
      if (members.length === 0) {
        const size = isProviderShareAgentDeviceId(deviceId) ? readProviderShareGroupSize(provider) : null
        if (size !== null) sizes.set(key, size)
        continue
      }
      owners.add(key)
      sizes.set(key, new Set(members.map(({ computer }) => computer)).size)
      for (const { agentDeviceId, providerId } of members) {
        if (agentDeviceId === null || agentDeviceId === hostDeviceId) continue
        const memberKey = providerGroupEntryKey(agentDeviceId, providerId)
        if (!memberOf.has(memberKey)) memberOf.set(memberKey, { deviceId, providerId: provider.id })
      }
    }
  }
  // One that stands for a group itself always has its place.
  for (const owner of owners) memberOf.delete(owner)
  return { sizes, memberOf, hidden: new Set(memberOf.keys()) }
}

/** The group in which a task works now. */
export interface SessionProviderGroup {
  /** Null for the computer that holds the task. */
  deviceId: string | null
  providerId: string
}

export function parseSessionProviderGroup(reply: unknown, hostDeviceId: string): SessionProviderGroup | null {
  const group = asRecord(asRecord(reply)?.group)
  if (!group || !matches(GROUP_ID, group.providerId)) return null
  const { groupDeviceId = null, providerId } = group
  if (groupDeviceId === null || groupDeviceId === hostDeviceId) return { deviceId: null, providerId }
  return matches(GROUP_ID, groupDeviceId) ? { deviceId: groupDeviceId, providerId } : null
}

/** Which computer can tell what is left of a task's account. */
export type SessionUsageAccount = { kind: 'host' } | { kind: 'device'; deviceId: string } | { kind: 'unreadable' }

interface UsageAccountInput {
  agentDeviceId?: unknown
  remoteHostId?: unknown
  /** The task is somebody else's. */
  sharedTaskGuest?: boolean
  providerId?: unknown
}
export function resolveSessionUsageAccount(session: UsageAccountInput): SessionUsageAccount {
  const deviceId = readName(session.agentDeviceId)
  if (!deviceId || readTrimmed(session.remoteHostId)) return { kind: 'host' }
  const isHidden = isProviderShareAgentDeviceId(deviceId) || session.sharedTaskGuest
  return isHidden || !readTrimmed(session.providerId) ? { kind: 'unreadable' } : { kind: 'device', deviceId }
}
