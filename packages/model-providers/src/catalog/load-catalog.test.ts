import { expect, test, vi } from 'vitest'
import { BUILT_IN_REGISTRY } from '../registry/built-in-registry.ts'
import { BUNDLED_CATALOG } from './built-in-catalog.ts'
import { type CatalogSurroundings, catalogUrlForLog, loadCatalogWithSource, resolveCatalogUrl } from './load-catalog.ts'

const HOME = 'https://home.example.com'
const fresh = (updatedAt: string, more: object = {}) =>
  JSON.stringify({
    version: '8',
    zephynModelMeta: { note: 1 },
    providers: [
      {
        id: 'acme',
        name: 'Acme',
        source: 'builtin',
        auth: { method: 'apiKey' },
        agents: ['codex'],
        routing: { codex: {} },
        models: { codex: [{ id: 'new', name: 'New', contextWindow: 1, efforts: [], defaultEffort: null }] },
      },
    ],
    modelRegistry: { ...BUILT_IN_REGISTRY, updatedAt },
    ...more,
  })
const load = (body: BodyInit | (() => Promise<Response>), around: Partial<CatalogSurroundings> = {}, log = vi.fn()) =>
  loadCatalogWithSource(
    { baseUrl: `${HOME}/`, log },
    { home: HOME, fetch: async () => (typeof body === 'function' ? body() : new Response(body)), ...around },
  )

test('a new catalogue adds providers and takes none away', async () => {
  const text = fresh('2027-01-01T00:00:00Z')
  const { catalog, source, accepted } = await load(text)
  expect([source, accepted]).toEqual(['remote', text])
  expect(catalog.providers.map((provider) => provider.id)).toEqual([
    'anthropic',
    'openai',
    'xai',
    'zq',
    'gemini',
    'acme',
  ])
  expect(catalog.modelRegistry?.updatedAt).toBe('2027-01-01T00:00:00Z')
})

test('an older registry gives way to the built-in one', async () => {
  const { catalog } = await load(fresh('2020-01-01T00:00:00Z'))
  expect(catalog.modelRegistry).toBe(BUILT_IN_REGISTRY)
})

const endless = () =>
  new ReadableStream({
    pull: (controller) => controller.enqueue(new Uint8Array(65_536).fill(32)),
  })

test.each<[string, BodyInit | (() => Promise<Response>)]>([
  ['damaged', '{"version":'],
  ['refused', fresh('2027-01-01T00:00:00Z', { providers: [] })],
  ['older', fresh('2020-01-01T00:00:00Z')],
  ['endless', endless()],
  ['silent', () => new Promise(() => {})],
  ['away', () => Promise.reject(new TypeError('fetch failed'))],
])('what was kept stays when the next one is %s', async (_, body) => {
  const kept = fresh('2026-12-24T00:00:00Z')
  const result = await load(body, { kept, budgetMs: 60, largestBytes: 4_194_304 })
  expect(result.source).toBe('kept')
  expect(result.accepted).toBeUndefined()
  expect(result.catalog.providers.at(-1)?.id).toBe('acme')
})

test('a silent first address leaves the second one its time', async () => {
  const text = fresh('2027-01-01T00:00:00Z')
  const result = await loadCatalogWithSource(
    { baseUrl: HOME, fallbackBaseUrl: `${HOME}/second` },
    {
      home: HOME,
      budgetMs: 500,
      fetch: (url) => (url.includes('/second/') ? Promise.resolve(new Response(text)) : new Promise(() => {})),
    },
  )
  expect(result.source).toBe('fallback')
})

test('a kept text that no longer holds is refused too, and named once', async () => {
  const log = vi.fn()
  const result = await load(() => Promise.reject(new Error('away')), { kept: '{}' }, log)
  expect(result.catalog).toBe(BUNDLED_CATALOG)
  expect(log.mock.calls.map(([, message]) => message)).toEqual([
    '[model-providers] kept catalog refused',
    '[model-providers] catalog refused',
  ])
})

test('only safe addresses are asked, and no log shows what they carry', async () => {
  const fetch = vi.fn()
  const log = vi.fn()
  const url = 'http://me:secret@example.com/c?key=hidden'
  await loadCatalogWithSource({ url, log }, { home: HOME, fetch })
  expect(fetch).not.toHaveBeenCalled()
  expect(JSON.stringify(log.mock.calls)).not.toMatch(/secret|hidden/)
  expect(catalogUrlForLog('nonsense')).toBe('[redacted invalid catalog URL]')
  expect(resolveCatalogUrl({ url: `${HOME}/api/model-catalog/catalog?registryMedia=0&a=b` })).toContain(
    'registryMedia=1&a=b',
  )
})
