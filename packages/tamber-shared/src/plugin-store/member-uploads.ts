/*
 * Checks both sides of publishing a plugin archive: the requests that prepare and commit an
 * upload, and the answers that carry its ticket, its status and the member's list of releases.
 * Requests refuse unknown fields; answers are copied field by field, so extra ones fall away. One
 * status reader serves both the single status and each entry of the list, and it also holds the
 * rules between status, release names and failure. The path handed down to the readers makes an
 * error message point at the exact field.
 */
import type { PlainRecord } from '../is-record.ts'
import { isValidWispId } from '../plugin-manifest/manifest.ts'
import { readOneOf } from '../read-record.ts'
import { check, httpsUrl, isoDate, isSize, nextCursor, object, orNull, sha256, string } from './protocol-readers.ts'
import { isValidPluginResourceId } from './store-records.ts'

/** How a member publishes the archive of a plugin: declare it, upload it, commit it, then follow its status. */
export const PLUGIN_MEMBER_UPLOAD_MAX_ARCHIVE_BYTES = 134_217_728
export const PLUGIN_MEMBER_UPLOAD_MAX_UNCOMPRESSED_BYTES = 268_435_456
export const PLUGIN_MEMBER_UPLOAD_MAX_ZIP_ENTRIES = 2_048
export const PLUGIN_MEMBER_UPLOAD_PUBLISH_SOURCE = 'member_upload'
export const PLUGIN_MEMBER_UPLOAD_STATUSES = [
  'awaiting_upload',
  'validating',
  'publishing',
  'succeeded',
  'failed',
  'expired',
] as const
export const PLUGIN_MEMBER_RELEASE_REVIEW_STATUSES = ['pending', 'approved', 'rejected', 'cancelled'] as const
/** The known ones; any code in upper snake form is read. */
export const PLUGIN_MEMBER_UPLOAD_FAILURE_CODES = [
  'UPLOAD_OBJECT_MISSING',
  'UPLOAD_SIZE_MISMATCH',
  'UPLOAD_SHA256_MISMATCH',
  'PLUGIN_PACKAGE_INVALID',
  'MEMBERSHIP_INACTIVE',
  'PUBLISH_NOT_AUTHORIZED',
  'PLUGIN_WISP_ID_CONFLICT',
  'PUBLISH_PREFIX_UNREGISTERED',
  'PUBLISH_WISP_ID_PREFIX_MISMATCH',
  'PUBLISH_WISP_ID_INVALID',
  'PLUGIN_WISP_ID_RESERVED',
  'PLUGIN_NAMESPACE_CONFIG_REQUIRED',
  'PLUGIN_NAMESPACE_CLIENT_REQUIRED',
  'PUBLISH_VERSION_EXISTS',
  'PUBLISH_STORAGE_UNAVAILABLE',
  'PUBLISH_INTERNAL_ERROR',
] as const
/**
 * Single underscores between parts only: "A1_B2" passes, while "A__B", "_A" and "A_" do not.
 */
const FAILURE_CODE = /^[A-Z][A-Z0-9]*(?:_[A-Z0-9]+)*$/
/**
 * The characters that HTTP allows in a header name, which leaves out spaces and colons. The hyphen
 * stands last so that it is not read as a range.
 */
const HEADER_NAME = /^[A-Za-z0-9!#$%&'*+.^_|~`-]+$/

type UploadStatus = (typeof PLUGIN_MEMBER_UPLOAD_STATUSES)[number]
type FailureCode = (typeof PLUGIN_MEMBER_UPLOAD_FAILURE_CODES)[number]

export interface PreparePluginMemberUploadRequest {
  sizeBytes: number
  sha256: string
}
export interface PreparePluginMemberUploadResponse {
  uploadId: string
  putUrl: string
  headers: Record<string, string>
  expiresAt: string
  status: 'awaiting_upload'
}
export interface CommitPluginMemberUploadResponse {
  uploadId: string
  status: UploadStatus
}
/**
 * Before success the plugin, release and version fields may be null or already filled. With
 * "succeeded" all of them and reviewStatus are set. A failure is present exactly when the status
 * is "failed".
 */
export interface PluginMemberUploadStatus extends CommitPluginMemberUploadResponse {
  pluginId: string | null
  releaseId: string | null
  wispId: string | null
  version: string | null
  reviewStatus: (typeof PLUGIN_MEMBER_RELEASE_REVIEW_STATUSES)[number] | null
  /**
   * The code is kept as it came, and knownCode is null when it is not in the list above. A new
   * code thus reads without a change here, but callers that branch on knownCode must handle null.
   */
  failure: { code: string; knownCode: FailureCode | null; message: string } | null
}
export interface PluginMemberRelease extends PluginMemberUploadStatus {
  createdAt: string
  updatedAt: string
}

export const isPluginMemberUploadFailureCode = (value: unknown): value is FailureCode =>
  readOneOf(value, PLUGIN_MEMBER_UPLOAD_FAILURE_CODES) !== null

/**
 * Names all the unexpected fields at once in the message, not just the first.
 */
function checkFields(record: PlainRecord, known: readonly string[]) {
  const others = Object.keys(record).filter((key) => !known.includes(key))
  check(others.length === 0, `request 不接受字段: ${others.join(', ')}`)
}
function readUploadStatus(value: unknown, path: string): UploadStatus {
  const status = readOneOf(value, PLUGIN_MEMBER_UPLOAD_STATUSES)
  check(status, `${path}.status 不在成员上传状态集合中`)
  return status
}

export function parsePreparePluginMemberUploadRequest(value: unknown): PreparePluginMemberUploadRequest {
  const request = object(value, 'request')
  checkFields(request, ['sizeBytes', 'sha256'])
  const { sizeBytes } = request
  const max = PLUGIN_MEMBER_UPLOAD_MAX_ARCHIVE_BYTES
  check(isSize(sizeBytes, max), `request.sizeBytes 必须是 1–${max} 的安全整数`)
  return { sizeBytes, sha256: sha256(request.sha256, 'request.sha256') }
}
/**
 * A missing or null body counts as an empty one. Since no field is known, a body with any key is
 * refused.
 */
export function parseCommitPluginMemberUploadRequest(value?: unknown): Record<string, never> {
  checkFields(object(value ?? {}, 'request'), [])
  return {}
}

/**
 * The names of the headers are not fixed here; only their form is checked, and they are returned
 * as they came for use with the address.
 */
export function parsePreparePluginMemberUploadResponse(value: unknown): PreparePluginMemberUploadResponse {
  const response = object(value, 'response')
  const { status } = response
  check(status === 'awaiting_upload', 'response.status 必须是 awaiting_upload')
  const putUrl = httpsUrl(response.putUrl, 'response.putUrl')
  const headers = Object.entries(object(response.headers, 'response.headers')).map(([name, found]) => {
    check(HEADER_NAME.test(name), 'response.headers 包含非法 HTTP header 名')
    const text = string(found, `response.headers.${name}`, 8192)
    // A line break in a value could end the header early and begin another one.
    check(!/[\r\n]/.test(text), `response.headers.${name} 不得包含换行`)
    return [name, text] as const
  })
  const uploadId = string(response.uploadId, 'response.uploadId', 128)
  const expiresAt = isoDate(response.expiresAt, 'response.expiresAt')
  return { uploadId, putUrl, headers: Object.fromEntries(headers), expiresAt, status }
}
export function parseCommitPluginMemberUploadResponse(value: unknown): CommitPluginMemberUploadResponse {
  const response = object(value, 'response')
  const uploadId = string(response.uploadId, 'response.uploadId', 128)
  return { uploadId, status: readUploadStatus(response.status, 'response') }
}

/**
 * The form is checked before the lookup: an unlisted "QUOTA_EXCEEDED" is read with knownCode null,
 * while "quota exceeded" is refused.
 */
function readFailure(value: unknown, path: string) {
  const record = object(value, path)
  const code = string(record.code, `${path}.code`, 64)
  check(FAILURE_CODE.test(code), `${path}.code 必须是 UPPER_SNAKE 格式`)
  const knownCode = isPluginMemberUploadFailureCode(code) ? code : null
  return { code, knownCode, message: string(record.message, `${path}.message`, 1000) }
}

function readStatusRecord(value: unknown, path: string): PluginMemberUploadStatus {
  const record = object(value, path)
  const status = readUploadStatus(record.status, path)
  // Null passes through as "no review"; any other value must be one of the listed states.
  const reviewStatus = orNull(record.reviewStatus, (found) => {
    const known = readOneOf(found, PLUGIN_MEMBER_RELEASE_REVIEW_STATUSES)
    check(known, `${path}.reviewStatus 不在 Release 审核状态集合中`)
    return known
  })
  const failure = orNull(record.failure, (found) => readFailure(found, `${path}.failure`))
  const uploadId = string(record.uploadId, `${path}.uploadId`, 128)
  const { pluginId, wispId } = record
  check(pluginId === null || isValidPluginResourceId(pluginId), `${path}.pluginId 不合法`)
  const releaseId = orNull(record.releaseId, (found) => string(found, `${path}.releaseId`, 128))
  check(wispId === null || isValidWispId(wispId), `${path}.wispId 不合法`)
  const version = orNull(record.version, (found) => string(found, `${path}.version`, 32))

  const hasSucceeded = status === 'succeeded'
  // Compared with null one by one, so a single missing part makes a succeeded record incomplete.
  const isNamed = [pluginId, releaseId, wispId, version, reviewStatus].every((part) => part !== null)
  // This and the checks below have the form "not A, or B", which means that A requires B. They
  // come in pairs, one for each direction: "failed" without a failure stops at the third, and
  // "publishing" with a failure at the fourth. A new status that may carry a failure or a review
  // needs a change here.
  check(!hasSucceeded || isNamed, 'succeeded 状态必须包含 Release 标识与审核状态')
  // The other direction for reviews: "validating" with a review state of "pending" is refused,
  // although its version may already be filled.
  check(hasSucceeded || reviewStatus === null, '仅 succeeded 状态可包含 reviewStatus')
  const hasFailed = status === 'failed'
  check(!hasFailed || failure, 'failed 状态必须包含 failure')
  check(hasFailed || !failure, '仅 failed 状态可包含 failure')
  return { uploadId, status, pluginId, releaseId, wispId, version, reviewStatus, failure }
}
export const parsePluginMemberUploadStatusResponse = (value: unknown): PluginMemberUploadStatus =>
  readStatusRecord(value, 'response')

/**
 * One bad entry refuses the whole list; entries are not skipped.
 */
export function parseListMyPluginMemberReleasesResponse(value: unknown): {
  releases: PluginMemberRelease[]
  nextCursor: string | null
} {
  const response = object(value, 'response')
  check(Array.isArray(response.releases), 'response.releases 必须是数组')
  const releases = response.releases.map((release: PlainRecord, at) => {
    // For the third entry this gives "response.releases[2]", which then leads each message about
    // it.
    const path = `response.releases[${at}]`
    // Must come before the dates are read: the entry's type is only asserted, and this call is
    // what checks that it is an object.
    const record = readStatusRecord(release, path)
    const createdAt = isoDate(release.createdAt, `${path}.createdAt`)
    return { ...record, createdAt, updatedAt: isoDate(release.updatedAt, `${path}.updatedAt`) }
  })
  // The key and the imported reader share a name; the call is to the reader.
  return { releases, nextCursor: nextCursor(response.nextCursor, 'response.nextCursor') }
}
