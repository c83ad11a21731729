/*
 * Puts six rows through the sort once and compares the whole order, so each rule and each fallback
 * between the rules shows in one list.
 */
import { expect, test } from 'vitest'
import { sortPluginItems } from './sort-plugin-items'

test('plugins stand as the user ordered them, then those used last, then the newest', () => {
  const row = (key: string, pluginOrder?: object) => ({ key, item: { pluginOrder } }) as never
  const rows = [
    row('old', { addedAt: 1 }),
    row('new', { addedAt: 2 }),
    row('spoilt', { recentIndex: -1 }),
    row('before', { recentIndex: 4 }),
    row('last', { recentIndex: 0 }),
    row('ordered', { addedAt: 1 }),
  ]
  const keys = sortPluginItems(rows, ['ordered']).map(({ key }) => key)
  // The recentIndex -1 of 'spoilt' is out of range and it has no addedAt, so it counts as added at
  // 0 and ends behind 'old'.
  expect(keys).toEqual(['ordered', 'last', 'before', 'new', 'old', 'spoilt'])
})
