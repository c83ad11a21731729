/*
 * Checks which logo a provider gets from its id or its routes, and how many pieces the quenmar
 * mark has by size.
 */
import { expect, test } from 'vitest'
import { resolveProviderLogoKind } from './provider-logos'
import { getQuenmarMarkPaths } from './quenmar-mark'

const to = (...upstreams: unknown[]) =>
  Object.fromEntries(upstreams.map((upstream, at) => [`agent${at}`, { upstream }]))

// A known id beats its routes, and routes that disagree give none. 'notx.ai' merely ends alike,
// and 'constructor' is a name that plain objects inherit.
test.each([
  ['deepseek', to('https://api.x.ai'), 'deepseek'],
  ['mine', to('https://{account}.openai.azure.com/v1'), 'azure'],
  ['mine', to('https://europe-west1-aiplatform.googleapis.com'), 'google'],
  ['mine', to('https://aiplatform.eu.rep.googleapis.com'), 'google'],
  ['mine', to('https://api.openai.com', 'https://chatgpt.com', 'no address', 7), 'openai'],
  ['mine', to('https://api.openai.com', 'https://api.x.ai'), null],
  ['mine', to('https://notx.ai'), null],
  ['constructor', undefined, null],
])('the provider %s with the routes %j shows the logo of: %s', (id, routing, kind) => {
  expect(resolveProviderLogoKind(id, routing)).toBe(kind)
})

test.each([
  [16, 25],
  [24, 33],
  [25, 49],
])('at a size of %d the mark has %d pieces', (size, count) => expect(getQuenmarMarkPaths(size)).toHaveLength(count))
