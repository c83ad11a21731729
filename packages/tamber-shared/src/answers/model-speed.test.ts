/*
 * Checks the speed tier rewrite in both directions with two fixtures that say the same thing, one
 * in each form. Identity is tested as well as content, since a payload without a change has to
 * come back as the same object.
 */
import { expect, test } from 'vitest'
import { decodeModelSpeedPayload, encodeModelSpeedPayload } from './model-speed.ts'

/**
 * Only `a` and the first session name a tier. `b`, `c` and `s2` have to pass through unchanged.
 */
const host = {
  sessions: [
    { id: 's1', fastMode: true, fastModeTier: 'ultrafast' },
    { id: 's2', fastMode: true },
  ],
  state: { fastByModel: { a: true, b: true, c: false }, fastByModelTiers: { a: 'ultrafast' } },
  providerModelMemory: { openai: { fast: true, fastTier: 'ultrafast' } },
}
const phone = {
  sessions: [
    { id: 's1', fastMode: 'ultrafast' },
    { id: 's2', fastMode: true },
  ],
  state: { fastByModel: { a: 'ultrafast', b: true, c: false } },
  providerModelMemory: { openai: { fast: 'ultrafast' } },
}

test('the ultrafast tier changes its form both ways, wherever a record holds it', () => {
  expect(decodeModelSpeedPayload('local-db:sessions:list', host)).toEqual(phone)
  // Decoding twice does no harm: a flag that already holds the word is not `true`, so the codec
  // leaves it.
  expect(decodeModelSpeedPayload('local-db:sessions:list', phone)).toBe(phone)
  expect(encodeModelSpeedPayload('tamber:session-sync', phone)).toEqual(host)
})

test('what has no tier, or belongs to another channel, is passed on untouched', () => {
  // `other` holds a full pair, but the walk does not enter a member of that name.
  const plain = { sessions: [{ fastMode: true }], other: { fastMode: true, fastModeTier: 'ultrafast' } }
  expect(decodeModelSpeedPayload('tamber:list-active', plain)).toBe(plain)
  expect(decodeModelSpeedPayload('local-db:messages:list', host)).toBe(host)
})
