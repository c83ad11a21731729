/*
 * Turns unknown answers about plugins into typed records: a snapshot of what is installed and on
 * offer, the detail of one offer, or the receipt of an operation. Each parser first bounds the
 * size, then checks the shape with small predicates that build on one another, and throws the same
 * error for whatever does not fit. Members that the predicates don't know are let through, so a
 * record can hold more than its type names. The remaining helpers compare and question records
 * that were already parsed.
 */
import { isRecord } from '../is-record.ts'
import { pluginHasToolUi } from '../plugin-manifest/tool-ui.ts'
import {
  asRecord,
  matches,
  own,
  readInteger,
  readName,
  readOneOf,
  readText,
  type UnknownRecord,
} from '../read-record.ts'
import { isBoundedPluginResponse } from './bounded-answer.ts'

/** What a plugin says of itself; whoever needs more of it reads that with care. */
export interface PluginManifestRecord extends UnknownRecord {
  schemaVersion: 2 | 3
  id: string
  name: string
  version: string
  description?: string
  author?: string
}
/**
 * Only an approval carries a revision. The undefined member in the other states lets code read
 * `revision` without first asking for the state.
 */
export type PluginApproval =
  { state: 'approved'; revision: string } | { state: 'legacy-unapproved' | 'invalid'; revision?: undefined }
export interface InstalledPlugin extends UnknownRecord {
  /**
   * Unique within a snapshot; the parser refuses a snapshot in which two plugins share it.
   */
  instanceKey: string
  /**
   * Missing and null differ: null takes part in the comparison with a market item, a missing one
   * makes that comparison fall back to `instanceKey`.
   */
  namespace?: string | null
  manifest: PluginManifestRecord
  enabled: boolean
  namespaceState?: 'confirmed' | 'unconfirmed' | 'pending'
  approval: PluginApproval
  /** Its pages may appear in tasks. */
  uiCapabilityApproved?: true
  /** The user does not want to be asked about that again. */
  uiPromptSuppressed?: true
  iconDataUrl?: string
  builtin?: boolean
}
export interface MarketItem extends UnknownRecord {
  pluginId: string
  wispId: string
  releaseId: string
  name: string
  version: string
  namespace?: string | null
  description: string | null
  author: string | null
  organizationId: string | null
  scope: 'public' | 'organization' | 'personal'
  defaultInstall: boolean
  publishedAt: string
  installState: 'not-installed' | 'installed' | 'update-available' | 'conflict'
  /**
   * Has to be present, though it may be null.
   */
  enabled: boolean | null
  sourceType: 'server' | 'git-market' | 'local-market'
  sourceMarketName: string | null
  /**
   * Either true or absent; the parser refuses false.
   */
  updateRequiresConsent?: true
  icon: { mimeType: string; sha256: string; sizeBytes: number; url: string; expiresAt: string } | null
}
export interface PluginManagementDetail extends MarketItem {
  manifest: PluginManifestRecord
}
export interface PluginManagementSnapshot {
  version: 1
  wisps: InstalledPlugin[]
  market: {
    items: MarketItem[]
    unavailableReason: string | null
    customSourceNames: string[]
    unavailableCustomSourceNames: string[]
    organizationAccessError?: string | null
  }
  uiCapabilityApproval?: true
  settingsPage?: true
}

export interface PluginPermission {
  key: string
  kind: string
  labelKey: string
  labelArgs?: Record<string, string>
  detail?: string
  detailKey?: string
  detailArgs?: Record<string, string>
}
interface ConsentSubject {
  wispId: string
  name: string
  version: string
}
/**
 * `kind` decides which members exist. An update lists what is added and removed, but gives only a
 * number for what stays.
 */
export type PluginConsentFacts = ConsentSubject &
  (
    | { kind: 'install'; permissions: PluginPermission[] }
    | {
        kind: 'update'
        previousVersion: string
        added: PluginPermission[]
        removed: PluginPermission[]
        unchangedCount: number
        builtinOauthClientChanged: boolean
      }
  )
/** What the user is asked before a plugin gets its rights. */
export interface PluginManagementConsent {
  requestId: string
  initiator: 'user' | 'agent'
  origin: 'market' | 'custom-market' | 'local-file' | 'forge'
  originLabel?: string
  purpose?: 'task-capability' | 'ui-capability'
  trust?: 'unverified' | 'zephyn-official' | 'reviewed' | 'verified-publisher'
  facts: PluginConsentFacts
}
/**
 * Both the type and the parser's check are drawn from this list, so a new phase is accepted once
 * it stands here. Whether it ends an operation is decided separately below.
 */
export const PLUGIN_OPERATION_PHASES = ['running', 'confirmation', 'succeeded', 'cancelled', 'failed'] as const
export type PluginOperationPhase = (typeof PLUGIN_OPERATION_PHASES)[number]
/**
 * Unknown phases count as not final, as do `running` and `confirmation`.
 */
export const isFinalPluginPhase = (phase: string): boolean => ['succeeded', 'cancelled', 'failed'].includes(phase)
/** How far an operation on the computer is. */
export interface PluginManagementReceipt {
  operationId: string
  phase: PluginOperationPhase
  errorCode?: string
  /**
   * Required in the phase `confirmation`. In other phases it may be present, and is then checked
   * just the same.
   */
  consent?: PluginManagementConsent
}

const MAX_NAME = 1_024
const MAX_LONG = 32_768
/**
 * Small letters only, with the version digit 4 and a variant digit from 8 to b.
 */
const UUID_V4 = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/

const plain = (value: unknown): UnknownRecord | null => (isRecord(value) && !Array.isArray(value) ? value : null)
/**
 * The comparison with false does two things: a name that could not be read gives undefined and
 * fails, and so does one that holds a null character.
 */
const isName = (value: unknown, max = MAX_NAME) => readName(value, max)?.includes('\0') === false
const isLongText = (value: unknown) => readText(value, MAX_LONG) !== null
const isOptionalText = (value: unknown) => value === undefined || typeof value === 'string'
/**
 * False is not the same as absent here and is refused.
 */
const isOptionalTrue = (value: unknown) => value === undefined || value === true
const isOptional = (value: unknown, allowed: readonly string[]) =>
  value === undefined || allowed.includes(value as string)
const isNamespace = (value: unknown) => value === undefined || value === null || isName(value)
/** Null is an answer; a missing member is none. */
const isNullOr = (value: unknown, fits: (value: unknown) => boolean) => value === null || fits(value)
/**
 * `every` also passes the index, so a predicate with a second parameter must be wrapped. Given
 * directly, `isName` would take the index as its maximum length. An empty list passes.
 */
const isListOf = (value: unknown, fits: (entry: unknown) => boolean): value is unknown[] =>
  Array.isArray(value) && value.every(fits)

/**
 * Proves just the members that are listed in the type. The sections are not judged, so `tools` or
 * `mcpApps` may still have any shape.
 */
function isManifest(value: unknown): value is PluginManifestRecord {
  const manifest = plain(value)
  return (
    (manifest?.schemaVersion === 2 || manifest?.schemaVersion === 3) &&
    [manifest.id, manifest.name, manifest.version].every((text) => isName(text)) &&
    isOptionalText(manifest.description) &&
    isOptionalText(manifest.author)
  )
}

function isInstalled(value: unknown): value is InstalledPlugin {
  const plugin = plain(value)
  const approval = plain(plugin?.approval)
  // An approval is worth nothing without a well-formed revision, because the approval token is
  // built from it. In the other two states a revision is not looked at.
  const isJudged =
    approval?.state === 'approved'
      ? matches(UUID_V4, approval.revision)
      : approval?.state === 'legacy-unapproved' || approval?.state === 'invalid'
  return (
    plugin !== null &&
    isJudged &&
    isName(plugin.instanceKey) &&
    isNamespace(plugin.namespace) &&
    isManifest(plugin.manifest) &&
    typeof plugin.enabled === 'boolean' &&
    isOptional(plugin.namespaceState, ['confirmed', 'unconfirmed', 'pending']) &&
    isOptionalTrue(plugin.uiCapabilityApproved) &&
    isOptionalTrue(plugin.uiPromptSuppressed) &&
    isOptionalText(plugin.iconDataUrl) &&
    (plugin.builtin === undefined || typeof plugin.builtin === 'boolean')
  )
}

/**
 * The address may be far longer than the other texts, up to the limit for long texts.
 */
function isIcon(value: unknown): boolean {
  const icon = plain(value)
  return (
    icon !== null &&
    [icon.mimeType, icon.sha256, icon.expiresAt].every((text) => isName(text)) &&
    readInteger(icon.sizeBytes, 1) !== null &&
    isName(icon.url, MAX_LONG)
  )
}

/**
 * Also used for the detail, whose extra manifest passes unnoticed here and is checked by its own
 * parser.
 */
function isMarketItem(value: unknown): value is MarketItem {
  const item = plain(value)
  return (
    item !== null &&
    [item.pluginId, item.wispId, item.releaseId, item.name, item.version].every((text) => isName(text)) &&
    isNamespace(item.namespace) &&
    [item.description, item.author, item.organizationId, item.sourceMarketName].every((text) =>
      isNullOr(text, isLongText),
    ) &&
    readOneOf(item.scope, ['public', 'organization', 'personal']) !== null &&
    typeof item.defaultInstall === 'boolean' &&
    typeof item.publishedAt === 'string' &&
    readOneOf(item.installState, ['not-installed', 'installed', 'update-available', 'conflict']) !== null &&
    isNullOr(item.enabled, (flag) => typeof flag === 'boolean') &&
    readOneOf(item.sourceType, ['server', 'git-market', 'local-market']) !== null &&
    isOptionalTrue(item.updateRequiresConsent) &&
    isNullOr(item.icon, isIcon)
  )
}

/**
 * One message for every misfit, so callers can't tell from it which member was wrong.
 */
const invalid = () => new Error('INVALID_RESPONSE')
/**
 * Copies the item without `customIconKey`, so that member does not reach the users of a parsed
 * record.
 */
const withoutIconKey = ({ customIconKey: _, ...item }: UnknownRecord) => item

export function parsePluginManagementSnapshot(value: unknown): PluginManagementSnapshot {
  // Comes before the shape checks, so that these never walk through an answer of unlimited size.
  if (!isBoundedPluginResponse(value)) throw invalid()
  const snapshot = plain(value)
  const market = plain(snapshot?.market)
  if (
    snapshot?.version !== 1 ||
    !market ||
    !isListOf(snapshot.wisps, isInstalled) ||
    !isListOf(market.items, isMarketItem) ||
    !isNullOr(market.unavailableReason, isLongText) ||
    !isListOf(market.customSourceNames, (name) => isName(name)) ||
    !isListOf(market.unavailableCustomSourceNames, (name) => isName(name)) ||
    !(market.organizationAccessError === undefined || isNullOr(market.organizationAccessError, isLongText)) ||
    !isOptionalTrue(snapshot.uiCapabilityApproval) ||
    !isOptionalTrue(snapshot.settingsPage)
  )
    throw invalid()
  const wisps = snapshot.wisps as InstalledPlugin[]
  // Three plugins of which two share a key give a set of 2 against a length of 3, and the whole
  // snapshot is refused.
  if (new Set(wisps.map(({ instanceKey }) => instanceKey)).size !== wisps.length) throw invalid()
  // Builds a new object: unknown members at the top are dropped, while those of the market and of
  // each plugin are kept. The two flags are added only when true, so absent stays absent.
  return {
    version: 1,
    wisps: wisps.map((plugin) => ({ ...plugin })),
    market: {
      ...market,
      items: (market.items as UnknownRecord[]).map(withoutIconKey),
    } as PluginManagementSnapshot['market'],
    ...(snapshot.uiCapabilityApproval === true && { uiCapabilityApproval: true }),
    ...(snapshot.settingsPage === true && { settingsPage: true }),
  }
}

export function parsePluginManagementDetail(value: unknown): PluginManagementDetail {
  // After this test the value is typed as a market item, whose manifest is still unknown.
  if (!isBoundedPluginResponse(value) || !isMarketItem(value)) throw invalid()
  const { manifest, wispId, version } = value
  // The manifest has to belong to the offer it came with: an item for `pump` 1.0.0 with a manifest
  // of version 1.1.0 is refused.
  if (!isManifest(manifest) || manifest.id !== wispId || manifest.version !== version) throw invalid()
  return withoutIconKey(value) as unknown as PluginManagementDetail
}

function isPermission(value: unknown): boolean {
  const permission = plain(value)
  // The fallback holds a null, which is no text, so arguments that are not a plain record fail. An
  // empty record passes.
  const areTexts = (args: unknown) =>
    args === undefined || Object.values(plain(args) ?? { none: null }).every((text) => typeof text === 'string')
  return (
    permission !== null &&
    [permission.key, permission.kind, permission.labelKey].every((text) => isName(text)) &&
    isOptionalText(permission.detail) &&
    isOptionalText(permission.detailKey) &&
    areTexts(permission.labelArgs) &&
    areTexts(permission.detailArgs)
  )
}

function areFacts(value: unknown): boolean {
  const facts = plain(value)
  // These three are common to both kinds and are checked first; what follows depends on `kind`.
  if (!facts || ![facts.wispId, facts.name, facts.version].every((text) => isName(text))) return false
  if (facts.kind === 'install') return isListOf(facts.permissions, isPermission)
  return (
    facts.kind === 'update' &&
    isName(facts.previousVersion) &&
    isListOf(facts.added, isPermission) &&
    isListOf(facts.removed, isPermission) &&
    readInteger(facts.unchangedCount, 0) !== null &&
    typeof facts.builtinOauthClientChanged === 'boolean'
  )
}

/**
 * Purpose and trust may be absent, but a value outside their lists refuses the whole consent and
 * with it the receipt.
 */
function isConsent(value: unknown): boolean {
  const consent = plain(value)
  return (
    consent !== null &&
    isName(consent.requestId) &&
    readOneOf(consent.initiator, ['user', 'agent']) !== null &&
    readOneOf(consent.origin, ['market', 'custom-market', 'local-file', 'forge']) !== null &&
    isOptionalText(consent.originLabel) &&
    isOptional(consent.purpose, ['task-capability', 'ui-capability']) &&
    isOptional(consent.trust, ['unverified', 'zephyn-official', 'reviewed', 'verified-publisher']) &&
    areFacts(consent.facts)
  )
}

/** The answer about the operation that was asked about. */
export function parsePluginManagementReceipt(value: unknown, operationId: string): PluginManagementReceipt {
  // An answer beyond the limits becomes null and then fails the comparison of ids below, so both
  // cases end in the same error.
  const receipt = isBoundedPluginResponse(value) ? plain(value) : null
  // A receipt for another operation is refused however well-formed it is. One that waits for
  // confirmation must say what is to be confirmed.
  const isSound =
    receipt?.operationId === operationId &&
    readOneOf(receipt.phase, PLUGIN_OPERATION_PHASES) !== null &&
    isOptionalText(receipt.errorCode) &&
    (receipt.consent === undefined ? receipt.phase !== 'confirmation' : isConsent(receipt.consent))
  if (!isSound) throw invalid()
  // Hands back the received object itself, not a copy, with any further members it holds.
  return receipt as unknown as PluginManagementReceipt
}

/** Differs once a plugin's approval has changed. */
export const pluginApprovalToken = ({ approval }: Pick<InstalledPlugin, 'approval'>): string =>
  approval.state === 'approved' ? `approved:${approval.revision}` : approval.state

export function marketItemMatchesPlugin(item: MarketItem, plugin: InstalledPlugin): boolean {
  if (item.wispId !== plugin.manifest.id) return false
  // Namespaces decide only if both sides have one, and null counts as having one. Otherwise the
  // plugin matches when its instance key is the bare id: key `pump` fits the item `pump`. Null
  // against `x` is no match, and the key is then not consulted.
  const isNamed = own(item, 'namespace') !== undefined && own(plugin, 'namespace') !== undefined
  return isNamed ? item.namespace === plugin.namespace : plugin.instanceKey === item.wispId
}

/** Its pages wait for the user's word before they may appear in tasks. */
export const pluginNeedsUiApproval = (plugin: InstalledPlugin): boolean =>
  plugin.enabled &&
  plugin.approval.state === 'approved' &&
  plugin.uiCapabilityApproved !== true &&
  pluginHasToolUi(asRecord(plugin.manifest))
