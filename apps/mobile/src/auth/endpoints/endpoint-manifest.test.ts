/*
 * Pins down which source a manifest is taken from, what may be cached and which failures are worth
 * a retry. Most cases go through `resolve`, which feeds the resilient resolver scripted answers in
 * place of the network.
 */
import { expect, test, vi } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { REALM_MANIFESTS } from './builtin-manifests'
import { classifyEndpointManifestFailure, resolveMobileEndpointManifest } from './endpoint-manifest'
import { type ResilientManifestOptions, resolveResilientEndpointManifest } from './resilient-endpoint-manifest'

const official = `${REALM_MANIFESTS.cn.cdnBaseUrl}/endpoint.json`
const trusted = JSON.stringify(REALM_MANIFESTS.cn)
/**
 * Valid in form, but its auth service lies outside the realm's domain, so it parses and still
 * fails the trust test.
 */
const foreign = JSON.stringify({ ...REALM_MANIFESTS.cn, authApiBaseUrl: 'https://evil.example' })
const mirror = 'https://mirror.example/endpoint.json'

/**
 * Asks for the "cn" manifest with one mirror. A number stands for an HTTP status, and an address
 * without an answer gives 500, a failure that lets the resolver move on to its next source.
 */
function resolve(answers: Record<string, string | number>, options: Partial<ResilientManifestOptions> = {}) {
  return resolveResilientEndpointManifest({
    region: 'cn',
    sourceUrl: official,
    mirrorUrls: [mirror],
    clock: new ManualClock(),
    fetchText: async (url) => {
      const answer = answers[url] ?? 500
      return typeof answer === 'string' ? { ok: true, text: answer } : { ok: false, detail: `http-${answer}` }
    },
    ...options,
  })
}

test('this edition answers for its own realm without a request', async () => {
  expect(await resolveMobileEndpointManifest('cn')).toMatchObject({ ok: true, source: 'bundled' })
  expect(await resolveMobileEndpointManifest('global')).toEqual({ ok: false, reason: 'quenmar-region-mismatch' })
})

// With `{ [official]: 404, [mirror]: trusted }` the good mirror is not used: a 404 counts as the
// source's own refusal. In the last case the source and the mirror both give 500, and the built-in
// copy belongs to the official address only.
test.each([
  ['the source', { [official]: trusted }, {}, { source: 'network' }],
  ['a mirror when the source is down', { [mirror]: trusted }, {}, { source: 'mirror' }],
  ['no mirror that points elsewhere', { [mirror]: foreign }, {}, { source: 'bundled' }],
  ['nothing when the source refuses', { [official]: 404, [mirror]: trusted }, {}, { reason: 'fetch-failed:http-404' }],
  ['nothing over http', {}, { sourceUrl: 'http://cdn.example/e.json' }, { reason: 'invalid-manifest-url' }],
  [
    'nothing built in for another source',
    {},
    { sourceUrl: 'https://x.example/e.json' },
    { reason: 'fetch-failed:http-500' },
  ],
])('a manifest is taken from %s', async (_name, answers, options, expected) => {
  expect(await resolve(answers as Record<string, string | number>, options)).toMatchObject(expected)
})

test('only a manifest that stays within the trusted domains is cached, and it is read back for its own source', async () => {
  const writeCache = vi.fn(async (_record: unknown) => undefined)
  await resolve({ [official]: foreign }, { writeCache })
  expect(writeCache).not.toHaveBeenCalled()
  // The source gives 500 here, so the mirror supplies the text, yet the record is filed under the
  // official address. That is why the read below finds it for that source and not for another.
  await resolve({ [mirror]: trusted }, { writeCache })
  const readCache = async () => writeCache.mock.calls[0]?.[0]
  expect(await resolve({}, { readCache, bundledText: '' })).toMatchObject({ source: 'cache' })
  const sourceUrl = 'https://x.example/e.json'
  expect(await resolve({}, { readCache, bundledText: '', sourceUrl })).toMatchObject({ ok: false })
})

test('a failure is worth a retry only when it can pass by itself', () => {
  const reasons = [
    'http-500',
    'http-429',
    'http-408',
    'timeout-2500ms',
    '',
    'http-404',
    'http-403',
    'missing-manifest-base-url',
  ]
  const network = reasons.filter((detail) => classifyEndpointManifestFailure(`fetch-failed:${detail}`) === 'network')
  expect(network).toEqual(['http-500', 'http-429', 'http-408', 'timeout-2500ms', ''])
  // A reason without the `fetch-failed` prefix means that a manifest did arrive and was turned
  // down.
  expect(classifyEndpointManifestFailure('region-mismatch:cn:global')).toBe('config')
})
