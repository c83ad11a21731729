/*
 * Reads the plugin store's answers for a list, a single plugin and a download, and builds typed
 * results from checked fields. Lists and single plugins pass readResponse first, which settles the
 * schema version; a download ticket is read without one. The field rules come from store-records,
 * and this code adds those that span several records, such as a plugin against its manifest or a
 * list against the current organisation. A fault mostly ends the reading with PluginProtocolError,
 * but statistics, readmes and removal notices with unknown actions are dropped, so the rest stays
 * usable.
 */
import { utf8Bytes } from '../base64url.ts'
import { isValidWispId, validateStoredWispManifest, wispManifestUsesOidcToken } from '../plugin-manifest/manifest.ts'
import { isSafeWispRelativePath } from '../plugin-manifest/package-paths.ts'
import { WISP_README_MAX_BYTES, WISP_README_MAX_IMAGES } from '../plugins.ts'
import { asRecord, readOneOf, type UnknownRecord } from '../read-record.ts'
import { type PluginObjectUrlOptions, parsePluginObjectUrl } from './object-url.ts'
import { check, isoDate, isSize, nextCursor, object, PluginProtocolError, sha256, string } from './protocol-readers.ts'
import {
  type IconMetadata,
  isValidPluginNamespace,
  isValidPluginResourceId,
  type PluginBase,
  type PluginDownloadStatistics,
  type PluginOwner,
  type PluginUsageStatistics,
  parseIconMetadata,
  parseOptionalNamespace,
  parseOwner,
  parseReleaseSummary,
  parseVisiblePluginBase,
  type ReleaseSummary,
  statisticsOf,
} from './store-records.ts'

export const PLUGIN_API_SCHEMA_VERSION = 2
/** A client of the store states its version in this header. */
export const ZEPHYN_CLIENT_VERSION_HEADER = 'x-zephyn-version'
export const PLUGIN_PREFIX_PATTERN = /^[a-z0-9]{2,16}$/
/**
 * The tuple serves both as the list checked at run time and as the source of the action type, so a
 * new action is added in this one place.
 */
export const PLUGIN_REMOVAL_ACTIONS = ['purge'] as const
/** The known ones; any code of this form is read. */
export const ORGANIZATION_PLUGIN_ACCESS_ERROR_CODES = [
  'PLUGIN_NAMESPACE_CLIENT_REQUIRED',
  'PLUGIN_ORGANIZATION_CONTEXT_UNAVAILABLE',
  'PLUGIN_NAMESPACE_CONFIG_REQUIRED',
] as const

export interface ReadmeDelivery {
  path: string
  markdown: string
  images: (IconMetadata & { path: string })[]
}
/**
 * A list carries plain release summaries, while a single plugin narrows Release to one that
 * includes the manifest.
 */
export interface VisiblePlugin<Release extends ReleaseSummary = ReleaseSummary> extends PluginBase {
  usageStatistics?: PluginUsageStatistics
  downloadStatistics?: PluginDownloadStatistics
  currentRelease: Release
  /**
   * Absent when none was sent or when it did not fit, null when the store sent null.
   */
  readme?: ReadmeDelivery | null
}
export interface PluginRemoval extends PluginOwner {
  pluginId: string
  wispId: string
  action: (typeof PLUGIN_REMOVAL_ACTIONS)[number]
  removedAt: string
}
export interface CurrentOrganization {
  organizationId: string
  orgSlug?: string
  pluginPrefix: string | null
}
export interface ListPluginsResponse {
  schemaVersion: typeof PLUGIN_API_SCHEMA_VERSION
  plugins: VisiblePlugin[]
  nextCursor: string | null
  removals: PluginRemoval[]
  currentOrganization: CurrentOrganization | null
  organizationAccessError?: { code: string; message: string }
}
export interface GetPluginResponse {
  schemaVersion: typeof PLUGIN_API_SCHEMA_VERSION
  plugin: VisiblePlugin<ReleaseSummary & { manifest: UnknownRecord }>
}
/**
 * The first four members identify the plugin and come together or not at all; a null namespace
 * counts as given.
 */
export interface PluginDownloadResponse {
  pluginId?: string
  releaseId?: string
  wispId?: string
  namespace?: string | null
  url: string
  expiresAt: string
  sha256: string
  sizeBytes: number
}

function readResponse(value: unknown): UnknownRecord {
  const response = object(value, 'response')
  // The comparison is strict, so the text '2' is refused just as another number is.
  const isKnown = response.schemaVersion === PLUGIN_API_SCHEMA_VERSION
  check(isKnown, `response.schemaVersion 必须为 ${PLUGIN_API_SCHEMA_VERSION}`)
  return response
}

/** Null for a notice that asks for something this version does not know. */
function parseRemoval(value: unknown, path: string): PluginRemoval | null {
  const record = object(value, path)
  const { pluginId, wispId } = record
  check(isValidPluginResourceId(pluginId), `${path}.pluginId 不合法`)
  check(isValidWispId(wispId), `${path}.wispId 不合法`)
  const owner = parseOwner(record, path)
  // An unknown action is tolerated, but it must still be a text of at most 64 characters. The date
  // below is checked before the notice is dropped, so a malformed notice fails the list even when
  // its action is unknown.
  const action = readOneOf(string(record.action, `${path}.action`, 64), PLUGIN_REMOVAL_ACTIONS)
  const removedAt = isoDate(record.removedAt, `${path}.removedAt`)
  return action && { pluginId, wispId, ...owner, action, removedAt }
}

function parseCurrentOrganization(value: unknown): CurrentOrganization | null {
  // A missing organisation and a null one read the same.
  if (value === undefined || value === null) return null
  const path = 'response.currentOrganization'
  const record = object(value, path)
  const organizationId = string(record.organizationId, `${path}.organizationId`, 128)
  const { orgSlug, pluginPrefix } = record
  // Presence is tested by ownership, so an orgSlug that is present must be a valid namespace, and
  // null is not. Absence is kept in the result, because assertPluginListOrganizationNamespace
  // skips its comparison when there is no slug.
  const hasSlug = Object.hasOwn(record, 'orgSlug')
  check(!hasSlug || isValidPluginNamespace(orgSlug), 'currentOrganization.orgSlug 不合法')
  // Here silence is a fault, whereas null is a proper answer that says there is no prefix.
  check(Object.hasOwn(record, 'pluginPrefix'), `${path}.pluginPrefix 缺失`)
  const isPrefix = typeof pluginPrefix === 'string' && PLUGIN_PREFIX_PATTERN.test(pluginPrefix)
  check(pluginPrefix === null || isPrefix, `${path}.pluginPrefix 不合法`)
  return { organizationId, ...(hasSlug && { orgSlug: orgSlug as string }), pluginPrefix: pluginPrefix as string | null }
}

function parseAccessError(value: unknown) {
  const record = object(value, 'response.organizationAccessError')
  const code = string(record.code, 'organizationAccessError.code', 64)
  check(/^[A-Z][A-Z0-9_]{0,63}$/.test(code), 'organizationAccessError.code 不合法')
  return { code, message: string(record.message, 'organizationAccessError.message', 512) }
}

const isOfOrganization = ({ scope }: PluginOwner) => scope === 'organization'

/** What an organisation shares carries that organisation's own names. */
export function assertPluginListOrganizationNamespace(
  current: CurrentOrganization | null,
  plugins: readonly PluginOwner[],
  removals: readonly PluginOwner[],
): void {
  // Without an organisation or its slug there is nothing to compare with, so the list passes.
  if (current?.orgSlug === undefined) return
  for (const { namespace, organizationId } of [...plugins, ...removals].filter(isOfOrganization)) {
    // Both names must match. An organisation plugin that is silent about its namespace has
    // undefined here and is refused once the slug is known.
    const isOwn = namespace === current.orgSlug && organizationId === current.organizationId
    check(isOwn, 'response 企业 namespace 与 currentOrganization 不一致')
  }
}

export function parseListPluginsResponse(value: unknown, options?: PluginObjectUrlOptions): ListPluginsResponse {
  const response = readResponse(value)
  check(Array.isArray(response.plugins), 'response.plugins 必须是数组')
  // The UnknownRecord annotation proves nothing at run time. parseVisiblePluginBase must run first
  // because it checks that the entry is an object; otherwise a null entry would raise a TypeError
  // at currentRelease instead of a protocol fault.
  const plugins = response.plugins.map((plugin: UnknownRecord, at): VisiblePlugin => {
    const base = parseVisiblePluginBase(plugin, `plugins[${at}]`)
    const currentRelease = parseReleaseSummary(plugin.currentRelease, `plugins[${at}].currentRelease`, options)
    return { ...base, ...statisticsOf(plugin), currentRelease }
  })
  // Both a missing list and null count as no removals.
  const notices = response.removals ?? []
  check(Array.isArray(notices), 'response.removals 必须是数组')
  // Unknown actions are filtered out after the mapping, so the index in a message is still the
  // notice's place in the answer.
  const removals = notices.map((notice, at) => parseRemoval(notice, `removals[${at}]`)).filter((kept) => kept !== null)
  const currentOrganization = parseCurrentOrganization(response.currentOrganization)
  const { organizationAccessError: refusal } = response
  const organizationAccessError = refusal === undefined ? undefined : parseAccessError(refusal)
  // A refusal needs a currentOrganization beside it and neither organisation plugins nor removals;
  // public and personal plugins may stay. Notices dropped above for an unknown action no longer
  // count.
  const isEmpty = currentOrganization && removals.length === 0 && !plugins.some(isOfOrganization)
  check(!organizationAccessError || isEmpty, '企业准入拒绝响应不能包含企业资源或清理通告')
  // Runs on the parsed owners, so scope and namespace already fit each other and only the
  // comparison with the current organisation is left.
  assertPluginListOrganizationNamespace(currentOrganization, plugins, removals)
  return {
    ...{ schemaVersion: PLUGIN_API_SCHEMA_VERSION, plugins, removals, currentOrganization },
    nextCursor: nextCursor(response.nextCursor, 'response.nextCursor'),
    ...(organizationAccessError && { organizationAccessError }),
  }
}

/** A readme that does not fit is left out; the plugin still reads. */
function parseReadmeDelivery(value: unknown, manifest: UnknownRecord, options?: PluginObjectUrlOptions) {
  // Undefined and null are handed back as they came, because the caller leaves the member out for
  // the first and keeps the second.
  if (value === undefined || value === null) return value
  try {
    const { path, markdown, images } = object(value, 'readme')
    // The path must be one of the values in the manifest's readme record. With { en:
    // 'docs/readme.md' } the path 'docs/readme.md' is accepted and 'other.md' is not; a manifest
    // without a readme declares nothing, so every path fails.
    const isDeclared = Object.values(asRecord(manifest.readme) ?? {}).includes(path)
    check(typeof path === 'string' && isDeclared, 'readme.path 不合法')
    // The limit counts UTF-8 bytes, not characters: '中' has length 1 but takes three bytes.
    const isBounded = typeof markdown === 'string' && utf8Bytes(markdown).length <= WISP_README_MAX_BYTES
    check(isBounded, 'readme.markdown 不合法')
    check(Array.isArray(images) && images.length <= WISP_README_MAX_IMAGES, 'readme.images 不合法')
    const readImage = (image: unknown, at: number) => {
      // A null image gives a null icon instead of a fault, so the check below has to refuse it.
      // That refusal drops the whole readme.
      const icon = parseIconMetadata(image, `readme.images[${at}]`, options)
      const imagePath = asRecord(image)?.path
      check(icon && isSafeWispRelativePath(imagePath), `readme.images[${at}].path 不合法`)
      return { ...icon, path: imagePath }
    }
    return { path, markdown, images: images.map(readImage) }
  } catch (error) {
    // Only faults in the data are swallowed; other errors travel on.
    if (error instanceof PluginProtocolError) return undefined
    throw error
  }
}

export function parseGetPluginResponse(value: unknown, options?: PluginObjectUrlOptions): GetPluginResponse {
  // The raw plugin is kept beside the parsed one, because the release, readme and statistics are
  // not part of what parseVisiblePluginBase returns.
  const raw = readResponse(value).plugin
  const plugin = parseVisiblePluginBase(raw, 'response.plugin')
  const record = object(raw, 'response.plugin')
  const path = 'response.plugin.currentRelease'
  const rawRelease = object(record.currentRelease, path)
  const release = parseReleaseSummary(rawRelease, path, options)

  // The manifest is validated before anything is compared with it, and the comparisons use the
  // validated form.
  const checked = validateStoredWispManifest(rawRelease.manifest)
  check(checked.ok, `${path}.manifest 不合法: ${checked.ok ? '' : checked.reason}`)
  check(checked.manifest.id === plugin.wispId, `${path}.manifest.id 与 wispId 不一致`)
  check(checked.manifest.version === release.version, `${path}.version 与 manifest.version 不一致`)
  // The namespace is read from the manifest as sent and laid over the validated one. If it is
  // missing there, stored is empty and the comparison below expects the plugin to be silent too.
  const stored = parseOptionalNamespace(object(rawRelease.manifest, `${path}.manifest`), `${path}.manifest`)
  const manifest: UnknownRecord = { ...checked.manifest, ...stored }
  // A manifest that uses the OIDC token is accepted only for an organisation's plugin; public and
  // personal ones are refused.
  const maySignIn = plugin.scope === 'organization' || !wispManifestUsesOidcToken(manifest)
  check(maySignIn, `${path}.manifest 的 oidc-token 仅允许 organization scope`)
  check(plugin.namespace === stored.namespace, 'response.plugin.namespace 与有效 manifest 不一致')
  // A field missing from the manifest counts as null, to match the plugin record, where null says
  // there is none. A plugin description of '' is therefore refused when the manifest has no
  // description.
  for (const key of ['name', 'description', 'author'] as const)
    check(plugin[key] === (manifest[key] ?? null), `response.plugin.${key} 与 currentRelease.manifest.${key} 不一致`)

  // Comes after the manifest checks because the readme's path is looked up in that manifest.
  const readme = parseReadmeDelivery(record.readme, manifest, options)
  return {
    schemaVersion: PLUGIN_API_SCHEMA_VERSION,
    plugin: {
      ...{ ...plugin, ...statisticsOf(raw), currentRelease: { ...release, manifest } },
      ...(readme !== undefined && { readme }),
    },
  }
}

export function parsePluginDownloadResponse(value: unknown, options?: PluginObjectUrlOptions): PluginDownloadResponse {
  const response = object(value, 'response')
  const { sizeBytes, pluginId, wispId } = response
  check(isSize(sizeBytes), 'response.sizeBytes 必须是正整数')
  const { namespace } = parseOptionalNamespace(response, 'response')
  // One of these keys being present, whatever its value, makes the download a named one.
  const isNamed = ['pluginId', 'releaseId', 'wispId', 'namespace'].some((key) => Object.hasOwn(response, key))
  // The releaseId is not part of this test. A ticket that lacks only that passes the check below
  // and then fails in string, with a message that names the field.
  const isWhole = isValidPluginResourceId(pluginId) && isValidWispId(wispId) && namespace !== undefined
  check(!isNamed || isWhole, 'response 下载身份不完整或不合法')
  return {
    ...(isWhole && { pluginId, releaseId: string(response.releaseId, 'response.releaseId', 128), wispId, namespace }),
    url: parsePluginObjectUrl(response.url, 'response.url', options),
    expiresAt: isoDate(response.expiresAt, 'response.expiresAt'),
    sha256: sha256(response.sha256, 'response.sha256'),
    sizeBytes,
  }
}
