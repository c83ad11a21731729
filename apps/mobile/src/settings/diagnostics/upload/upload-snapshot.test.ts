/*
 * Drives `uploadDiagnosticSnapshot` with fakes in place of consent, storage, chance and network.
 * The defaults in `upload` lead to a successful send, so each test changes just the input that
 * should alter the outcome and then checks the result, the request or what was never called.
 */
import { expect, test, vi } from 'vitest'
import { type DiagnosticUploadInput, uploadDiagnosticSnapshot } from './upload-snapshot'

const target = {
  region: 'cn',
  project: 'zephyn-logs',
  logstore: 'mobile',
  endpointHost: 'cn-hangzhou.log.aliyuncs.com',
}
const event = (fields: object = {}) => ({ at: 1_700_000_000_000, event: 'js stall', fields })

/**
 * `change` is spread last and so replaces a default. With a `fetch` in it, the spy that is
 * returned stays uncalled.
 */
function upload(change: Partial<DiagnosticUploadInput> = {}) {
  const fetch = vi.fn<DiagnosticUploadInput['fetch']>(async () => ({ status: 204 }))
  const result = uploadDiagnosticSnapshot({
    rawTarget: JSON.stringify(target),
    region: 'cn',
    consent: async () => true,
    // The bare string is no event; the count of 1 in the first test shows that it is dropped
    // without failing the rest.
    snapshot: async () => [event(), 'damaged'],
    // Equal bytes make the drawn code predictable: all ones give `3333-3333`.
    randomBytes: (count) => new Uint8Array(count).fill(1),
    fetch,
    appVersion: '1.0.0',
    platform: 'android',
    osVersion: '15',
    ...change,
  })
  return { result, fetch }
}

test('sends what can be read, under a code that every record carries', async () => {
  const { result, fetch } = upload()
  expect(await result).toEqual({ kind: 'uploaded', uploadCode: 'CN-3333-3333', count: 1 })
  const [url, init] = fetch.mock.calls[0] ?? []
  expect(url).toBe('https://zephyn-logs.cn-hangzhou.log.aliyuncs.com/logstores/mobile/track')
  const body = JSON.parse(String(init?.body))
  expect(body.__logs__).toMatchObject([{ uploadCode: 'CN-3333-3333', msg: '{"event":"js stall"}' }])
  expect(init).toMatchObject({ redirect: 'error', credentials: 'omit' })
})

// Bytes of 255 yield no code at all. The 1 MiB text fills the limit alone, so the JSON around it
// goes over. A 302 lies outside 200 to 299 and counts as refused.
test.each([
  ['an empty target', { rawTarget: '' }, 'unavailable'],
  ['a target of another region', { region: 'global' }, 'unavailable'],
  [
    'a host elsewhere',
    { rawTarget: JSON.stringify({ ...target, endpointHost: 'a.b.log.aliyuncs.com' }) },
    'unavailable',
  ],
  ['nothing recorded', { snapshot: async () => ['damaged'] }, 'empty'],
  ['no chance', { randomBytes: (count: number) => new Uint8Array(count).fill(255) }, 'failed'],
  ['too much', { snapshot: async () => [event({ text: 'x'.repeat(1024 * 1024) })] }, 'failed'],
  ['a refusal', { fetch: async () => ({ status: 302 }) }, 'failed'],
  ['no network', { fetch: () => Promise.reject(new Error('offline')) }, 'failed'],
])('with %s it says so', async (_what, change, kind) => {
  expect(await upload(change as Partial<DiagnosticUploadInput>).result).toEqual({ kind })
})

test('without consent nothing is read, and nothing leaves when it is taken back in between', async () => {
  const snapshot = vi.fn(async () => [event()])
  const refused = upload({ consent: async () => false, snapshot })
  expect(await refused.result).toEqual({ kind: 'consentRequired' })
  expect(snapshot).not.toHaveBeenCalled()
  // The first answer lets the snapshot be read; the second is the one asked for just before
  // sending.
  const answers = [true, false]
  const takenBack = upload({ consent: async () => answers.shift() ?? false })
  expect(await takenBack.result).toEqual({ kind: 'consentRequired' })
  expect(takenBack.fetch).not.toHaveBeenCalled()
})
