/*
 * These tests cover moving between the pages of the model picker, searching the flat list, and
 * when that list may stand in for the providers. The flat options carry just the fields that are
 * read here.
 */
import { expect, test } from 'vitest'
import type { MobileModelOption } from '@/device-link/provider/catalogs/agent-capabilities'
import {
  canUseFlatModelFallback,
  filterFlatModelOptions,
  findOptionsTarget,
  modelPickerSheetTitle,
  settleModelPickerSheetBack,
} from './picker-pages'

const option = (id: string, label: string) => ({ id, label, efforts: [] }) as unknown as MobileModelOption
const options = [option('sonnet-5', 'Sonnet 5'), option('gpt-6', 'GPT-6')]

test('an options page is about a model of the list, and leads back to it', () => {
  // A null provider sends the lookup to the flat options.
  const page = { kind: 'options', providerId: null, modelId: 'gpt-6' } as const
  expect(findOptionsTarget(page, [], options)).toMatchObject({ displayName: 'GPT-6', provider: null })
  // A model that has left the list still gives the sheet a title, its id.
  expect(modelPickerSheetTitle({ ...page, modelId: 'gone' }, [], options)).toBe('gone')
  // With a provider only the provider rows are searched, and there are none.
  expect(findOptionsTarget({ ...page, providerId: 'openai' }, [], options)).toBeNull()
  expect(settleModelPickerSheetBack(page)).toEqual({ next: { kind: 'models' }, close: false })
  expect(settleModelPickerSheetBack({ kind: 'models' }).close).toBe(true)
})

// The search is trimmed and lowercased, so blanks become an empty text, which both options
// contain.
test.each([
  [' GPT ', 1],
  ['5', 1],
  ['  ', 2],
  ['opus', 0],
])('a search for %j finds %i', (search, count) => expect(filterFlatModelOptions(options, search)).toHaveLength(count))

test('the agent’s own list stands in only where no providers are to be had', () => {
  const state = { providersUnsupported: true, loading: false, providersReady: false, providers: [] }
  expect(canUseFlatModelFallback({ ...state, browsingOtherAgent: false })).toBe(true)
  expect(canUseFlatModelFallback({ ...state, browsingOtherAgent: true })).toBe(false)
  expect(canUseFlatModelFallback({ ...state, providers: ['one'], browsingOtherAgent: false })).toBe(false)
})
