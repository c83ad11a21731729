/*
 * Exercises the team parsers, label and role naming, and the remembered roles through their public
 * functions. The cases show two manners of reading: requests and role lists are refused with a
 * message, while lists of devices and workers lose only the entries that make no sense. Shared
 * fixtures are valid on their own, and each case spreads one and changes what it tests. Several
 * expected values rest on the default limits and lengths, so a change to those shows up here.
 */
import { describe, expect, it } from 'vitest'
import {
  parseBrumeExecutionDevices,
  parseBrumeRemoteWorkerBridgeRequest,
  parseBrumeRemoteWorkerOpenRequest,
} from './remote-workers.ts'
import {
  brumeWorkerSlotState,
  parseBrumeCollaborationSettings,
  parseBrumeTeamWorkers,
  readBrumeCollabPolicy,
} from './team.ts'
import { createWorkerLabel, normalizeBrumeWorkerLabel, resolveBrumeWorkerRoleName } from './worker-names.ts'
import { parseBrumeWorkerRoles, parseBrumeWorkerRolesMutation, withRememberedBrumeRole } from './worker-roles.ts'

describe('opening a worker on another computer', () => {
  // Valid as it stands, with a padded title, a null agent device and no lead title, so trimming, a
  // kept null and the empty lead title are covered by the same case.
  const request = {
    ...{ sessionId: 'w1', agentKind: 'codex', permissionMode: 'auto', title: ' Worker ', agentDeviceId: null },
    lead: { leadSessionId: 'l1', workerLabel: 'tester' },
  }
  it('takes what fits, trimmed', () => {
    // The blank directory and the unknown key `more` must both be absent from the result.
    expect(parseBrumeRemoteWorkerOpenRequest({ ...request, workingDir: '  ', fastMode: 'ultrafast', more: 1 })).toEqual(
      {
        ...{ ...request, title: 'Worker', fastMode: 'ultrafast' },
        lead: { leadSessionId: 'l1', leadTitle: '', workerLabel: 'tester' },
      },
    )
  })
  // Rows with two faults pin the order of the checks: a bad `sessionId` is named before a bad
  // `agentKind`, and a blank title before the missing worker label.
  it.each([
    [{ sessionId: 'a b', agentKind: 'x' }, 'sessionId must be a safe id'],
    [{ agentKind: 'x' }, 'invalid agentKind'],
    [{ fastMode: 'true' }, 'fastMode must be boolean'],
    [{ workingDir: '/a\nb' }, 'workingDir contains control characters'],
    [{ agentDeviceId: '' }, 'agentDeviceId must be a device or shared provider id'],
    [{ title: ' ', lead: { leadSessionId: 'l' } }, 'title is required'],
    [{ lead: { leadSessionId: 'l', workerLabel: 'x'.repeat(33) } }, 'value too long'],
  ])('names the first fault of %o', (change, message) => {
    // The change replaces whole top-level fields, so a row that gives `lead` must repeat a valid
    // `leadSessionId` to get as far as the fault it means.
    expect(() => parseBrumeRemoteWorkerOpenRequest({ ...request, ...change })).toThrow(`[INVALID_PARAMS] ${message}`)
  })
  it('lets a worker report each message once', () => {
    const bridge = { sessionId: 'w', leadSessionId: 'l', tool: 'send_to_lead', args: {} }
    expect(
      parseBrumeRemoteWorkerBridgeRequest({ ...bridge, reportedInputClientIds: ['a', 'b', 'a'] })
        .reportedInputClientIds,
    ).toEqual(['a', 'b'])
    // One more than the 64 ids that a request may report, all of them different, so only the count
    // can be at fault.
    const many = Array.from({ length: 65 }, (_, at) => `i${at}`)
    expect(() => parseBrumeRemoteWorkerBridgeRequest({ ...bridge, reportedInputClientIds: many })).toThrow('bridge')
  })
})

it('skips computers and workers that make no sense', () => {
  expect(parseBrumeExecutionDevices({ devices: [{ deviceId: 'a' }, { name: 'b' }] })).toEqual([
    { deviceId: 'a', name: 'a', platform: null, supported: false },
  ])
  // The first worker stays although its status is unknown and its device lacks a
  // `remoteSessionId`: the status falls back to idle and the device is left out. The second has no
  // session id and the third is no record, so both are skipped.
  const workers = [{ id: 'w', sessionId: 's', status: 'odd', executionDevice: { deviceId: 'x' } }, { id: 'w' }, 7]
  expect(parseBrumeTeamWorkers(workers)).toEqual([
    {
      ...{ workerId: 'w', sessionId: 's', role: 'developer', label: null, status: 'idle', focused: false },
      ...{ agentKind: 'claude-code', model: null, effort: null, title: null },
    },
  ])
})

it('counts the places of a team', () => {
  // Neither 3.5 nor -1 is taken as a limit, so the defaults of 5 and 8 apply: 4 workers are ok, 5
  // reach the soft limit and 8 the hard one.
  const settings = parseBrumeCollaborationSettings({ workerSoftLimit: 3.5, workerHardLimit: -1 })
  expect([4, 5, 8].map((count) => brumeWorkerSlotState(Array(count).fill(0), settings))).toEqual(['ok', 'soft', 'hard'])
  // Enabled for projects says nothing about dialogues, so the answer is unsupported even though
  // `effectiveEnabled` is true.
  expect(readBrumeCollabPolicy({ effectiveEnabled: true, collabWorkspaceKind: 'project' }, 'dialogue')).toEqual({
    ...{ enabled: false, unsupported: true },
  })
})

// In the first row the run ` & ` becomes one hyphen and the one left by `!` is cut off. The third
// shows that taken labels are compared without regard to case. The last is cut to 24 characters
// before its suffix is added.
it.each([
  ['  Code & Docs! ', [], 'code-docs'],
  ['***', [], 'worker'],
  ['developer', ['Developer', 'developer-2'], 'developer-3'],
  ['x'.repeat(40), ['x'.repeat(24)], `${'x'.repeat(24)}-2`],
])('labels a worker: %s beside %o', (role, taken, expected) => {
  const label = createWorkerLabel(role, taken)
  expect(label).toBe(expected)
  // A created label must pass the rules for typed labels unchanged.
  expect(normalizeBrumeWorkerLabel(label)).toEqual({ ok: true, value: label })
})

it('knows a built-in role by its name in the user’s language', () => {
  // Translates only one role, so the second check falls through to the typed name, trimmed but
  // with its capital kept.
  const german = (role: string) => (role === 'tester' ? 'Prüferin' : role)
  expect(resolveBrumeWorkerRoleName(' PRÜFERIN ', german)).toBe('tester')
  expect(resolveBrumeWorkerRoleName(' Architect ', german)).toBe('Architect')
})

describe('remembered roles', () => {
  // A complete route. Null is a valid `providerId`, while the undefined one in the third row below
  // is refused.
  const route = { agent: 'pi', agentDeviceId: null, model: 'm', effort: '', fast: false, providerId: null }
  // `a ` and `a` count as the same role once trimmed, and 33 roles are one too many.
  it.each([
    [{ roles: [{ role: 'a ' }, { role: 'a' }] }, 'Duplicate worker role'],
    [{ roles: Array.from({ length: 33 }, (_, at) => ({ role: `r${at}` })) }, 'Invalid worker roles payload'],
    [{ roles: [{ role: 'a', model: { ...route, providerId: undefined } }] }, 'Invalid worker role model'],
  ])('are refused as a whole: %#', (value, message) => {
    expect(() => parseBrumeWorkerRoles(value)).toThrow(message)
  })
  it('come without defaults that lack an agent, and without a task that is too long', () => {
    // The defaults choose `pi`, for which this map has no route, so they are dropped as a whole.
    // The overlong task is dropped alone and its role stays. `A` and `a` are not duplicates, as
    // case matters here.
    const agents = { codex: route, 'claude-code': route }
    const roles = [{ role: 'A', task: 'x'.repeat(2_001) }, { role: 'a' }]
    expect(parseBrumeWorkerRoles({ roles, defaults: { agent: 'pi', permission: 'auto', agents } })).toEqual({
      roles: [{ role: 'A' }, { role: 'a' }],
    })
  })
  it('keep the last used first, and never more than a phone will read', () => {
    // A full list whose last entry is the one remembered below: it must move to the front, keep
    // its permission and lose the old task, which the mutation doesn't repeat.
    const full = Array.from({ length: 32 }, (_, at) => ({ role: `r${at}`, permission: 'auto' as const, task: 'old' }))
    const mutation = parseBrumeWorkerRolesMutation({
      kind: 'remember',
      role: 'r31',
      choice: { agent: 'pi', route: null },
    })
    expect(withRememberedBrumeRole(full, mutation)[0]).toEqual({ role: 'r31', permission: 'auto' })
    // Adding a new role to 32 would make 33, which the parser refuses, so parsing the result
    // proves that one was let go.
    const next = withRememberedBrumeRole(full, { kind: 'remember', role: 'new' })
    expect(() => parseBrumeWorkerRoles({ roles: next })).not.toThrow()
    expect(() => parseBrumeWorkerRolesMutation({ kind: 'rename', role: 'a' })).toThrow('Invalid worker roles mutation')
  })
})
