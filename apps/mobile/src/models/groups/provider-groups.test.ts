/*
 * Checks how provider groups are counted and which members they cover, how the group of a task is
 * read from a reply, and where the account of a task can be read. The small builders make loosely
 * typed input, so that malformed entries can be passed too.
 */
import { expect, test } from 'vitest'
import {
  collectMobileProviderGroups,
  providerGroupEntryKey as key,
  parseSessionProviderGroup,
  resolveSessionUsageAccount,
} from './provider-groups'

const device = (agentDeviceId: string, providerId = 'p') => ({ kind: 'device', agentDeviceId, providerId })
const share = (agentDeviceId: string, hostDeviceId?: string) => ({
  ...{ kind: 'share', agentDeviceId, hostDeviceId, providerId: 'p' },
})
/**
 * Without members the provider has no group field at all, which leads to the branch that reads a
 * size given by the provider.
 */
const provider = (id: string, members?: unknown[], more = {}) => ({
  ...{ id, remoteInvocationEnabled: true, ...(members && { group: { members } }) },
  ...more,
})
const collect = (hostProviders: object[], catalogs: { deviceId: string; providers: object[] }[] = []) =>
  collectMobileProviderGroups({ hostDeviceId: 'mac', hostProviders, catalogs } as Parameters<
    typeof collectMobileProviderGroups
  >[0])

test('a group counts computers, and covers its members unless they stand for a group themselves', () => {
  const members = [
    { kind: 'local' },
    device('attic'),
    device('attic'),
    device('mac'),
    device('studio'),
    device('share:x'),
  ]
  // Only true itself lets a provider stand for a group, so 'off' with 'yes' is skipped.
  const { sizes, hidden, memberOf } = collect(
    [provider('x', members), provider('off', members, { remoteInvocationEnabled: 'yes' })],
    [{ deviceId: 'studio', providers: [provider('p', [{ kind: 'local' }])] }],
  )
  // The four are local, attic, mac and studio: the second attic is a duplicate, and 'share:x' does
  // not fit the kind 'device'.
  expect(sizes.get(key(null, 'x'))).toBe(4)
  expect(sizes.has(key(null, 'off'))).toBe(false)
  // The host 'mac' is never listed as a member, and 'studio' is taken out again because its
  // provider owns a group.
  expect([...hidden]).toEqual([key('attic', 'p')])
  expect(memberOf.get(key('attic', 'p'))).toEqual({ deviceId: null, providerId: 'x' })
})

test('shares of one computer count once; a shared group tells its size itself', () => {
  // The first two share the host and count as one, 'share:3' has no host and counts by its own id,
  // and 'attic' is rejected because it is no share id.
  const members = [share('share:1', 'host'), share('share:2', 'host'), share('share:3'), share('attic')]
  const shared = { deviceId: 'share:4', providers: [provider('p', undefined, { groupSize: 3 })] }
  const { sizes } = collect([provider('x', members)], [shared])
  expect([sizes.get(key(null, 'x')), sizes.get(key('share:4', 'p'))]).toEqual([2, 3])
})

// The host's own id and a missing one both become null; a number or an id with a space fails the
// pattern, and the whole group is then null.
test.each([
  [
    { groupDeviceId: 'mac', providerId: 'p' },
    { deviceId: null, providerId: 'p' },
  ],
  [{ providerId: 'p' }, { deviceId: null, providerId: 'p' }],
  [
    { groupDeviceId: 'attic', providerId: 'p' },
    { deviceId: 'attic', providerId: 'p' },
  ],
  [{ groupDeviceId: 4, providerId: 'p' }, null],
  [{ providerId: 'a b' }, null],
])('a task in the group %j works in %j', (group, expected) => {
  expect(parseSessionProviderGroup({ group }, 'mac')).toEqual(expected)
})

// A blank remoteHostId counts as none, while a real one sends the question to the host before the
// provider is looked at.
test.each([
  [{ agentDeviceId: '', providerId: 'p' }, 'host'],
  [{ agentDeviceId: 'attic', remoteHostId: ' ', providerId: 'p' }, 'device'],
  [{ agentDeviceId: 'attic', remoteHostId: 'ssh', providerId: 'p' }, 'host'],
  [{ agentDeviceId: 'share:1', providerId: 'p' }, 'unreadable'],
  [{ agentDeviceId: 'attic' }, 'unreadable'],
])('the account of %j is read from: %s', (session, kind) => {
  expect(resolveSessionUsageAccount(session).kind).toBe(kind)
})
