/*
 * Covers two rules for using a provider from another computer: which agents may reach it, and
 * which models and windows are passed on. Small records cast to the catalog types carry only the
 * fields that these rules read.
 */
import { expect, test } from 'vitest'
import type { CatalogModel, CatalogProvider } from './catalog-record.ts'
import {
  isLocalOnlyProviderForAgent,
  remoteInvocationModels,
  withEffectiveModelContextWindows,
} from './provider-lists.ts'

/**
 * The default is a built-in provider with an API key, which the last case below uses as it is.
 */
const provider = (more: object) =>
  ({ id: 'a', source: 'builtin', auth: { method: 'apiKey' }, routing: {}, models: {}, ...more }) as CatalogProvider
const oauth = (id: string, native?: string) => provider({ id, auth: { method: 'oauth', native } })

test('a subscription serves other computers only through the agent that it belongs to', () => {
  // The two codex subscriptions differ only by provider: the built-in id openai is reachable from
  // elsewhere, openai-2 is not. The chat protocol makes codex local even with an API key.
  const cases = [
    [oauth('openai'), 'codex', false],
    [oauth('openai-2', 'codex'), 'codex', true],
    [oauth('openai'), 'pi', true],
    [oauth('anthropic'), 'claude-code', true],
    [oauth('xai', 'xai'), 'pi', false],
    [provider({ routing: { codex: { wireProtocol: 'openai-chat' } } }), 'codex', true],
    [provider({}), 'codex', false],
  ] as const
  for (const [of, agent, isLocal] of cases)
    expect([of.id, isLocalOnlyProviderForAgent(of, agent)]).toEqual([of.id, isLocal])
})

test('another device gets the models that its owner has opened, with the windows that hold', () => {
  const model = (id: string, more = {}) => ({ id, contextWindow: 100, ...more }) as CatalogModel
  const whole = provider({
    models: { pi: [model('x', { contextWindowOverride: 50 }), model('y')] },
    imageModels: [{ id: 'x' }, { id: 'z' }],
    imageDefaults: { standard: 'x', draft: 'z' },
  })
  expect(remoteInvocationModels({ ...whole, remoteModelIds: ['x'] })).toMatchObject({
    ...{
      models: { pi: [{ id: 'x', contextWindow: 50 }] },
      imageModels: [{ id: 'x' }],
      imageDefaults: { standard: 'x' },
    },
  })
  // The text all is not a list of ids, so it opens nothing.
  expect(remoteInvocationModels({ ...whole, remoteModelIds: 'all' }).models.pi).toEqual([])
  // An override of 0 is ignored, and toBe checks that the very same object comes back.
  const same = provider({ models: { pi: [model('x', { contextWindowOverride: 0 })] } })
  expect(withEffectiveModelContextWindows(same)).toBe(same)
})
