/*
 * Checks model favorites in two halves: how lists and changes are parsed, and how sources
 * elsewhere become text and are read back. The first test takes one valid favorite and spoils it a
 * field at a time, so a refusal points at that field. The second makes round trips, then tries
 * texts and lengths that have to fail.
 */
import { expect, test } from 'vitest'
import {
  agentDeviceFavoriteSource,
  parseAgentDeviceFavoriteSource,
  parseModelFavoriteMutation,
  parseModelFavorites,
  parseProviderShareFavoriteSource,
  providerShareFavoriteSource,
  providerShareFavoriteWireKey,
} from './model-favorites.ts'

const favorite = { uid: 'a', providerId: 'zq', modelId: 'grok-4', agent: 'cc' }

test('one odd favorite refuses the list, and an update never changes which model it means', () => {
  // Unknown members are dropped in silence; only a wrong value in a known field refuses the list.
  expect(parseModelFavorites([{ ...favorite, fast: true, junk: 1 }])).toEqual([{ ...favorite, fast: true }])
  for (const odd of [{ fast: false }, { effort: 'turbo' }, { agent: 'claude-code' }, { providerId: '*' }, { uid: '' }])
    expect(() => parseModelFavorites([{ ...favorite, ...odd }])).toThrow('Invalid model favorite')
  expect(() => parseModelFavorites([favorite, favorite])).toThrow('Duplicate')
  const update = { kind: 'update', expected: favorite, item: { ...favorite, effort: 'high' } }
  // The item came with uid `a`, but an item's uid is not read: the result has an empty one.
  expect(parseModelFavoriteMutation(update)).toMatchObject({ item: { uid: '', effort: 'high' } })
  const renamed = { ...update, item: { ...favorite, modelId: 'xai/grok-4' } }
  expect(() => parseModelFavoriteMutation(renamed)).toThrow('identity cannot change')
})

test('sources elsewhere are read back as they were written, and nothing else is taken for one', () => {
  const source = { deviceId: 'd1', providerId: 'p1' }
  expect(agentDeviceFavoriteSource(source)).toBe('agent-device-favorite:["d1","p1"]')
  expect(parseAgentDeviceFavoriteSource(agentDeviceFavoriteSource(source))).toEqual(source)
  for (const text of [
    'd1',
    'agent-device-favorite:["a","b","c"]',
    'agent-device-favorite:["a",""]',
    'agent-device-favorite:{',
  ])
    expect(parseAgentDeviceFavoriteSource(text)).toBeNull()
  const share = (memberId: string, region = 'cn') => ({ shareId: 's', memberId, providerId: 'p', owner: { region } })
  expect(parseProviderShareFavoriteSource(providerShareFavoriteSource(share('m')))).toMatchObject({ memberId: 'm' })
  expect(parseProviderShareFavoriteSource(providerShareFavoriteSource(share('m', 'eu')))).toBeNull()
  // This source has 641 characters: within the 2,048 of a source, but over the 512 of a key.
  expect(providerShareFavoriteWireKey(share('m'.repeat(600)))).toBeNull()
  expect(() => providerShareFavoriteSource(share('m'.repeat(2_049)))).toThrow('Invalid shared')
})
