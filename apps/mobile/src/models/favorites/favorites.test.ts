/*
 * Checks three promises about favorites and chosen agents: how a change is worded for the
 * computer, which of two answers wins, and that saving one choice keeps the others. The link and
 * the storage are small fakes, so the tests decide when an answer arrives and when a read fails.
 */
import type { RemoteModelFavorite } from 'tamber-shared/model-favorites'
import { expect, onTestFinished, test, vi } from 'vitest'
import { favoritesChanged } from '@/device-link/provider/push-listeners'
import { createDeferred } from '@/lib/deferred'
import { settle } from '@/lib/manual-clock'
import { EngineChoices } from './chosen-engines'
import { DeviceFavorites } from './device-favorites'
import { mobileFavoriteMutation } from './favorite-changes'

const held: RemoteModelFavorite = { uid: '1', providerId: 'xai', modelId: 'grok-4', agent: 'pi' }

test('a favorite travels in the words of the computer, and its model keeps the name under which it was saved', () => {
  const config = {
    providerId: 'xai',
    modelId: 'xai/grok-4',
    agent: 'claude-code',
    effort: '',
    fast: 'ultrafast',
  } as const
  // The agent turns from 'claude-code' into 'cc', the empty effort is left out, and 'ultrafast'
  // shrinks to true.
  const item = { providerId: 'xai', modelId: 'xai/grok-4', agent: 'cc', fast: true }
  expect(mobileFavoriteMutation({ add: config })).toEqual({ kind: 'add', item })
  // The model is sent as 'grok-4' from the held favorite, not as 'xai/grok-4' from the config, and
  // a false speed is left out.
  expect(mobileFavoriteMutation({ update: { ...config, effort: 'high', fast: false }, held })).toEqual({
    ...{ kind: 'update', expected: held },
    item: { providerId: 'xai', modelId: 'grok-4', agent: 'cc', effort: 'high' },
  })
})

test('what changes at the desk shows here, and an older answer never replaces a newer one', async () => {
  const answers = [createDeferred<RemoteModelFavorite[]>(), createDeferred<RemoteModelFavorite[]>()]
  // The mock has already recorded the running call, so the first request gets answers[0] and the
  // second answers[1].
  const invoke = vi.fn((_: string, channel: string) =>
    channel.endsWith(':get') ? (answers[invoke.mock.calls.length - 1] ?? answers[1])?.promise : Promise.resolve(null),
  )
  const link = { invoke: invoke as never, subscribe: async () => {}, unsubscribe: async () => {} }
  const favorites = new DeviceFavorites('pc', link)
  onTestFinished(favorites.follow())
  favoritesChanged.emit('another')
  // follow() made the first request, the event of 'another' is ignored, and this one makes the
  // second.
  favoritesChanged.emit('pc')
  answers[1]?.resolve([held])
  await settle()
  // The first request is answered last; its number is 1 while the counter stands at 2, so the
  // empty list is dropped.
  answers[0]?.resolve([])
  await settle()
  expect([favorites.state.get().items, invoke.mock.calls.length]).toEqual([[held], 2])
})

test('choosing an agent for a model costs no other choice, even when the storage could not be read at first', async () => {
  const key = 'zephyn:mobileModelPicker:v1:me'
  // 'cc' is no known agent kind here, so the entry 'odd' disappears with the first successful
  // save, while the unrelated favorites stay.
  const texts = new Map([[key, JSON.stringify({ favorites: ['kept'], engines: { a: 'pi', odd: 'cc' } })]])
  let isBroken = true
  const storage = {
    getItem: async (name: string) => {
      if (isBroken) throw new Error('not now')
      return texts.get(name) ?? null
    },
    setItem: async (name: string, text: string) => void texts.set(name, text),
    removeItem: async () => {},
  }
  const choices = new EngineChoices(storage, 'me')
  await choices.load()
  // The save reads before it writes, so the broken read stops it before anything stored is
  // overwritten.
  await expect(choices.save('b', 'codex')).rejects.toThrow('not now')
  isBroken = false
  await choices.save('b', 'codex')
  expect(JSON.parse(texts.get(key) ?? '')).toEqual({ favorites: ['kept'], engines: { a: 'pi', b: 'codex' } })
  await choices.save('a', null)
  expect(choices.state.get().engines).toEqual({ b: 'codex' })
})
