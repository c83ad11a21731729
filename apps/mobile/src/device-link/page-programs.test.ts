import { expect, test } from 'vitest'
import { stalePages } from '../../../../scripts/build-pages.mjs'

test('hidden pages run the program of their present source (else: node scripts/build-pages.mjs)', async () => {
  expect(await stalePages()).toEqual([])
})
