/*
 * Checks the stored preferences of the home through the functions that the app itself calls,
 * against the same key-value store, and then the patches that menu choices lead to. The view
 * record is removed before each test because it lies under one fixed key, so a test would
 * otherwise begin with what the one before it saved.
 */
import { beforeEach, expect, test } from 'vitest'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { homeDisplayActionPatch } from '../menus/home-display-actions'
import { readHomeCollapsePreferences, saveHomeCollapsePreferences } from './home-account-preferences'
import { normalizeHomeViewPreferences, readHomeViewPreferences, saveHomeViewPreferences } from './home-view-preferences'

const KEY = 'zqt-tamber.mobile.home.view-preferences.v1'
const DEFAULTS = normalizeHomeViewPreferences(null)
beforeEach(() => keyValueStore.removeItem(KEY))

test('two quick changes both last, and so does what another version of the app stored', async () => {
  await keyValueStore.setItem(KEY, JSON.stringify({ sortBy: 'created', future: 1 }))
  // Started together, the saves still take turns: the third one finds 'codex' stored and clears
  // it. The blank name is replaced by the trimmed id.
  await Promise.all([
    saveHomeViewPreferences({ groupByProject: false }),
    saveHomeViewPreferences({ selectedDevice: { deviceId: ' pc ', name: '' }, vendorFilter: 'codex' }),
    saveHomeViewPreferences({ vendorFilter: 'all' }),
  ])
  expect(JSON.parse((await keyValueStore.getItem(KEY)) ?? '')).toEqual({
    ...{ sortBy: 'created', future: 1, groupByProject: false, deviceId: 'pc', deviceName: 'pc' },
  })
})

// '[]' and '42' are valid JSON, so here the defaults have to come from the normalizer and not from
// a failed parse.
test.each(['', '[]', '42', 'no JSON'])('a stored %j reads as nothing chosen', async (text) => {
  await keyValueStore.setItem(KEY, text)
  expect(await readHomeViewPreferences('me')).toEqual(DEFAULTS)
})

test('filters by projects and teammates are only for the account that made them', async () => {
  await saveHomeViewPreferences({
    projectFilter: { value: ['a'], owner: 'other' },
    teammateFilter: { value: 'none', owner: 'me' },
  })
  const { projectFilter, teammateFilter } = await readHomeViewPreferences('me')
  expect([projectFilter, teammateFilter]).toEqual(['all', 'none'])
})

test('of very many folded projects the latest stay folded', async () => {
  const collapsedProjectKeys = Array.from({ length: 250 }, (_, at) => `p${at}`)
  await saveHomeCollapsePreferences('me', { collapsedProjectKeys, pinnedCollapsed: true })
  // The first save has already cut the list to p50 up to p249. This one removes only the flag, and
  // the list has to come through the merge unchanged.
  await saveHomeCollapsePreferences('me', { pinnedCollapsed: null })
  expect(await readHomeCollapsePreferences('me')).toEqual({ collapsedProjectKeys: collapsedProjectKeys.slice(50) })
})

// A null patch means that the action names no choice or lacks its key. The toggles start from the
// defaults: 'time' is on, so choosing it leaves an empty list, and choosing 'cost' adds it behind.
test.each([
  ['sort.priority', { sortBy: 'priority' }],
  ['sort.anything', null],
  ['sort', null],
  ['filter.teammate:["a","b.c"]', { teammateFilter: ['["a","b.c"]'] }],
  ['filter.project:', null],
  ['filter.lastActivity.7d', { lastActivityFilter: '7d' }],
  ['taskInfo.cost', { taskInfoFields: ['time', 'cost'] }],
  ['taskInfo.time', { taskInfoFields: [] }],
  ['teammates.showCollapsedAvatars', { showCollapsedTeammateAvatars: false }],
])('the choice %s changes %o', (action, patch) => {
  expect(homeDisplayActionPatch(action, { ...DEFAULTS, teammateFilter: 'none' })).toEqual(patch)
})
