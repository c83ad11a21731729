/*
 * Reads the records that the store's answers share: owners, plugin bases, releases, icons and
 * statistics. The parsers for the first four throw through check at the first misfit, with a path
 * that leads to the field, and pass the development origin down to where object addresses are
 * read. Statistics follow the opposite rule and turn into undefined when they do not fit. Absent
 * members stay absent and null stays null where the two mean different things, and callers compare
 * on that basis.
 */
import { IDENTIFIER } from '../identifiers.ts'
import type { PlainRecord } from '../is-record.ts'
import { isValidWispId } from '../plugin-manifest/manifest.ts'
import { PLUGIN_NAMESPACE } from '../plugins.ts'
import { asRecord, matches, readOneOf } from '../read-record.ts'
import { type PluginObjectUrlOptions, parsePluginObjectUrl } from './object-url.ts'
import { check, isoDate, isSize, object, orNull, sha256, string } from './protocol-readers.ts'

export const PLUGIN_SCOPES = ['public', 'organization', 'personal'] as const
type PluginScope = (typeof PLUGIN_SCOPES)[number]

/** Null says that there is none; a record that is silent about it has no such member. */
interface Namespaced {
  namespace?: string | null
}
/** Whose plugin it is. */
export interface PluginOwner extends Namespaced {
  scope: PluginScope
  organizationId: string | null
}
export interface PluginBase extends PluginOwner {
  id: string
  wispId: string
  name: string
  description: string | null
  author: string | null
  /**
   * Absent when the store did not send it, which is different from null.
   */
  displayAuthor?: string | null
  publisherKind?: 'official' | 'personal' | null
  defaultInstall: boolean
}
export interface IconMetadata {
  mimeType: string
  sha256: string
  sizeBytes: number
  url: string
  expiresAt: string
}
export interface ReleaseSummary {
  id: string
  version: string
  sha256: string
  sizeBytes: number
  publishedAt: string
  /**
   * Null covers both a missing icon and one sent as null.
   */
  icon: IconMetadata | null
}
/** Counts are decimal texts: they may be larger than a number holds exactly. */
export interface PluginUsageStatistics {
  asOf: string
  installationCount?: string
  usageCount?: string
  usageCountLast7Days?: string
}
export interface PluginDownloadStatistics {
  requestCount: string
  last7DaysRequestCount?: string
}

export const isValidPluginResourceId = (value: unknown): value is string => matches(IDENTIFIER, value)
export const isValidPluginNamespace = (value: unknown): value is string => matches(PLUGIN_NAMESPACE, value)

export function parseOptionalNamespace(record: PlainRecord, path: string): Namespaced {
  // Ownership decides, not the value: a record that has the member set to undefined is refused by
  // the check below.
  if (!Object.hasOwn(record, 'namespace')) return {}
  const { namespace } = record
  check(namespace === null || isValidPluginNamespace(namespace), `${path}.namespace 不合法`)
  return { namespace }
}

export function parseScope(record: PlainRecord, path: string): PluginScope {
  const scope = readOneOf(record.scope, PLUGIN_SCOPES)
  check(scope, `${path}.scope 不合法`)
  return scope
}
/** Only an organisation's plugins name one. */
export function parseOwner(record: PlainRecord, path: string): PluginOwner {
  const scope = parseScope(record, path)
  const isOfOrganization = scope === 'organization'
  const { organizationId } = record
  const isNamed = typeof organizationId === 'string' && organizationId !== ''
  // An organisation plugin needs a non-empty text. For the other scopes the value must be null
  // itself, so leaving the member out is a fault.
  check(isOfOrganization ? isNamed : organizationId === null, `${path}.organizationId 与 scope 不一致`)
  const namespaced = parseOptionalNamespace(record, path)
  // Silence fits every scope. Otherwise a text belongs to an organisation and null to the rest:
  // for a public plugin with 'acme' the left side is true and the right side false, so it is
  // refused, and an organisation plugin with null fails the other way round.
  const fits = namespaced.namespace === undefined || (namespaced.namespace !== null) === isOfOrganization
  check(fits, `${path}.namespace 与 scope 不一致`)
  return { scope, ...namespaced, organizationId: isNamed ? organizationId : null }
}

export function parseVisiblePluginBase(value: unknown, path: string): PluginBase {
  const record = object(value, path)
  const { id, wispId, publisherKind, defaultInstall } = record
  check(isValidPluginResourceId(id), `${path}.id 不合法`)
  check(isValidWispId(wispId), `${path}.wispId 不合法`)
  // The scope is needed here already, because the publisher rule depends on it; parseOwner reads
  // it again for the owner.
  const scope = parseScope(record, path)
  const publisher = readOneOf(publisherKind, ['official', 'personal'])
  // Absent or null passes in any scope. A stated kind must be one of the two and needs a public
  // plugin, so 'official' on a personal plugin is refused.
  const isPublisherKnown = (publisherKind ?? null) === null || (scope === 'public' && publisher)
  check(isPublisherKnown, `${path}.publisherKind 不合法`)
  const owner = parseOwner(record, path)
  check(typeof defaultInstall === 'boolean', `${path}.defaultInstall 必须是 boolean`)
  // Null is accepted, but a missing key reaches string as undefined and is refused. Without max
  // the limit is the default of 256 characters.
  const text = (key: string, max?: number) => orNull(record[key], (found) => string(found, `${path}.${key}`, max))
  return {
    ...{ id, wispId, name: string(record.name, `${path}.name`) },
    ...{ description: text('description', 300), author: text('author') },
    ...(record.displayAuthor !== undefined && { displayAuthor: text('displayAuthor', 100) }),
    ...(publisherKind !== undefined && { publisherKind: publisher }),
    ...owner,
    defaultInstall,
  }
}

/**
 * Missing and null both mean no icon and are not faults. A caller that requires an icon, as the
 * readme images do, has to test for null itself.
 */
export function parseIconMetadata(value: unknown, path: string, options?: PluginObjectUrlOptions): IconMetadata | null {
  if (value === undefined || value === null) return null
  const record = object(value, path)
  const mimeType = string(record.mimeType, `${path}.mimeType`, 128)
  // The whole text must match, so parameters such as '; charset=utf-8' are refused. Case is
  // ignored and the text is returned as it came.
  check(/^image\/[a-z0-9.+-]+$/i.test(mimeType), `${path}.mimeType 必须是 image/* MIME 类型`)
  const { sizeBytes } = record
  check(isSize(sizeBytes), `${path}.sizeBytes 必须是正整数`)
  return {
    ...{ mimeType, sizeBytes, sha256: sha256(record.sha256, `${path}.sha256`) },
    url: parsePluginObjectUrl(record.url, `${path}.url`, options),
    expiresAt: isoDate(record.expiresAt, `${path}.expiresAt`),
  }
}

export function parseReleaseSummary(value: unknown, path: string, options?: PluginObjectUrlOptions): ReleaseSummary {
  const record = object(value, path)
  // Only the length is limited here. That the version agrees with the manifest is checked in
  // parseGetPluginResponse, where the manifest is at hand.
  const version = string(record.version, `${path}.version`, 32)
  const { sizeBytes } = record
  check(isSize(sizeBytes), `${path}.sizeBytes 必须是正整数`)
  return {
    ...{ id: string(record.id, `${path}.id`, 128), version, sizeBytes },
    sha256: sha256(record.sha256, `${path}.sha256`),
    publishedAt: isoDate(record.publishedAt, `${path}.publishedAt`),
    icon: parseIconMetadata(record.icon, `${path}.icon`, options),
  }
}

/**
 * Accepts '0' or up to 20 digits without a leading zero, so '007' and a 21-digit text fail, and so
 * does the number 5. The texts are never converted, which keeps counts beyond the safe integer
 * range exact.
 */
const isCounter = (value: unknown): value is string => matches(/^(?:0|[1-9][0-9]{0,19})$/, value)
/**
 * A counter that does not fit is skipped and leaves no key behind, which is why each key is
 * optional in the type.
 */
const countersOf = <Key extends string>(record: PlainRecord, keys: readonly Key[]) =>
  Object.fromEntries(keys.flatMap((key) => (isCounter(record[key]) ? [[key, record[key]]] : []))) as {
    [name in Key]?: string
  }

/** Statistics that do not fit are left out and never fail the plugin they belong to. */
export function parsePluginUsageStatistics(value: unknown): PluginUsageStatistics | undefined {
  const record = asRecord(value)
  const asOf = record?.asOf
  // The pattern demands a final Z and looks only at the date before the T; Date.parse judges the
  // rest, so 'T99Z' is dropped.
  if (!record || !matches(/^\d{4}-\d{2}-\d{2}T.*Z$/, asOf) || !Number.isFinite(Date.parse(asOf))) return undefined
  const counters = countersOf(record, ['installationCount', 'usageCount', 'usageCountLast7Days'])
  // A date with no usable counter says nothing, so the whole record is left out.
  return Object.keys(counters).length > 0 ? { asOf, ...counters } : undefined
}
export function parsePluginDownloadStatistics(value: unknown): PluginDownloadStatistics | undefined {
  const record = asRecord(value)
  const requestCount = record?.requestCount
  // The total is required, and without it the seven-day count is dropped too. A bad seven-day
  // count costs only itself.
  return record && isCounter(requestCount)
    ? { requestCount, ...countersOf(record, ['last7DaysRequestCount']) }
    : undefined
}
/**
 * Takes the raw plugin, because the parsed base does not carry statistics. A value that is no
 * record yields an empty object, and absent statistics add no key, so the result can be spread
 * into a plugin directly.
 */
export function statisticsOf(plugin: unknown) {
  const record = asRecord(plugin)
  const usageStatistics = parsePluginUsageStatistics(record?.usageStatistics)
  const downloadStatistics = parsePluginDownloadStatistics(record?.downloadStatistics)
  return { ...(usageStatistics && { usageStatistics }), ...(downloadStatistics && { downloadStatistics }) }
}
