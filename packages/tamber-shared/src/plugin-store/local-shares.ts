/*
 * Reads the messages by which one computer's plugin is shared as a snapshot: the check whether its
 * content is already there, the preparation of an upload, the upload ticket and the download. Each
 * parser takes an unknown value, runs it through the shared field readers and builds a fresh
 * object from named fields. Requests refuse unknown fields, while answers just lose them. Where an
 * answer names the same snapshot or content twice, the two must agree. The content encoder stands
 * apart and gives the text that identifies a set of files.
 */
import { hasOnly, type PlainRecord } from '../is-record.ts'
import { matches, readOneOf } from '../read-record.ts'
import { isDevelopmentUrl, type PluginObjectUrlOptions, parsePluginObjectUrl } from './object-url.ts'
import { check, httpsUrl, isoDate, isSize, object, orNull, sha256, string } from './protocol-readers.ts'

/** A plugin of one computer, kept as an unchanging copy that others can fetch. Its content names it. */
export const LOCAL_PLUGIN_SHARE_MAX_BYTES = 134_217_728
const MAX_ICON_TEXT = 699_084
/**
 * The file-type bits of a regular file in a Unix mode.
 */
const REGULAR_FILE = 0o100_000
const PERMISSIONS = 0o777
/**
 * Keep these names in lower case: received names are lowered before they are looked up here.
 */
const UPLOAD_HEADERS = { 'content-type': 'application/octet-stream', 'x-oss-forbid-overwrite': 'true' }

export interface LocalPluginShareSnapshot {
  schemaVersion: 1
  snapshotId: string
  wispId: string
  name: string
  description: string | null
  author: string | null
  version: string
  sha256: string
  sizeBytes: number
  contentSha256?: string
  createdAt: string
  icon: string | null
}
export interface CheckLocalPluginShare {
  operationId: string
  contentSha256: string
}
export type LocalPluginShareCheck =
  | { status: 'upload_required'; contentSha256: string }
  | { status: 'ready'; contentSha256: string; snapshot: LocalPluginShareSnapshot }
export interface PrepareLocalPluginShare {
  operationId: string
  sha256: string
  sizeBytes: number
  contentSha256?: string
}
/**
 * The snapshot comes only with "ready", and the address with its headers only with "uploading". An
 * upload in progress may also come without an address.
 */
export interface LocalPluginShareUpload {
  snapshotId: string
  status: 'uploading' | 'validating' | 'ready' | 'failed' | 'expired'
  expiresAt: string
  snapshot?: LocalPluginShareSnapshot
  putUrl?: string
  headers?: Record<string, string>
}
export interface LocalPluginShareDownload {
  snapshot: LocalPluginShareSnapshot
  url: string
  expiresAt: string
}

export const isLocalPluginSnapshotId = (value: unknown): value is string => matches(/^[A-Za-z0-9_-]{32}$/, value)

/** The same text for the same files, however they are listed. */
export function encodeLocalPluginShareContent(
  files: readonly { path: string; sha256: string; unixPermissions: number }[],
  names: readonly string[],
): string {
  // Compares by code units and not by locale, so the order does not change with a machine's
  // language settings.
  const inOrder = (one: string, other: string) => (one < other ? -1 : Number(one > other))
  // toSorted works on a copy, so the caller's lists keep their order. The mask drops everything
  // but the nine permission bits: 0o644 and 0o100644 both become 0o100644, written as 33188.
  const triples = files
    .toSorted((one, other) => inOrder(one.path, other.path))
    .map(({ path, sha256: digest, unixPermissions }) => [path, digest, REGULAR_FILE + (unixPermissions & PERMISSIONS)])
  // The leading tag, the order of the parts and the sorting are all part of the identity. Changing
  // one of them gives other text for the same files, which then no longer matches what was
  // computed before.
  return JSON.stringify(['zephyn-local-share-content-v1', names.toSorted(inOrder), triples])
}

function readOperationId(value: unknown): string {
  const operationId = string(value, 'operationId', 128)
  // The reader above sets only the upper length; the lower one of 16 comes from this pattern.
  check(/^[A-Za-z0-9_-]{16,128}$/.test(operationId), 'Invalid operationId')
  return operationId
}
function readPackageSize(value: unknown): number {
  check(isSize(value, LOCAL_PLUGIN_SHARE_MAX_BYTES), 'Invalid local package size')
  return value
}
/**
 * Gives an empty object for an absent digest, so that spreading it adds no key holding undefined.
 */
const readContent = ({ contentSha256 }: PlainRecord) =>
  contentSha256 === undefined ? {} : { contentSha256: sha256(contentSha256, 'contentSha256') }

/**
 * Only the four listed raster types pass, as base64 data: an SVG picture or a web address is
 * refused.
 */
function readIcon(value: unknown): string {
  const icon = string(value, 'icon', MAX_ICON_TEXT)
  check(/^data:image\/(?:png|jpeg|webp|gif);base64,[A-Za-z0-9+/]+={0,2}$/.test(icon), 'Invalid snapshot icon')
  return icon
}

/**
 * Also used on a download record, which carries more fields than a snapshot. It must therefore go
 * on ignoring fields that it does not know.
 */
export function parseLocalPluginShareSnapshot(value: unknown): LocalPluginShareSnapshot {
  const record = object(value, 'localShare')
  const { snapshotId } = record
  check(record.schemaVersion === 1 && isLocalPluginSnapshotId(snapshotId), 'Invalid local share snapshot')
  const sizeBytes = readPackageSize(record.sizeBytes)
  const icon = orNull(record.icon, readIcon)
  const text = (key: string, max: number) => string(record[key], key, max)
  // Null stays null, and a text that comes out empty also becomes null, so callers have a single
  // form of "none" to handle.
  const textOrNull = (key: string, max: number) => orNull(record[key], () => text(key, max)) || null
  return {
    ...{ schemaVersion: 1, snapshotId, sizeBytes, icon },
    ...{ wispId: text('wispId', 128), name: text('name', 256) },
    ...{ description: textOrNull('description', 10_000), author: textOrNull('author', 256) },
    ...{ version: text('version', 128), sha256: sha256(record.sha256, 'sha256') },
    ...{ ...readContent(record), createdAt: isoDate(record.createdAt, 'createdAt') },
  }
}

export function parseCheckLocalPluginShare(value: unknown): CheckLocalPluginShare {
  const record = object(value, 'localShareCheck')
  check(hasOnly(record, ['operationId', 'contentSha256']), 'Unknown local share check field')
  const operationId = readOperationId(record.operationId)
  return { operationId, contentSha256: sha256(record.contentSha256, 'contentSha256') }
}
/**
 * For "upload_required" any snapshot in the answer is ignored; for "ready" it must be there and
 * valid.
 */
export function parseLocalPluginShareCheck(value: unknown): LocalPluginShareCheck {
  const record = object(value, 'localShareCheck')
  const contentSha256 = sha256(record.contentSha256, 'contentSha256')
  const status = readOneOf(record.status, ['upload_required', 'ready'])
  check(status, 'Invalid local share check status')
  if (status === 'upload_required') return { status, contentSha256 }
  const snapshot = parseLocalPluginShareSnapshot(record.snapshot)
  // The digest is optional in a snapshot but not here: a snapshot without one compares undefined
  // with a digest and is refused.
  check(snapshot.contentSha256 === contentSha256, 'Content identity changed')
  return { status, contentSha256, snapshot }
}

export function parsePrepareLocalPluginShare(value: unknown): PrepareLocalPluginShare {
  const record = object(value, 'localShare')
  const isKnown = hasOnly(record, ['operationId', 'sha256', 'sizeBytes', 'contentSha256'])
  check(isKnown, 'Unknown local share field')
  const operationId = readOperationId(record.operationId)
  const sizeBytes = readPackageSize(record.sizeBytes)
  return { operationId, sizeBytes, sha256: sha256(record.sha256, 'sha256'), ...readContent(record) }
}

/**
 * Login data and fragments are refused before the development exception is tried, so the rule
 * covers development addresses too. Everything else must be https.
 */
function readUploadUrl(value: unknown, options: PluginObjectUrlOptions): string {
  const text = string(value, 'putUrl', 8192)
  // URL.parse gives null for text that is no address, instead of throwing, and the check below
  // covers that.
  const url = URL.parse(text)
  check(url && !url.username && !url.password && !url.hash, 'Invalid upload URL')
  if (isDevelopmentUrl(url, '/dev-local/member-upload', options)) return text
  check(url.protocol === 'https:', 'Invalid upload URL')
  return httpsUrl(text, 'putUrl')
}
/** The address takes one writing only, and these headers say so. */
function readUploadHeaders(value: unknown): Record<string, string> {
  const headers = Object.entries(object(value, 'headers'))
  // Names match in any letter case; a value must be a string without line breaks.
  const isKnown = ([name, text]: [string, unknown]) =>
    Object.hasOwn(UPLOAD_HEADERS, name.toLowerCase()) && matches(/^[^\r\n]*$/, text)
  check(headers.length === 2 && headers.every(isKnown), 'Invalid upload headers')
  // Counting two known names is not enough: "Content-Type" and "content-type" together would pass
  // the check above. Lowered, they fall on one key, the other header is missing from the map, and
  // the next check refuses them.
  const found = new Map(headers.map(([name, text]) => [name.toLowerCase(), text]))
  const isImmutable = Object.entries(UPLOAD_HEADERS).every(([name, text]) => found.get(name) === text)
  check(isImmutable, 'Invalid immutable upload headers')
  // The names go back in the spelling in which they came, not lowered.
  return Object.fromEntries(headers) as Record<string, string>
}

export function parseLocalPluginShareUpload(
  value: unknown,
  options: PluginObjectUrlOptions = {},
): LocalPluginShareUpload {
  const record = object(value, 'upload')
  const { snapshotId, putUrl } = record
  const status = readOneOf(record.status, ['uploading', 'validating', 'ready', 'failed', 'expired'])
  check(isLocalPluginSnapshotId(snapshotId) && status, 'Invalid local share upload')
  const ticket = { snapshotId, status, expiresAt: isoDate(record.expiresAt, 'expiresAt') }
  const snapshot = status === 'ready' ? parseLocalPluginShareSnapshot(record.snapshot) : undefined
  // Without this a ready ticket could hand over the snapshot of another upload.
  check(!snapshot || snapshot.snapshotId === snapshotId, 'Snapshot identity changed')
  // Headers are read only together with an address; without one they are left out of the result.
  if (putUrl === undefined) return { ...ticket, ...(snapshot && { snapshot }) }
  check(status === 'uploading', 'Unexpected upload ticket')
  return { ...ticket, putUrl: readUploadUrl(putUrl, options), headers: readUploadHeaders(record.headers) }
}

export function parseLocalPluginShareDownload(
  value: unknown,
  options?: PluginObjectUrlOptions,
): LocalPluginShareDownload {
  const record = object(value, 'download')
  // The snapshot's fields lie beside url and expiresAt in the same record, not under a key of
  // their own, so the whole record is read as a snapshot.
  const snapshot = parseLocalPluginShareSnapshot(record)
  const url = parsePluginObjectUrl(record.url, 'url', options)
  return { snapshot, url, expiresAt: isoDate(record.expiresAt, 'expiresAt') }
}
