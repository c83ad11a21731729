/*
 * Reads a computer's description of its setup from an unknown value into a SetupSnapshot.
 * parseSetupSnapshot throws only if the value is no record or has another version; below that
 * level it is lenient, and bad entries are skipped while bad fields fall back to a default. It
 * gives readRecords each list with a limit and a reader, which returns the entry built anew or
 * null to skip it. Smaller helpers check requests, capability versions, sizes and Git addresses.
 */
import { isRecord, type PlainRecord } from '../is-record.ts'
import { matches, readName, readOneOf } from '../read-record.ts'
import { byteLength } from '../reliable-frames.ts'
import {
  distinctTexts,
  isJsonSafe,
  isSetupId,
  isSetupIdOrNull,
  isSshHostId,
  isTextUpTo,
  isWebUrl,
  readRecords,
  textMap,
} from './setup-values.ts'

/** How a computer describes its own setup: everything but the secrets, whose presence it marks by flags. */
export const SETUP_SNAPSHOT_CHANNEL = 'tamber:setup-snapshot'
export const SETUP_SNAPSHOT_VERSION = 1
export const SETUP_SNAPSHOT_TIMEOUT_MS = 60_000
/**
 * parseSetupSnapshot does not apply this total, only the limits below.
 * serializedSetupSnapshotBytes gives the number to compare with it.
 */
export const SETUP_SNAPSHOT_MAX_BYTES = 1_500_000
/**
 * Names that end in Bytes limit the size of a single entry, the others the number of entries.
 * `hints` applies to the built-in keys and to the IM channels separately.
 */
export const SETUP_SNAPSHOT_LIMITS = {
  settingsGroups: 64,
  settingsGroupBytes: 65_536,
  rendererPrefs: 128,
  rendererPrefBytes: 65_536,
  plugins: 300,
  pluginSources: 32,
  skills: 500,
  mcpServers: 100,
  providers: 64,
  providerBytes: 131_072,
  builtinTools: 64,
  hints: 64,
  sshHosts: 200,
}

const PLUGIN_SOURCES = ['market', 'custom-market', 'default-install', 'manual', 'builtin'] as const
/**
 * The names that `unavailable` may contain. The length of this list is also the limit there, which
 * is enough because each name is kept once.
 */
const SECTIONS = [
  'settings',
  'rendererPrefs',
  'plugins',
  'skills',
  'mcpServers',
  'providers',
  'builtinTools',
  'access',
  'hints',
  'sshHosts',
] as const
const MAX_TRANSFER = 1000
const MAX_SSH_HOST_COUNT = 10_000

export interface SetupPlugin {
  wispId: string
  name: string
  version: string
  namespace: string | null
  /** The plugin's id in the market it came from. */
  pluginId: string | null
  source: (typeof PLUGIN_SOURCES)[number]
  marketName: string | null
  enabled: boolean
  /**
   * Null when the sender gave no boolean, so it must not be read as false.
   */
  setupReady: boolean | null
  hasUserSecrets?: boolean
}
export interface SetupMarketSource {
  name: string
  url: string
  ref: string | null
  sparsePaths: string[]
}
export interface SetupSkill {
  name: string
  version: string | null
  catalogScope: 'market' | 'team' | null
  origin: 'installed' | 'published' | 'learned' | 'imported' | null
  enabled: boolean
}
export interface SetupMcpServer {
  id: string
  name: string
  transport: 'http' | 'sse'
  url: string
  headers: Record<string, string>
  hasToken: boolean
  /**
   * Left out unless all three flags are booleans and agree with `hasToken`; the server itself is
   * kept either way.
   */
  credentialKinds?: { bearer: boolean; headers: boolean; url: boolean }
}
export interface SetupProvider {
  id: string
  name: string
  /**
   * Its own `id` equals the `id` above, as readProvider skips an entry where they differ.
   */
  config: PlainRecord
  auth: 'apiKey' | 'oauth' | 'native' | 'none'
  urlSecretsRemoved?: true
}
export interface SetupSshHost {
  id: string
  displayName: string
  hostname: string
  port: number
  user: string
  /**
   * A fingerprint of the form `SHA256:` and 43 characters, which is what 32 bytes take in base64
   * without padding. Any other form is read as null, and the host is kept.
   */
  hostKey: string | null
}
export interface SetupSnapshot {
  version: typeof SETUP_SNAPSHOT_VERSION
  createdAt: number
  platform: string
  settings: { id: string; values: PlainRecord }[]
  rendererPrefs: Record<string, string> | null
  plugins: SetupPlugin[]
  marketSources: SetupMarketSource[]
  skills: SetupSkill[]
  mcpServers: SetupMcpServer[]
  providers: SetupProvider[]
  builtinTools: { id: string; enabled: boolean }[]
  access: { remoteControlEnabled: boolean; remoteDesktopEnabled: boolean; keepAwake: boolean }
  hints: { builtinKeys: string[]; imChannels: string[]; sshHostCount: number }
  sshHosts: SetupSshHost[]
  /**
   * A whole number from 0 to 1000: 2500 is read as 1000, while 2.5 and -3 are read as 0.
   */
  transfer: number
  unavailable: (typeof SECTIONS)[number][]
}

export function parseSetupSnapshotRequest(value: unknown): { action: 'caps' | 'snapshot' } {
  const action = isRecord(value) ? readOneOf(value.action, ['caps', 'snapshot']) : null
  if (!action) throw new Error('SETUP_SNAPSHOT_INVALID')
  return { action }
}

export function parseSetupSnapshot(value: unknown): SetupSnapshot {
  // The comparison is strict, so a version given as the text "1" throws too.
  if (!isRecord(value) || value.version !== SETUP_SNAPSHOT_VERSION) throw new Error('SETUP_SNAPSHOT_INVALID')
  const limits = SETUP_SNAPSHOT_LIMITS
  // A missing or malformed part becomes an empty record, so the reads below need no checks of
  // their own. Its flags then come out as false, because only an exact `true` switches one on.
  const access = isRecord(value.access) ? value.access : {}
  // The host count is rounded down and then held between 0 and 10,000: 12.9 gives 12, -4 gives 0
  // and 20,000 gives 10,000.
  const hints = isRecord(value.hints) ? value.hints : {}
  // The cast only satisfies the compiler; Number.isInteger below decides at run time.
  const transfer = value.transfer as number
  return {
    version: SETUP_SNAPSHOT_VERSION,
    createdAt: Number.isFinite(value.createdAt) ? (value.createdAt as number) : 0,
    platform: readName(value.platform, 32) ?? '',
    settings: readRecords(value.settings, limits.settingsGroups, readSettingsGroup),
    rendererPrefs: isRecord(value.rendererPrefs) ? readRendererPrefs(value.rendererPrefs) : null,
    plugins: readRecords(value.plugins, limits.plugins, readPlugin),
    marketSources: readRecords(value.marketSources, limits.pluginSources, readMarketSource),
    skills: readRecords(value.skills, limits.skills, readSkill),
    mcpServers: readRecords(value.mcpServers, limits.mcpServers, readMcpServer),
    providers: readRecords(value.providers, limits.providers, readProvider),
    builtinTools: readRecords(value.builtinTools, limits.builtinTools, ({ id, enabled }) =>
      isSetupId(id) && typeof enabled === 'boolean' ? { id, enabled } : null,
    ),
    access: {
      remoteControlEnabled: access.remoteControlEnabled === true,
      remoteDesktopEnabled: access.remoteDesktopEnabled === true,
      keepAwake: access.keepAwake === true,
    },
    hints: {
      builtinKeys: distinctTexts(hints.builtinKeys, limits.hints, isTextUpTo(64)),
      imChannels: distinctTexts(hints.imChannels, limits.hints, isTextUpTo(64)),
      sshHostCount: Number.isFinite(hints.sshHostCount)
        ? Math.min(Math.max(Math.floor(hints.sshHostCount as number), 0), MAX_SSH_HOST_COUNT)
        : 0,
    },
    sshHosts: readRecords(value.sshHosts, limits.sshHosts, readSshHost),
    transfer: Number.isInteger(transfer) && transfer > 0 ? Math.min(transfer, MAX_TRANSFER) : 0,
    unavailable: distinctTexts(
      value.unavailable,
      SECTIONS.length,
      (section): section is string => readOneOf(section, SECTIONS) !== null,
    ) as SetupSnapshot['unavailable'],
  }
}

/** 0 when the computer cannot describe its setup. */
export function setupSnapshotCapsVersion(capabilities: unknown): number {
  return capsVersion(capabilities, 'setupSnapshot')
}
/**
 * Gives a positive integer or 0. A missing name, a fraction, a negative number and a number
 * written as text all end as 0, so callers need to test for one value only.
 */
export function capsVersion(capabilities: unknown, name: string): number {
  const version = isRecord(capabilities) ? (capabilities[name] as number) : 0
  return Number.isInteger(version) && version > 0 ? version : 0
}

export function serializedSetupSnapshotBytes(value: unknown): number {
  // JSON.stringify returns undefined for undefined or a function, and the fallback keeps that away
  // from byteLength.
  return byteLength(JSON.stringify(value) ?? '')
}

/** An address that another computer can fetch from without the credentials of this one. */
export function isPortableGitUrl(text: string): boolean {
  // The short form `git@host:path` is not a URL and would make the constructor below throw, so it
  // is matched first.
  if (/^git@[A-Za-z0-9.-]+:[^\s]+$/.test(text)) return true
  try {
    const { protocol, username, password } = new URL(text)
    return !password && (protocol === 'ssh:' || (protocol === 'https:' && !username))
  } catch {
    return false
  }
}

function readSettingsGroup({ id, values }: PlainRecord): { id: string; values: PlainRecord } | null {
  const fits = isSetupId(id) && isRecord(values) && fitsAsJson(values, SETUP_SNAPSHOT_LIMITS.settingsGroupBytes)
  return fits ? { id, values } : null
}

function fitsAsJson(value: unknown, maxBytes: number): boolean {
  // The order matters: JSON.stringify, which measures the size, would throw on a cycle and write
  // NaN as null, so isJsonSafe has to look at the value first.
  return isJsonSafe(value) && serializedSetupSnapshotBytes(value) <= maxBytes
}

function readRendererPrefs(prefs: PlainRecord): Record<string, string> {
  const kept: [string, string][] = []
  for (const [key, text] of Object.entries(prefs)) {
    // Counts the pairs kept so far, so skipped ones do not use up the limit.
    if (kept.length >= SETUP_SNAPSHOT_LIMITS.rendererPrefs) break
    const isText = typeof text === 'string' && byteLength(text) <= SETUP_SNAPSHOT_LIMITS.rendererPrefBytes
    if (isText && isSetupId(key)) kept.push([key, text])
  }
  return Object.fromEntries(kept)
}

function readPlugin(plugin: PlainRecord): SetupPlugin | null {
  const { wispId, namespace, pluginId, setupReady, hasUserSecrets } = plugin
  const source = readOneOf(plugin.source, PLUGIN_SOURCES)
  // `namespace` and `pluginId` must be there even when they are null: an entry that leaves one out
  // is skipped, whereas a missing name or version gets a fallback.
  if (!isSetupId(wispId) || !isSetupIdOrNull(namespace) || !isSetupIdOrNull(pluginId) || !source) return null
  const isFromMarket = source === 'market' || source === 'custom-market'
  // The source decides whether a market id belongs here: both market sources need one, `manual`
  // and `builtin` must have null, and `default-install` may have either. A built-in plugin with
  // the id `p@m` is therefore skipped.
  if (isFromMarket ? pluginId === null : source !== 'default-install' && pluginId !== null) return null
  return {
    wispId,
    name: readName(plugin.name, 200) ?? wispId,
    version: readName(plugin.version, 64) ?? '',
    namespace,
    pluginId,
    source,
    marketName: readName(plugin.marketName, 200),
    enabled: plugin.enabled !== false,
    setupReady: typeof setupReady === 'boolean' ? setupReady : null,
    ...(typeof hasUserSecrets === 'boolean' && { hasUserSecrets }),
  }
}

function readMarketSource(source: PlainRecord): SetupMarketSource | null {
  const name = readName(source.name, 200)
  const url = readName(source.url, 2048)
  // A source that another computer could not fetch from is dropped here instead of failing there
  // later.
  if (!name || !url || !isPortableGitUrl(url)) return null
  return {
    name,
    url,
    ref: readName(source.ref, 256),
    sparsePaths: distinctTexts(source.sparsePaths, 64, isTextUpTo(512)),
  }
}

function readSkill(skill: PlainRecord): SetupSkill | null {
  // The name doubles as the skill's id, so it has no fallback. The other fields never cost the
  // entry: a missing `enabled` counts as true, and unknown scopes or origins become null.
  if (!isSetupId(skill.name)) return null
  return {
    name: skill.name,
    version: readName(skill.version, 128),
    catalogScope: readOneOf(skill.catalogScope, ['market', 'team']),
    origin: readOneOf(skill.origin, ['installed', 'published', 'learned', 'imported']),
    enabled: skill.enabled !== false,
  }
}

function readMcpServer(server: PlainRecord): SetupMcpServer | null {
  const transport = readOneOf(server.transport, ['http', 'sse'])
  const url = readName(server.url, 2048)
  if (!isSetupId(server.id) || !transport || !isWebUrl(url)) return null
  const hasToken = server.hasToken === true
  // Without a record all three are undefined, which fails the check for booleans below. `url` gets
  // another name because that one already holds the address.
  const { bearer, headers, url: inUrl } = isRecord(server.credentialKinds) ? server.credentialKinds : {}
  const kinds = [bearer, headers, inUrl]
  // Kinds that contradict the flag would offer to transfer a secret that is not there, or hide one that is.
  const isConsistent = kinds.every((kind) => typeof kind === 'boolean') && kinds.includes(true) === hasToken
  return {
    id: server.id,
    name: readName(server.name, 200) ?? server.id,
    transport,
    url,
    headers: textMap(server.headers, 64, 256, 4096, 0),
    hasToken,
    ...(isConsistent && {
      credentialKinds: { bearer: bearer === true, headers: headers === true, url: inUrl === true },
    }),
  }
}

function readProvider({ id, name, config, auth, urlSecretsRemoved }: PlainRecord): SetupProvider | null {
  const method = readOneOf(auth, ['apiKey', 'oauth', 'native', 'none'])
  // The id inside the configuration has to match the entry's own; otherwise one entry would speak
  // of two providers.
  if (!isSetupId(id) || !method || !isRecord(config) || config.id !== id) return null
  if (!fitsAsJson(config, SETUP_SNAPSHOT_LIMITS.providerBytes)) return null
  return {
    id,
    name: readName(name, 200) ?? id,
    config,
    auth: method,
    ...(urlSecretsRemoved === true && { urlSecretsRemoved }),
  }
}

function readSshHost({ id, displayName, hostname, port, user, hostKey }: PlainRecord): SetupSshHost | null {
  const isPort = Number.isInteger(port) && (port as number) >= 1 && (port as number) <= 65_535
  // Colon, brackets and percent sign let IPv6 addresses with a zone through, while spaces and
  // slashes are refused.
  const isAddress = matches(/^[A-Za-z0-9._:%[\]-]{1,255}$/, hostname) && matches(/^[A-Za-z0-9._@+-]{1,128}$/, user)
  if (!isSshHostId(id) || !isAddress || !isPort) return null
  return {
    id,
    displayName: readName(displayName, 200) ?? id,
    hostname,
    port: port as number,
    user: user as string,
    hostKey: matches(/^SHA256:[A-Za-z0-9+/]{43}$/, hostKey) ? hostKey : null,
  }
}
