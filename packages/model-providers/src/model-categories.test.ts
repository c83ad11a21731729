/*
 * Pins the naming rules that sort models into categories, the weight of a declared mode or group
 * against the id, and the small helpers that format sizes and trim ids. Many cases sit on a
 * boundary, where a nearby rule would give another answer.
 */
import { expect, test } from 'vitest'
import {
  categorize,
  classifyModel,
  exclusiveXaiCatalogModelId,
  formatContextWindow,
  groupModelsForDisplay,
  isAgentSelectableModel,
  isChatEligible,
  isExclusiveXaiModelId,
  stripCodexGatewayWirePrefix,
} from './model-categories.ts'

// The davinci rule wants exactly three digits, so "03" misses it, and a bare "codex/" names no
// model behind the prefix.
test.each([
  ['anthropic/claude-opus', 'anthropic'],
  ['gpt-image-1', 'image'],
  ['gpt-4o-mini-tts', 'tts'],
  ['gpt-4o-realtime-preview', 'realtime'],
  ['text-davinci-003', 'other'],
  ['text-davinci-03', 'ungrouped'],
  ['codex/gpt-5', 'gpt-budget'],
  ['codex/', 'ungrouped'],
  ['x-ai/grok-4', 'grok'],
  ['gemini-2.5-pro', 'google'],
])('%s is %s', (id, category) => expect(categorize(id)).toBe(category))

test('a declared mode or group decides how a model is listed, but a painter never chats', () => {
  const china = { id: 'qwen-image', group: 'china' }
  expect([classifyModel(china), isChatEligible(china), isChatEligible({ ...china, id: 'qwen-max' })]).toEqual([
    'china',
    false,
    true,
  ])
  expect(classifyModel({ id: 'claude-x', mode: 'image_generation' })).toBe('image')
  const own = { id: 'my-image-talker', group: 'My models' }
  // The group is no known category, so it vouches for the model only when the provider is the
  // user's own. Otherwise "image" in the id decides.
  expect([isAgentSelectableModel(own), isAgentSelectableModel(own, { userProvider: true })]).toEqual([false, true])
  // A model without a sort order goes last, and a group stands where its first model does.
  const groups = groupModelsForDisplay([{ id: 'gpt-2', sortOrder: 2 }, { id: 'gpt-0' }, { id: 'grok-1', sortOrder: 1 }])
  expect(groups.map(({ models }) => models.map(({ id }) => id))).toEqual([['grok-1'], ['gpt-2', 'gpt-0']])
})

test('sizes are short, and prefixes come off only where they stand for something', () => {
  // The unit is chosen before rounding, so 999,999 stays in thousands and reads "1000K".
  const sizes = [200_000, 131_072, 1_048_576, 1_500_000, 2_500, 999_999, 400]
  expect(sizes.map(formatContextWindow)).toEqual(['200K', '131K', '1M', '1.5M', '3K', '1000K', '400'])
  // An id without a gateway prefix comes back untouched, with its leading space.
  expect([stripCodexGatewayWirePrefix(' OpenAI-Codex/GPT-5'), stripCodexGatewayWirePrefix(' gpt')]).toEqual([
    'GPT-5',
    ' gpt',
  ])
  expect(['grok-4', 'xai/grok-4[1M]', 'Grok-4', 'openrouter/grok-4', 'xai/'].map(isExclusiveXaiModelId)).toEqual([
    ...[true, true, false, false, false],
  ])
  expect(exclusiveXaiCatalogModelId(' grok-4[1m] ')).toBe('xai/grok-4')
})
