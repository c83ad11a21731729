/*
 * Plays phone actions against showcase groups and checks both the answer and the group that comes
 * out. Each test opens one group by its id and runs several actions in a row, so a later
 * expectation builds on what the earlier ones left behind.
 */
import { expect, test } from 'vitest'
import { showcaseGroups } from '../showcase/groups.ts'
import type { StoredGroup } from './host-groups.ts'
import { actOnServiceGroup } from './service-groups.ts'

const companions = [
  { botId: 'zephyn-default', name: 'Zephyn', avatar: '✨', avatarColor: '', status: 'active' },
] as const

function open(id: string) {
  let group = showcaseGroups(0).find((one) => one.id === id) as StoredGroup
  return (actionId: string, input = {}) => {
    const outcome = actOnServiceGroup(group, actionId, input, { now: 1, companions })
    // An action that changes nothing gives no group; the last one then stays for the next call.
    group = outcome?.group ?? group
    return { ...outcome?.result, group }
  }
}

test('what was missed is told newest first with the answer of who stood in, until it is read', () => {
  const act = open('mask-qa')
  const missed = [
    { messageId: 'mask-question-2', sequence: '3' },
    { messageId: 'mask-question', reply: { companion: { name: 'Zephyn' } } },
  ]
  expect(act('mask-mentions')).toMatchObject({ mentions: missed, hasMore: false })
  // The read mark already counts in this answer, and the next call, without readIds, shows that it
  // was kept.
  expect(act('mask-mentions', { readIds: ['mask-question'] })).toMatchObject({ mentions: [missed[0]] })
  expect(act('mask-mentions')).toMatchObject({ mentions: [missed[0]] })
})

test('a mask is looked at, switched off and given to nobody but an own companion', () => {
  const act = open('mask-qa')
  const save = (settings: object) => act('mask', { action: { type: 'save', settings } })
  expect(act('mask')).toMatchObject({ state: { status: 'enabled', revision: 1, self: { name: 'Ada' } } })
  // The refusal must leave the mask alone: the save after it gets revision 2, not 3.
  expect(() => save({ companionId: 'peer', enabled: true })).toThrow('INVALID_REQUEST')
  expect(save({ companionId: 'zephyn-default', enabled: false })).toMatchObject({
    state: { status: 'off', revision: 2 },
  })
})

test('who is removed is gone, and an ended group can still be read', () => {
  const act = open('settings-qa')
  expect(act('remove-member', { actorId: 'qa-wren' }).group).toMatchObject({ revision: 4, members: { length: 6 } })
  // Deleting only marks the group as archived, so its messages are still there.
  expect(act('delete').group).toMatchObject({ revision: 5, archived: true, messages: [{ id: 'qa-1' }] })
})
