/*
 * Judges a plugin's manifest and gives back either a normalised copy or the reason for the first
 * fault. `prepare` brings both schema versions to one shape, deriving the slot list of version 3
 * from the fields that are present, and the section checks read that shape. Faults travel as
 * thrown ManifestFault errors until `settled` turns them into a result. Tools and hosts are
 * collected before the pages are checked, because the page check needs both. Stored manifests take
 * the same way with `lenient` set, and get a second try without their pages.
 */
import { WISP_ID } from '../plugins.ts'
import { asRecord, matches, readText, type UnknownRecord } from '../read-record.ts'
import { isHostCovered, isValidWispNetworkHostPattern } from './host-patterns.ts'
import { parseWispMcpApps } from './host-ui.ts'
import { isLine, ManifestFault, need, needRecord, quoted, unknownDeclarationFields } from './manifest-fault.ts'
import {
  type CheckedManifest,
  checkAgent,
  checkEvents,
  checkLocales,
  checkManual,
  checkNode,
  checkPreview,
  checkSetup,
  checkSkills,
  checkZephyn,
} from './manifest-sections.ts'
import { isSafeWispRelativePath } from './package-paths.ts'
import { parseZephynVersion } from './product-version.ts'
import { plainRecord } from './tool-ui.ts'

export type ManifestResult = { ok: true; manifest: UnknownRecord } | { ok: false; reason: string }
interface PreparedManifest {
  raw: UnknownRecord
  schemaVersion: 2 | 3
  /** The capability is claimed by an empty section, which has nothing to check. */
  v3BaseCard: boolean
  v3BaseAgent: boolean
  /**
   * Filled for version 3 alone; version 2 hands on an empty record.
   */
  unknownV3Fields: UnknownRecord
}

/** Which section claims which capability. */
const FIELD_SLOTS = [
  ...[
    ['zephyn', 'zephyn'],
    ['tools', 'tool'],
    ['command', 'command'],
    ['panel', 'panel'],
    ['mainView', 'main-view'],
  ],
  ...[
    ['code', 'code'],
    ['subscribe', 'subscribe'],
    ['card', 'card'],
    ['agent', 'agent'],
    ['node', 'node'],
  ],
  ...[
    ['network', 'network'],
    ['preview', 'preview'],
    ['skill', 'skill'],
  ],
] as const
/**
 * Maps a manifest field to its slot name, which can differ, as `liveScreen` and `live-screen` do.
 * In version 3 these fields may only be true or absent.
 */
const FLAG_SLOTS: Record<string, string> = {
  notify: 'notify',
  confirm: 'confirm',
  fs: 'fs',
  library: 'library',
  sessionContext: 'session-context',
  pick: 'pick',
  workspace: 'workspace',
  liveScreen: 'live-screen',
}
/**
 * `model` stands in neither table, so a version 3 manifest can't derive it; only the written list
 * of a version 2 manifest can hold it.
 */
const SLOTS = [...FIELD_SLOTS.map(([, slot]) => slot as string), ...Object.values(FLAG_SLOTS), 'model']
/**
 * The names handed on as known when unknown fields are gathered. A field in one of the slot tables
 * is included by itself; others have to be added here by hand.
 */
const V3_FIELDS = [
  ...FIELD_SLOTS.map(([field]) => field as string),
  ...Object.keys(FLAG_SLOTS),
  ...['schemaVersion', 'minZephynVersion', 'id', 'name', 'version', 'description', 'author', 'readme', 'launch'],
  ...['settingsHtml', 'locales', 'routineEvents', 'models', 'systemPrompt', 'manual', 'setup', 'mcpApps', 'mobile'],
]
/** The first version knew capabilities that were only named; without their section they mean nothing. */
const SLOT_NEEDS: Record<string, readonly string[]> = {
  tool: ['tools'],
  panel: ['panel'],
  zephyn: ['zephyn', 'model'],
  model: ['zephyn', 'model'],
  ...Object.fromEntries(['subscribe', 'node', 'network', 'preview', 'skill'].map((slot) => [slot, [slot]])),
}
/**
 * The fallback has one key, so whatever is not a plain record counts as not empty. `card: []`
 * therefore stays in place for the section check, while `card: {}` is taken as a bare claim.
 */
const isEmpty = (value: unknown) => Object.keys(plainRecord(value) ?? { none: 0 }).length === 0

export const isValidWispId = (value: unknown): value is string => matches(WISP_ID, value)

export const dropEmptyLegacyCapabilitySlots = (manifest: UnknownRecord, slots: readonly unknown[]): unknown[] =>
  slots.filter((slot) => {
    // The own-property test keeps a slot called `constructor` from finding an inherited member.
    // Slots without an entry here are kept, so that `checkIdentity` can name an unknown one in its
    // fault.
    const needs = typeof slot === 'string' && Object.hasOwn(SLOT_NEEDS, slot) ? SLOT_NEEDS[slot] : undefined
    // One of the listed fields is enough: `model` stays when the manifest has either `zephyn` or
    // `model`.
    return !needs || needs.some((field) => manifest[field] !== undefined)
  })

/**
 * Throws ManifestFault on a bad input, so it has to run inside `settled`. The input itself is not
 * changed; where something differs, `raw` is a new object.
 */
function prepare(value: unknown): PreparedManifest {
  const manifest = needRecord(value, '清单不是对象')
  const { schemaVersion, slots } = manifest
  need(
    schemaVersion === 2 || schemaVersion === 3,
    `schemaVersion 必须是 2 或 3,得到 ${quoted(schemaVersion)}(v1 声明型已于 2026-07-12 移除)`,
  )
  if (schemaVersion === 2) {
    // A slot list that is no array passes through untouched and is refused later by
    // `checkIdentity`.
    const raw = Array.isArray(slots)
      ? { ...manifest, slots: dropEmptyLegacyCapabilitySlots(manifest, slots) }
      : manifest
    return { raw, schemaVersion, v3BaseCard: false, v3BaseAgent: false, unknownV3Fields: {} }
  }
  need(slots === undefined, 'schemaVersion 3 不再支持 slots；请直接声明对应能力字段')
  need(manifest.minZephynVersion !== undefined, 'schemaVersion 3 必须声明 minZephynVersion')
  const flags = Object.keys(FLAG_SLOTS).filter((flag) => manifest[flag] !== undefined)
  // False is refused too, rather than read as "off", so that a present flag has one meaning.
  for (const flag of flags) need(manifest[flag] === true, `${flag} 出现时必须是 true；不需要时请省略`)
  // With `tools` and `notify: true` the list becomes `tool`, `notify`: sections first in table
  // order, then flags.
  const claimed = FIELD_SLOTS.filter(([field]) => manifest[field] !== undefined).map(([, slot]) => slot as string)
  const v3BaseCard = isEmpty(manifest.card)
  const v3BaseAgent = isEmpty(manifest.agent)
  // The slots were derived from the untouched manifest, so an empty card or agent keeps its slot
  // while the section itself is hidden from the checks. The two base flags remember to put it
  // back.
  const raw = {
    ...manifest,
    slots: [...claimed, ...flags.map((flag) => FLAG_SLOTS[flag])],
    ...(v3BaseCard && { card: undefined }),
    ...(v3BaseAgent && { agent: undefined }),
  }
  return { raw, schemaVersion, v3BaseCard, v3BaseAgent, unknownV3Fields: unknownDeclarationFields(manifest, V3_FIELDS) }
}

const settled = <Result>(work: () => Result): Result | { ok: false; reason: string } => {
  try {
    return work()
  } catch (error) {
    // Only a declared fault becomes an answer. Other errors go on to the caller, since they say
    // nothing about the manifest.
    if (error instanceof ManifestFault) return { ok: false, reason: error.message }
    throw error
  }
}
export const prepareWispManifestForValidation = (manifest: unknown) =>
  settled(() => ({ ok: true as const, prepared: prepare(manifest) }))

/** Who the plugin is, and the files that it names. */
function checkIdentity({ raw, schemaVersion }: PreparedManifest): string[] {
  need(isValidWispId(raw.id), `id 不合法: ${quoted(raw.id)}`)
  need(isLine(raw.name, 64), 'name 必须是 1–64 字符的非空字符串')
  need(parseZephynVersion(raw.version), `version 必须是语义化版本号,得到 ${quoted(raw.version)}`)
  for (const field of ['description', 'author'])
    need(raw[field] === undefined || readText(raw[field], 2_000) !== null, `${field} 必须是字符串`)
  // Version 2 may leave the minimum out, and what it writes there is not judged here.
  need(schemaVersion === 2 || parseZephynVersion(raw.minZephynVersion), 'minZephynVersion 必须是语义化版本号')
  const slots = raw.slots
  need(Array.isArray(slots), 'slots 必须是数组')
  for (const slot of slots) need(SLOTS.includes(slot as string), `slots 含未知能力 ${quoted(slot)}`)
  need(
    raw.launch === undefined || raw.launch === 'resident' || raw.launch === 'on-demand',
    'launch 必须是 "resident" 或 "on-demand"',
  )
  const readme = raw.readme === undefined ? {} : needRecord(raw.readme, 'readme 必须是语言到文件路径的对象')
  // Runs before `checkNode`, so the node section may still have a wrong shape and is read with
  // care.
  const named = [...Object.values(readme), raw.settingsHtml, asRecord(raw.node)?.entry].filter(
    (path) => path !== undefined,
  )
  for (const path of named) need(isSafeWispRelativePath(path), `文件路径不合法: ${quoted(path)}`)
  // Small letters are the form that `pathsConflict` expects, so `L/X.json` and `l/x.json` count as
  // one file.
  return named.map((path) => String(path).toLowerCase())
}

function checkTools({ tools }: UnknownRecord): { name: string }[] {
  if (tools === undefined) return []
  need(Array.isArray(tools), 'tools 必须是数组')
  // A tool that is no record, or has no readable name, ends up without a name and fails the
  // pattern below.
  const names = tools.map((tool) => readText(plainRecord(tool)?.name))
  need(
    names.every((name) => matches(/^[a-zA-Z][a-zA-Z0-9_-]{0,63}$/, name)),
    'tools[].name 不合法',
  )
  // Capitals count here: `Run` and `run` are two tools.
  need(new Set(names).size === names.length, 'tools 含重复 name')
  return tools as { name: string }[]
}

/** An address at which the plugin's secrets are made: on one of its own hosts, by the usual way. */
export function parseHostBoundUrl(
  value: unknown,
  field: string,
  hosts: readonly string[],
): { ok: true; url: string } | { ok: false; reason: string } {
  return settled(() => {
    const start = `network.secrets[].oauth.${field}`
    const text = readText(value, 2_048)
    need(text, `${start} 必须是 1–2048 字符的字符串`)
    // Asked first because `new URL` throws a TypeError on bad text, which `settled` would pass on
    // instead of reporting.
    need(URL.canParse(text), `${start} 不是合法的绝对地址`)
    const url = new URL(text)
    const isPlain = url.protocol === 'https:' && !url.port && !url.username && !url.password
    need(isPlain, `${start} 仅支持 https 默认端口且不允许内嵌用户名/密码`)
    need(isHostCovered(url.hostname, hosts), `${start} 的域名 ${quoted(url.hostname)} 必须命中 network.hosts 白名单`)
    // Gives back the text as written, not the parser's normalised form.
    return { ok: true as const, url: text }
  })
}

const SECRET_SOURCES = ['user', 'oauth', 'login-email', 'gh-cli', 'oidc-token']
function checkNetwork({ network }: UnknownRecord): string[] {
  if (network === undefined) return []
  // The defaults stand in for missing members only; null reaches the array checks and is refused.
  const { hosts = [], secrets = [], connections = [] } = needRecord(network, 'network 必须是对象')
  need(Array.isArray(hosts) && hosts.every(isValidWispNetworkHostPattern), 'network.hosts 含不合法域名模式')
  need(Array.isArray(secrets) && Array.isArray(connections), 'network.secrets 和 network.connections 必须是数组')
  // Secrets and connections share one set of keys, so the same key in both lists is a duplicate.
  const keys = new Set<unknown>()
  for (const entry of [...secrets, ...connections]) {
    const { key } = needRecord(entry, 'network 凭证必须是对象')
    need(
      matches(/^[a-zA-Z][a-zA-Z0-9_-]{0,63}$/, key) && !keys.has(key),
      `network 凭证 key 不合法或重复: ${quoted(key)}`,
    )
    keys.add(key)
  }
  for (const secret of secrets) {
    const { source, oauth } = asRecord(secret) ?? {}
    need(SECRET_SOURCES.includes(source as string), `network.secrets[].source 不合法: ${quoted(source)}`)
    for (const [field, value] of Object.entries(asRecord(oauth) ?? {})) {
      // Addresses are recognised by the ending of the field name: `tokenUrl` is checked against
      // the hosts, other OAuth fields are skipped.
      if (!field.endsWith('Url')) continue
      const found = parseHostBoundUrl(value, field, hosts as string[])
      // Turns the inner result back into a thrown fault, so that the outer `settled` reports it.
      // The message is worked out even on success, hence the empty text.
      need(found.ok, found.ok ? '' : found.reason)
    }
  }
  return hosts as string[]
}

/** The first fault, told to the plugin's author, or the manifest with its sections in order. `lenient`: it is installed already. */
export const validateWispManifest = (manifest: unknown, lenient = false): ManifestResult =>
  settled(() => {
    const prepared = prepare(manifest)
    const { raw, schemaVersion, v3BaseAgent, v3BaseCard } = prepared
    // Has to come before the cast below: it proves that the slots are an array of known names.
    const declaredPaths = checkIdentity(prepared)
    const slots = raw.slots as readonly unknown[]
    const checked: CheckedManifest = { raw, slots, isV3: schemaVersion === 3, declaredPaths, lenient }
    const locales = checkLocales(checked)
    const tools = checkTools(raw)
    const zephyn = checkZephyn(checked)
    const events = checkEvents(checked)
    const hosts = checkNetwork(raw)
    const agent = checkAgent(checked)
    checkNode(checked)
    const more = { ...checkPreview(checked), ...checkSkills(checked), ...checkManual(checked), ...checkSetup(checked) }
    // Pages are judged in version 3 only, and against the tools and hosts already checked above.
    const isShown = raw.mcpApps === undefined || schemaVersion === 2 || parseWispMcpApps(raw.mcpApps, tools, hosts)
    need(isShown, 'mcpApps 声明不合法')
    // The derived slots were only for the checks. A version 3 result goes without them, while
    // version 2 keeps the list it was written with.
    const { slots: _, ...written } = raw
    // Later spreads win, so checked sections replace the raw ones. The empty card and agent come
    // last because `raw` holds them as undefined.
    const whole = {
      ...(schemaVersion === 2 ? raw : written),
      ...{ ...locales, ...zephyn, ...events, ...agent, ...more },
      ...(v3BaseCard && { card: {} }),
      ...(v3BaseAgent && { agent: {} }),
    }
    return { ok: true as const, manifest: whole }
  })

/** A stored manifest whose pages follow older rules still loads; those pages are not shown. */
export function validateWithStoredMcpApps(
  manifest: unknown,
  validate: (manifest: unknown) => ManifestResult,
): ManifestResult {
  const found = validate(manifest)
  const record = plainRecord(manifest)
  // A second try makes sense only if there is a page section to leave out.
  if (found.ok || !record || !Object.hasOwn(record, 'mcpApps')) return found
  const { mcpApps, ...others } = record
  const without = validate(others)
  // When the rest is at fault too, the reason comes from the second run, so it never concerns the
  // pages. On success the section returns unjudged, and `getPluginToolUi` checks it again on
  // reading.
  return without.ok ? { ok: true, manifest: { ...without.manifest, mcpApps } } : without
}

export const validateStoredWispManifest = (manifest: unknown): ManifestResult =>
  validateWithStoredMcpApps(manifest, (own) => validateWispManifest(own, true))

/** It signs in as the user's organisation. */
export const wispManifestUsesOidcToken = (manifest: unknown): boolean => {
  // Takes a manifest of any shape; without a list of secrets the answer is false.
  const secrets = asRecord(asRecord(manifest)?.network)?.secrets
  return Array.isArray(secrets) && secrets.some((secret) => asRecord(secret)?.source === 'oidc-token')
}
