/*
 * Checks the pages that a plugin declares for its tools against its own tool names and network
 * hosts, and answers questions about them. The parser makes no copy: it returns the section itself
 * once it has passed, or null. The query functions start from a whole manifest and parse it anew
 * on each call, so unsound pages count as no pages at all. Two versions can also be compared, to
 * find out whether the newer one reaches further than the older.
 */
import { isRecord } from '../is-record.ts'
import { matches, own, readText, type UnknownRecord } from '../read-record.ts'
import { isHostCovered } from './host-patterns.ts'
import { isSafeWispRelativePath } from './package-paths.ts'

const DOMAIN_LISTS = ['connectDomains', 'resourceDomains', 'frameDomains', 'baseUriDomains'] as const
type DomainLists = { [List in (typeof DOMAIN_LISTS)[number]]?: string[] }
const PERMISSIONS = ['camera', 'microphone', 'geolocation', 'clipboardWrite']
const AUDIENCES = ['model', 'app']
const MAX_ENTRIES = 16
const MAX_SOURCES = 100
const SOURCE = /^(https?|wss?):\/\/(?:\*\.)?(?:[a-zA-Z0-9.-]+|\[[a-fA-F0-9:]+\])(?::(?:[0-9]{1,5}|\*))?\/?$/
/** The oldest app that shows pages of plugins in tasks. */
export const PLUGIN_UI_MIN_ZEPHYN_VERSION = '0.1.122-beta'

export interface WispUiResource {
  uri: string
  file: string
  prefersBorder?: boolean
  domain?: string
  permissions?: UnknownRecord
  csp?: DomainLists
}
/** The pages that show what a plugin's tools have found. */
export interface WispToolUi {
  resources: WispUiResource[]
  tools: Record<string, { resourceUri?: string; visibility?: ('model' | 'app')[] }>
}
type Tools = readonly { name: string }[]

export const plainRecord = (value: unknown): UnknownRecord | null =>
  isRecord(value) && !Array.isArray(value) ? value : null
/**
 * Null is refused, as its type is neither of the two.
 */
export const isOptionalOf = (value: unknown, type: 'string' | 'boolean'): boolean =>
  value === undefined || typeof value === type
/**
 * `constructor` and `prototype` fit the name pattern below, so the pattern alone would let them
 * through as keys.
 */
export const RESERVED_NAMES = ['__proto__', 'constructor', 'prototype']
export const isUiName = (value: unknown): value is string =>
  matches(/^[a-z][a-z0-9_-]{0,63}$/, value) && !RESERVED_NAMES.includes(value)

/** The source as an address, with a name in place of every star. */
function sourceUrl(source: string): URL | null {
  const text = source.replace('://*.', '://wildcard.').replace(/:\*\/?$/, ':443')
  return URL.canParse(text) ? new URL(text) : null
}

export function validateCspDomains(list: unknown): string[] {
  // The pattern admits ports of five digits; parsing then refuses those that are too high, such as
  // 99999.
  const fits = (source: unknown) => matches(SOURCE, source) && !!sourceUrl(source)?.hostname
  if (list === undefined) return []
  // One bad source refuses the whole list. A missing list is empty, but null is an error.
  if (!Array.isArray(list) || list.length > MAX_SOURCES || !list.every(fits))
    throw new Error('MCP_APP_INVALID_CSP_DOMAIN')
  return list
}

function isWithinHosts(source: string, hosts: readonly string[]): boolean {
  const name = sourceUrl(source)?.hostname
  // The star is put back before the comparison, so that a source with a wildcard is held against
  // the hosts as a wildcard and not as one host called `wildcard`. Scheme and port play no part.
  return name !== undefined && isHostCovered(source.includes('://*.') ? name.replace(/^wildcard/, '*') : name, hosts)
}

function areDomains(value: unknown, hosts: readonly string[]): boolean {
  const csp = plainRecord(value)
  if (!csp) return false
  // A list that is refused by throwing has to count as false here, as the callers expect an answer
  // and not an error.
  return DOMAIN_LISTS.every((name) => {
    try {
      return validateCspDomains(csp[name]).every((source) => isWithinHosts(source, hosts))
    } catch {
      return false
    }
  })
}

function arePermissions(value: unknown): boolean {
  const permissions = plainRecord(value)
  // A permission is asked for with an empty record: `microphone: {}` is right, `microphone: true`
  // is refused.
  const isAsked = ([name, detail]: [string, unknown]) =>
    PERMISSIONS.includes(name) && Object.keys(plainRecord(detail) ?? { none: 0 }).length === 0
  return permissions !== null && Object.entries(permissions).every(isAsked)
}

/** The section itself, or null. `hosts` are those that the plugin may reach at all. */
export function parseWispUi(
  value: unknown,
  tools: Tools,
  hosts: readonly string[],
  isSafePath: (path: unknown) => boolean = isSafeWispRelativePath,
): WispToolUi | null {
  const ui = plainRecord(value)
  const entries = Object.entries(plainRecord(ui?.tools) ?? {})
  if (!ui || !Array.isArray(ui.resources) || !plainRecord(ui.tools)) return null
  // Either side may be empty, but not both, and each holds at most 16 entries.
  if (ui.resources.length + entries.length === 0 || ui.resources.length > MAX_ENTRIES || entries.length > MAX_ENTRIES)
    return null
  // Filled only with pages that passed. It finds duplicate addresses and later tells which pages a
  // tool may point to, so the pages have to be gone through before the tools.
  const uris = new Set<unknown>()
  for (const entry of ui.resources) {
    const resource = plainRecord(entry)
    const isSound =
      // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is refused
      matches(/^ui:\/\/[^\s\u0000-\u001f\u007f]+$/, resource?.uri) &&
      !uris.has(resource?.uri) &&
      isSafePath(resource?.file) &&
      matches(/\.html?$/i, resource?.file) &&
      isOptionalOf(resource?.prefersBorder, 'boolean') &&
      isOptionalOf(resource?.domain, 'string') &&
      (resource?.permissions === undefined || arePermissions(resource.permissions)) &&
      (resource?.csp === undefined || areDomains(resource.csp, hosts))
    if (!isSound) return null
    uris.add(resource?.uri)
  }
  // A tool needs to be declared in the manifest and to fit the narrower name rule here: `Run` is a
  // valid tool name but can have no entry. A visibility list may be absent, yet not empty.
  const isTool = ([name, detail]: [string, unknown]) => {
    const tool = plainRecord(detail)
    const { resourceUri, visibility } = tool ?? {}
    const isVisible =
      visibility === undefined ||
      (Array.isArray(visibility) && visibility.length > 0 && visibility.every((who) => AUDIENCES.includes(who)))
    return (
      tool !== null &&
      isUiName(name) &&
      tools.some((declared) => declared.name === name) &&
      (resourceUri === undefined || uris.has(resourceUri)) &&
      isVisible
    )
  }
  return entries.every(isTool) ? (ui as unknown as WispToolUi) : null
}

/** What a manifest says that its pages are checked against; null when it can have none. */
export function uiSurroundings(manifest: unknown): { mcpApps: UnknownRecord; tools: Tools } | null {
  const record = plainRecord(manifest)
  const mcpApps = plainRecord(record?.mcpApps)
  const tools = record?.tools ?? []
  // A manifest without a schema version is let through; one of version 2 has no pages here.
  const isCurrent = record?.schemaVersion === 3 || record?.schemaVersion === undefined
  const areTools = Array.isArray(tools) && tools.every((tool) => readText(plainRecord(tool)?.name) !== null)
  return mcpApps && isCurrent && areTools ? { mcpApps, tools: tools as Tools } : null
}

export function getPluginToolUi(manifest: unknown): WispToolUi | undefined {
  const around = uiSurroundings(manifest)
  const hosts = plainRecord(plainRecord(manifest)?.network)?.hosts ?? []
  // The hosts are only proven to be texts, which is what the coverage test needs.
  if (!around || !Array.isArray(hosts) || !hosts.every((host) => typeof host === 'string')) return undefined
  return parseWispUi(around.mcpApps.ui, around.tools, hosts) ?? undefined
}
export const pluginHasToolUi = (manifest: unknown): boolean => getPluginToolUi(manifest) !== undefined

const entryOf = (ui: WispToolUi | undefined, tool: string) =>
  own((ui?.tools ?? {}) as UnknownRecord, tool) as WispToolUi['tools'][string] | undefined

export function pluginToolVisible(manifest: unknown, toolName: string, audience: 'model' | 'app'): boolean {
  const entry = entryOf(getPluginToolUi(manifest), toolName)
  // A tool without an entry belongs to the model alone. An entry without a visibility list is open
  // to both audiences.
  return entry ? (entry.visibility?.includes(audience) ?? true) : audience === 'model'
}

/** Everywhere outside that the plugin's pages may reach. */
export const pluginUiDomains = (manifest: unknown): string[] => [
  ...new Set(
    (getPluginToolUi(manifest)?.resources ?? []).flatMap(({ csp }) =>
      DOMAIN_LISTS.flatMap((name) => csp?.[name] ?? []),
    ),
  ),
]

/** The pages of the next version reach further than what the user has allowed: places, the phone's parts, or tools. */
export function pluginUiPermissionsExpand(previous: unknown, next: unknown): boolean {
  const before = getPluginToolUi(previous)
  const after = getPluginToolUi(next)
  // A copy, since matched pages are taken out of it: each old page can vouch for one new page
  // only.
  const pool = [...(before?.resources ?? [])]
  const isKnown = ({ uri }: WispUiResource) => before?.resources.some((known) => known.uri === uri) === true
  // Pages whose address was known before choose first. Otherwise a renamed page could match by
  // file and take the old page that another one needs for its own comparison.
  const resources = (after?.resources ?? []).toSorted((one, other) => Number(isKnown(other)) - Number(isKnown(one)))
  for (const resource of resources) {
    const match = pool.find(({ uri }) => uri === resource.uri) ?? pool.find(({ file }) => file === resource.file)
    // A page with no forerunner counts as reaching further, even if it asks for nothing.
    if (!match) return true
    // Sources are compared as written and within the same list, so one that moves from
    // `connectDomains` to `frameDomains` counts as new.
    const isWider = DOMAIN_LISTS.some((name) =>
      resource.csp?.[name]?.some((source) => !match.csp?.[name]?.includes(source)),
    )
    const asksMore = Object.keys(resource.permissions ?? {}).some(
      (name) => !Object.hasOwn(match.permissions ?? {}, name),
    )
    if (isWider || asksMore) return true
    pool.splice(pool.indexOf(match), 1)
  }
  const isForApps = (ui: WispToolUi | undefined, tool: string) => {
    const entry = entryOf(ui, tool)
    return entry !== undefined && (entry.visibility?.includes('app') ?? true)
  }
  // A tool that the pages could not use before is an expansion as well; one that is withdrawn is
  // not.
  return Object.keys(after?.tools ?? {}).some((tool) => isForApps(after, tool) && !isForApps(before, tool))
}
