/*
 * Pins down what the plugin store readers accept, by starting from a record that fits and changing
 * one thing at a time. The fixtures are shared constants that are spread into new objects, so a
 * case can override a member without touching the others. Faults are compared as whole messages
 * through faultOf, where null means that the record was read; a reworded message in a reader
 * therefore fails here. Other tests look at what remains in the result when a misfit is dropped
 * instead of refused.
 */
import { expect, test } from 'vitest'
import {
  encodeLocalPluginShareContent,
  parseLocalPluginShareCheck,
  parseLocalPluginShareSnapshot,
  parseLocalPluginShareUpload,
} from './local-shares.ts'
import {
  parsePluginMemberUploadStatusResponse,
  parsePreparePluginMemberUploadRequest,
  parsePreparePluginMemberUploadResponse,
} from './member-uploads.ts'
import { parsePluginObjectUrl } from './object-url.ts'
import { PluginProtocolError } from './protocol-readers.ts'
import { parseGetPluginResponse, parseListPluginsResponse, parsePluginDownloadResponse } from './store-answers.ts'

/**
 * Sixty-four characters from the hexadecimal range, which is the exact form that sha256 demands.
 */
const DIGEST = 'a'.repeat(64)
const NOW = '2026-05-01T08:00:00.000Z'
const RELEASE = { id: 'r1', version: '1.0.0', sha256: DIGEST, sizeBytes: 9, publishedAt: NOW }
/**
 * It leaves out namespace, displayAuthor and publisherKind on purpose of the comparisons below: a
 * member that was absent must stay absent in the result, not turn into null.
 */
const PLUGIN = {
  ...{ id: 'p1', wispId: 'pump', name: 'Pump', description: null, author: null },
  ...{ scope: 'public', organizationId: null, defaultInstall: false, currentRelease: RELEASE },
}
/**
 * Agrees with COMPANY in both organizationId and namespace; changing either one alone is enough
 * for a list to be refused.
 */
const OWN = { ...PLUGIN, scope: 'organization', organizationId: 'o1', namespace: 'acme' }
const COMPANY = { organizationId: 'o1', orgSlug: 'acme', pluginPrefix: null }
/**
 * Has no action, so it is not a complete notice until a test adds one.
 */
const REMOVAL = { ...{ pluginId: 'p2', wispId: 'tap' }, scope: 'personal', organizationId: null, removedAt: NOW }
const MANIFEST = { schemaVersion: 3, minZephynVersion: '1.0.0', id: 'pump', name: 'Pump', version: '1.0.0' }

/** What a reader says about a record that does not fit. */
function faultOf(read: () => unknown): string | null {
  try {
    read()
    return null
  } catch (error) {
    // Only a protocol fault counts as an answer. Any other error is thrown on, so a TypeError
    // inside a reader fails the test instead of passing for a refusal.
    if (error instanceof PluginProtocolError) return error.message
    throw error
  }
}
/**
 * The changes are spread last, so a case can replace even schemaVersion or plugins.
 */
const list = (more: object) => parseListPluginsResponse({ schemaVersion: 2, plugins: [PLUGIN], ...more })
/**
 * The manifest is laid under the release changes, so a case may alter the release alone, or pass a
 * manifest of its own.
 */
const detail = (plugin: object, release: object = {}) =>
  parseGetPluginResponse({
    schemaVersion: 2,
    plugin: { ...PLUGIN, ...plugin, currentRelease: { ...RELEASE, manifest: MANIFEST, ...release } },
  })

// Each row breaks one rule of a list. A public plugin needs organizationId to be null, so
// undefined is refused as well, and a namespace on it is refused because only organisation plugins
// may carry one. In the last row the error code is well formed although it is not among the known
// ones; the fault arises because currentOrganization is missing beside it.
test.each([
  [{ schemaVersion: '2' }, 'response.schemaVersion 必须为 2'],
  [{ plugins: [{ ...PLUGIN, organizationId: undefined }] }, 'plugins[0].organizationId 与 scope 不一致'],
  [{ plugins: [PLUGIN, { ...PLUGIN, namespace: 'acme' }] }, 'plugins[1].namespace 与 scope 不一致'],
  [{ plugins: [{ ...PLUGIN, scope: 'personal', publisherKind: 'official' }] }, 'plugins[0].publisherKind 不合法'],
  [{ currentOrganization: { organizationId: 'o1' } }, 'response.currentOrganization.pluginPrefix 缺失'],
  [{ currentOrganization: { ...COMPANY, pluginPrefix: 'A1' } }, 'response.currentOrganization.pluginPrefix 不合法'],
  [
    { plugins: [{ ...OWN, namespace: 'other' }], currentOrganization: COMPANY },
    'response 企业 namespace 与 currentOrganization 不一致',
  ],
  [{ organizationAccessError: { code: 'NEW_ONE', message: '' } }, '企业准入拒绝响应不能包含企业资源或清理通告'],
])('a list that does not fit is refused: %j', (more, fault) => expect(faultOf(() => list(more))).toBe(fault))

// No usage counter survives here: 5 is a number and '007' has leading zeros, so usageStatistics
// vanishes although its date is good. In the download statistics only the 21-digit count is
// dropped, because '0' satisfies the required requestCount.
test('statistics and notices that this version cannot use are left out of a list', () => {
  const statistics = {
    usageStatistics: { asOf: NOW, usageCount: 5, installationCount: '007' },
    downloadStatistics: { requestCount: '0', last7DaysRequestCount: '1'.repeat(21) },
  }
  const removals = [
    { ...REMOVAL, action: 'hide' },
    { ...REMOVAL, action: 'purge' },
  ]
  const found = list({ plugins: [{ ...PLUGIN, ...statistics }, OWN], removals, currentOrganization: COMPANY })
  expect(found.plugins[0]).toEqual({
    ...PLUGIN,
    downloadStatistics: { requestCount: '0' },
    currentRelease: { ...RELEASE, icon: null },
  })
  // The 'hide' notice is well formed but has an unknown action, so it is dropped without failing
  // the list.
  expect(found.removals).toEqual([removals[1]])
  expect(found.nextCursor).toBeNull()
})

// The comparisons are strict. A null namespace differs from a manifest that is silent about it,
// and an empty description differs from the null that stands for a manifest without one.
test.each([
  [{ namespace: null }, {}, 'response.plugin.namespace 与有效 manifest 不一致'],
  [{ description: '' }, {}, 'response.plugin.description 与 currentRelease.manifest.description 不一致'],
  [{ wispId: 'tap' }, {}, 'response.plugin.currentRelease.manifest.id 与 wispId 不一致'],
  [{}, { version: '2.0.0' }, 'response.plugin.currentRelease.version 与 manifest.version 不一致'],
])('a plugin must be what its manifest says: %j %j', (plugin, release, fault) =>
  expect(faultOf(() => detail(plugin, release))).toBe(fault),
)

test('a readme that does not fit leaves the plugin readable', () => {
  const manifest = { ...MANIFEST, readme: { en: 'docs/readme.md' } }
  const readme = { path: 'docs/readme.md', markdown: '# Pump', images: [] }
  // Undefined means that the readme was left out, while null is passed through as sent; the
  // expectations below tell the two apart.
  const readmeOf = (found: unknown) => detail({ readme: found }, { manifest }).plugin.readme
  expect(readmeOf(readme)).toEqual(readme)
  expect(readmeOf(null)).toBeNull()
  expect(readmeOf({ ...readme, path: 'other.md' })).toBeUndefined()
  // A single bad image costs the whole readme, not just that image.
  expect(readmeOf({ ...readme, images: [null] })).toBeUndefined()
})

// The bare ticket carries no identity and reads well. Adding pluginId alone makes it a named
// download without wispId and namespace, which is refused.
test('a download names its plugin wholly or not at all', () => {
  const ticket = { url: 'https://store.example/a', expiresAt: NOW, sha256: DIGEST, sizeBytes: 3 }
  expect(parsePluginDownloadResponse(ticket)).toEqual(ticket)
  const fault = faultOf(() => parsePluginDownloadResponse({ ...ticket, pluginId: 'p1' }))
  expect(fault).toBe('response 下载身份不完整或不合法')
})

// The query in the first row is allowed because only the path is compared. The rows after it fail
// by a trailing slash in the configured origin, a longer path and a host that is not loopback. A
// fragment is no fault for an https address, as the last row shows.
test.each([
  ['http://127.0.0.1:9/dev-local/object?id=1', 'http://127.0.0.1:9', null],
  ['http://127.0.0.1:9/dev-local/object', 'http://127.0.0.1:9/', 'url 必须是 HTTPS URL'],
  ['http://127.0.0.1:9/dev-local/object/more', 'http://127.0.0.1:9', 'url 必须是 HTTPS URL'],
  ['http://store.example/dev-local/object', 'http://store.example', 'url 必须是 HTTPS URL'],
  ['https://ada@store.example/', undefined, 'url 不允许 URL 用户信息'],
  ['https://store.example/#part', undefined, null],
])('objects come over https, or from a store under development: %s, %s', (url, origin, fault) => {
  // The option is left out entirely when there is no origin.
  const options = origin === undefined ? {} : { developmentObjectOrigin: origin }
  expect(faultOf(() => parsePluginObjectUrl(url, 'url', options))).toBe(fault)
})

// The largest size accepted is 134217728, which is 128 × 1024 × 1024, and one byte more is
// refused. Unknown fields are named together in one message.
test('an upload request has a size and a digest, nothing else', () => {
  const faultWith = (more: object) =>
    faultOf(() => parsePreparePluginMemberUploadRequest({ sizeBytes: 134_217_728, sha256: DIGEST, ...more }))
  expect(faultWith({})).toBeNull()
  expect(faultWith({ sizeBytes: 134_217_729 })).toBe('request.sizeBytes 必须是 1–134217728 的安全整数')
  expect(faultWith({ a: 1, b: 2 })).toBe('request 不接受字段: a, b')
})

test.each([
  [{ 'a b': '1' }, 'response.headers 包含非法 HTTP header 名'],
  [{ a: '1\n2' }, 'response.headers.a 不得包含换行'],
])('headers that would break a request are refused: %j', (headers, fault) => {
  const response = { status: 'awaiting_upload', putUrl: 'https://store.example/put', headers }
  expect(faultOf(() => parsePreparePluginMemberUploadResponse(response))).toBe(fault)
})

/**
 * The code is not a listed one but has the right form, so the first row reads; a doubled
 * underscore breaks that form.
 */
const FAILURE = { code: 'NEW_CODE', message: 'No' }
test.each([
  [{ status: 'failed', failure: FAILURE }, null],
  [{ status: 'succeeded' }, 'succeeded 状态必须包含 Release 标识与审核状态'],
  [{ status: 'validating', reviewStatus: 'pending' }, '仅 succeeded 状态可包含 reviewStatus'],
  [{ status: 'failed' }, 'failed 状态必须包含 failure'],
  [{ status: 'expired', failure: FAILURE }, '仅 failed 状态可包含 failure'],
  [{ status: 'failed', failure: { ...FAILURE, code: 'NEW__CODE' } }, 'response.failure.code 必须是 UPPER_SNAKE 格式'],
  [{ status: 'expired', reviewStatus: undefined }, 'response.reviewStatus 不在 Release 审核状态集合中'],
])('the status of an upload fits what it carries: %j', (more, fault) => {
  // The nullable members are all present as null, and a row overrides some of them. The last row
  // puts undefined in place of null, which is refused.
  const none = { pluginId: null, releaseId: null, wispId: null, version: null, reviewStatus: null, failure: null }
  expect(faultOf(() => parsePluginMemberUploadStatusResponse({ uploadId: 'u1', ...none, ...more }))).toBe(fault)
})

const SNAPSHOT_ID = 's'.repeat(32)
const SNAPSHOT = {
  ...{ schemaVersion: 1, snapshotId: SNAPSHOT_ID, wispId: 'pump', name: 'Pump', description: '', author: null },
  ...{ version: '1', sha256: DIGEST, sizeBytes: 9, createdAt: NOW, icon: null },
}
test('a copy of a plugin is named by its content', () => {
  // An empty description is read as null.
  expect(parseLocalPluginShareSnapshot(SNAPSHOT)).toMatchObject({ description: null })
  const icon = 'data:image/svg+xml;base64,AAAA'
  expect(faultOf(() => parseLocalPluginShareSnapshot({ ...SNAPSHOT, icon }))).toBe('Invalid snapshot icon')
  const ready = { status: 'ready', contentSha256: DIGEST, snapshot: SNAPSHOT }
  expect(faultOf(() => parseLocalPluginShareCheck(ready))).toBe('Content identity changed')

  const [first, second] = [
    { path: 'a', sha256: DIGEST, unixPermissions: 0o4755 },
    { path: 'B', sha256: DIGEST, unixPermissions: 0o644 },
  ]
  const text = encodeLocalPluginShareContent([first, second], ['y', 'x'])
  // The same content in another order must give the same text, or equal copies would be named
  // differently.
  expect(text).toBe(encodeLocalPluginShareContent([second, first], ['x', 'y']))
  const files = [
    ['B', DIGEST, 0o100_644],
    ['a', DIGEST, 0o100_755],
  ]
  expect(JSON.parse(text)).toEqual(['zephyn-local-share-content-v1', ['x', 'y'], files])
})

const HEADERS = { 'Content-Type': 'application/octet-stream', 'x-oss-forbid-overwrite': 'true' }
const LOCAL_UPLOAD = 'http://localhost:9/dev-local/member-upload'
// Plain http passes only for the configured localhost origin, and even there a fragment is
// refused. The headers must be exactly the expected ones: an extra header and a changed value fail
// with different messages.
test.each([
  [{}, null],
  [{ putUrl: LOCAL_UPLOAD }, null],
  [{ status: 'validating' }, 'Unexpected upload ticket'],
  [{ putUrl: `${LOCAL_UPLOAD}#part` }, 'Invalid upload URL'],
  [{ putUrl: 'http://store.example/put' }, 'Invalid upload URL'],
  [{ headers: { ...HEADERS, more: '1' } }, 'Invalid upload headers'],
  [{ headers: { ...HEADERS, 'Content-Type': 'text/plain' } }, 'Invalid immutable upload headers'],
])('an upload address takes one unchanging writing: %j', (more, fault) => {
  const ticket = { snapshotId: SNAPSHOT_ID, status: 'uploading', expiresAt: NOW, headers: HEADERS }
  const options = { developmentObjectOrigin: 'http://localhost:9' }
  const read = () => parseLocalPluginShareUpload({ ...ticket, putUrl: 'https://store.example/put', ...more }, options)
  expect(faultOf(read)).toBe(fault)
})
