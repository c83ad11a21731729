/*
 * Pins the sentences and results of the parsers for organisation-run providers, and what the
 * general list of models keeps of an older or partly bad answer. Two builders make a sound
 * directory with a single model, and cases override parts of it, so that a refusal can be traced
 * to the part that was changed. Refusals are compared word for word, because the message is part
 * of the parser's result.
 */
import { expect, test } from 'vitest'
import { parseListModelsResponse, parseModelDisplayPricing } from './model-access-list.ts'
import { parseByokCredentialsResponse, parseByokProvidersResponse } from './organization-keys.ts'

/**
 * Overrides are spread last and replace a whole field: `chat({ perAgent: {} })` leaves codex
 * listed as an agent but without an entry of its own.
 */
const chat = (more: object = {}) => ({
  id: 'm',
  name: 'M',
  agents: ['codex'],
  perAgent: { codex: { wireProtocol: 'openai-completions' } },
  ...more,
})
/**
 * The first argument is the only model of the only provider; the second replaces fields of the
 * envelope around it.
 */
const directory = (model: object, more: object = {}) => ({
  schemaVersion: 1,
  organizationId: 'aurora',
  revision: 'r1',
  providers: [{ id: 'byok-lab', name: 'Lab', connectionRevision: 1, models: [model] }],
  ...more,
})

// `{ id: 'm' }` fails for its missing agents before its ID is looked at, and 300 characters are
// too many for an ID without the provider's prefix, where the limit is 256.
test.each([
  [directory(chat(), { revision: 1 }), 'Invalid BYOK provider directory'],
  [directory({ id: 'm' }), 'BYOK chat models require explicit engine protocols'],
  [directory(chat({ id: 'a*' })), 'Invalid or duplicate BYOK model ID'],
  [directory(chat({ id: 'x'.repeat(300) })), 'Invalid or duplicate BYOK model ID'],
  [directory({ id: 'v', name: 'V', agents: [], mode: 'video_generation' }), 'Invalid BYOK media native protocol'],
  [directory(chat({ perAgent: {} })), 'Invalid BYOK engine'],
  [
    directory(chat({ perAgent: { codex: { wireProtocol: 'anthropic-messages' } } })),
    'Unsupported BYOK engine protocol',
  ],
  [directory(chat({ contextWindow: -1 })), 'Invalid BYOK model metadata'],
])('the first fault of a directory has its sentence: %#', (value, error) => {
  expect(parseByokProvidersResponse(value)).toEqual({ ok: false, error })
})

// The prefix `byok-lab/` lifts the limit to 448, so these 309 characters pass. The completions
// protocol must also survive, though the general check is shown another one in its place.
test('what the general check would refuse comes back as it was sent', () => {
  const id = `byok-lab/${'x'.repeat(300)}`
  const parsed = parseByokProvidersResponse(directory(chat({ id, nativeApi: 'openai-completions' })))
  expect(parsed.ok && parsed.value.providers[0]?.models[0]).toMatchObject({
    id,
    nativeApi: 'openai-completions',
    perAgent: { codex: { wireProtocol: 'openai-completions' } },
  })
})

// Plain http passes for the local machine but not for another private address. A bare question
// mark is refused although it carries no query, and a pending credential may not carry an
// endpoint.
test.each([
  [{ status: 'ready', endpoint: 'http://localhost:1/v1', apiKey: 'k' }, true],
  [{ status: 'ready', endpoint: 'http://10.0.0.2/v1', apiKey: 'k' }, false],
  [{ status: 'ready', endpoint: 'https://a.example.com/?', apiKey: 'k' }, false],
  [{ status: 'pending', endpoint: 'https://a.example.com' }, false],
  [{ status: 'error', code: 'REVOKED' }, true],
])('credential %#: %s', (state, ok) => {
  const credential = { providerId: 'byok-lab', connectionRevision: 1, ...state }
  const value = { schemaVersion: 1, organizationId: 'aurora', credentials: [credential] }
  expect(parseByokCredentialsResponse(value).ok).toBe(ok)
})

// Under schema 2 `pi` goes, and with it the default and the `perAgent` entry that name it. In the
// last case the summary is left out while the sound items stay.
test('an older list loses the agents that it can’t know, a bad price costs nothing but itself', () => {
  const entry = { id: 'm', name: 'M', agents: ['claude-code', 'pi'], newSessionDefault: ['pi'], perAgent: { pi: {} } }
  const parsed = parseListModelsResponse({ schemaVersion: 2, models: [entry] })
  expect(parsed.ok && parsed.value.models[0]).toEqual({ id: 'm', name: 'M', agents: ['claude-code'] })
  const paid = { ...chat(), availability: 'available', displayPricing: { items: [{ price: 1 }] } }
  expect(parseListModelsResponse({ schemaVersion: 5, accountTier: 'paid', models: [paid] })).toMatchObject({
    value: { models: [{ availability: 'available' }] },
  })
  const quote = { price: 2, unit: 'tokens', quantity: 1 }
  expect(
    parseModelDisplayPricing({ items: [{ label: 'In', ...quote }], summary: { input: [{ ...quote, maxPrice: 2 }] } }),
  ).toEqual({ items: [{ label: 'In', ...quote }] })
})
