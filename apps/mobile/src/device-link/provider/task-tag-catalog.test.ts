/*
 * Checks the tag cache for which list object it hands back, what an eviction removes and which
 * entry gives way when it is full. The cache is module-wide, so it is reset before each test.
 */
import { beforeEach, expect, test } from 'vitest'
import {
  evictTaskTagCatalog,
  readTaskTagCatalog,
  resetTaskTagCatalogCache,
  taskTagCacheGeneration,
  writeTaskTagCatalog,
} from './task-tag-catalog'

const tag = (id: string, fields: object = {}) => ({
  id,
  name: id,
  color: 'red',
  revision: 1,
  favoriteOrder: null,
  ...fields,
})
beforeEach(resetTaskTagCatalogCache)

test('equal tags keep the list that screens hold, and colours survive a push that names none', () => {
  const written = writeTaskTagCatalog('me', 'pc', [tag('b'), tag('a'), tag('x', { color: 'neon' })], ['red'])
  // The unknown colour 'neon' costs x its place, and the rest come back sorted.
  expect(written?.tags.map(({ id }) => id)).toEqual(['a', 'b'])
  // Another order and an explicit false for nameCustomized still count as equal.
  const again = writeTaskTagCatalog('me', 'pc', [tag('a', { nameCustomized: false }), tag('b')])
  expect(again?.tags).toBe(written?.tags)
  expect(again?.supportedColors).toEqual(['red'])
  expect(readTaskTagCatalog('you', 'pc')).toBeUndefined()
})

test('an eviction drops the computer for every account and outdates answers on their way', () => {
  writeTaskTagCatalog('me', 'pc', [])
  writeTaskTagCatalog('you', 'pc', [])
  // The eviction raises the computer's count from 0 to 1, which changes this string.
  const generation = taskTagCacheGeneration('pc')
  evictTaskTagCatalog('pc')
  expect([readTaskTagCatalog('me', 'pc'), readTaskTagCatalog('you', 'pc')]).toEqual([undefined, undefined])
  expect(taskTagCacheGeneration('pc')).not.toBe(generation)
})

test('the 33rd catalogue pushes out the one written longest ago', () => {
  for (let at = 0; at < 32; at++) writeTaskTagCatalog('me', `pc${at}`, [])
  // Writing pc0 again makes it the newest, so pc1 is now the oldest.
  writeTaskTagCatalog('me', 'pc0', [])
  writeTaskTagCatalog('me', 'new', [])
  expect([readTaskTagCatalog('me', 'pc0') !== undefined, readTaskTagCatalog('me', 'pc1')]).toEqual([true, undefined])
})
