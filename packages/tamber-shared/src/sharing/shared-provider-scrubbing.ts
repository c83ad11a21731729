/*
 * Makes copies of provider records from which account details are removed. scrubSharedProvider
 * drops whole members, rereads the group fields through the exported readers, strips web addresses
 * in nested values, and cleans the name last, using identities taken from the members it dropped.
 * The catalog function applies this to a list. Input records aren't modified, since the changes go
 * to copies.
 */
import { asRecord, readInteger, readOneOf, type UnknownRecord } from '../read-record.ts'

export const PROVIDER_SHARE_GROUP_SIZE_FIELD = 'groupSize'
export const PROVIDER_SHARE_GROUP_STATUS_FIELD = 'groupStatus'
export const PROVIDER_SHARE_GUEST_RUNNING_FIELD = 'guestRunning'
export const PROVIDER_SHARE_GROUP_STATES = [
  'available',
  'busy',
  'cooling',
  'offline',
  'paused',
  'unavailable',
  'needs-update',
  'unknown',
] as const
export type ProviderShareGroupState = (typeof PROVIDER_SHARE_GROUP_STATES)[number]

const MAX_GROUP_SIZE = 512
const MAX_GUEST_RUNNING = 4096
const MAX_DEPTH = 8
/** The patterns below take time that grows with the square of a label's length. */
const MAX_LABEL_LENGTH = 4096

/**
 * Matches ' (2)' or ' (10)' at the end, but not ' (1)'.
 */
const NUMBERING = /\s\((?:[2-9]|[1-9]\d+)\)$/
const IN_ADDRESS = '[^\\s@＠<>()[\\]{},;:"\'`·]+'
const ADDRESS = new RegExp(`${IN_ADDRESS}[@＠]${IN_ADDRESS}`, 'g')
const EMPTY_BRACKETS = /\(\s*\)|\[\s*\]|（\s*）|<\s*>/g
const REPEATED_SEPARATOR = /\s*[·•|]\s*(?=[·•|])/g
const EDGES = /^[\s·•|:：\-–—/]+|[\s·•|:：\-–—/]+$/g
const BRAND = /^(?:OpenAI|Anthropic|Claude|xAI|Grok|Zephyn AI|Quenmar’s Studio AI)\s*·/

/** A provider's label without whose account it is: no addresses, no named identities, no details behind a brand. */
export function scrubProviderShareLabel(
  label: string,
  identities: readonly unknown[] = [],
  fallback = 'Provider',
): string {
  const given = label.slice(0, MAX_LABEL_LENGTH)
  // The number is set aside and added back at the end; otherwise the cut at the first '·' would
  // take it along.
  const numbering = NUMBERING.exec(given)?.[0] ?? ''
  const named = identities.filter((identity): identity is string => typeof identity === 'string' && !!identity.trim())
  let text = given.slice(0, given.length - numbering.length)
  for (const identity of named) text = withoutIdentity(text, identity.trim())
  // The order matters: removing an address can empty a bracket, and either can leave separators
  // bare. 'Work' followed by an address in brackets passes through 'Work ( )' to 'Work'.
  text = text.replace(ADDRESS, ' ').replace(EMPTY_BRACKETS, ' ').replace(REPEATED_SEPARATOR, '').replace(EDGES, '')
  // With a named identity given or a known brand in front, the label is cut at its first '·':
  // 'Claude · Max' becomes 'Claude'.
  if (named.length > 0 || BRAND.test(text)) text = text.replace(/\s*·[\s\S]*$/, '')
  text = text
    .replace(EDGES, '')
    .replace(/\s{2,}/g, ' ')
    .trim()
  // Without text the number goes too, and the fallback stands alone.
  return text ? text + numbering : fallback
}

function withoutIdentity(text: string, identity: string): string {
  const rest = text.replace(new RegExp(escapePattern(identity), 'gi'), ' ')
  // The part before the @ is removed separately, as a label may hold it without the domain.
  const name = identity.includes('@') ? identity.slice(0, identity.indexOf('@')) : ''
  if (name.length < 3) return rest
  // The name must stand alone: 'Robert' goes, 'Roberta' stays. The character before it is captured
  // and put back.
  const alone = new RegExp(`(^|[^A-Za-z0-9])${escapePattern(name)}(?![A-Za-z0-9])`, 'gi')
  return rest.replace(alone, (_match, before: string) => `${before} `)
}

function escapePattern(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&')
}

/** The copy of a provider record that other people may see. */
export function scrubSharedProvider(provider: unknown): unknown {
  const record = asRecord(provider)
  if (!record) return provider
  // The rest pattern makes a shallow copy, so the deletes below don't touch the caller's record.
  const { subscriptionAccount, openAiAccount, subscriptionPoolAlias, group, runningTurns, ...kept } = record
  const copy: UnknownRecord = kept
  if (record.id === 'zq' || record.source === 'organization') delete copy.logoKind

  const groupSize = readProviderShareGroupSize(record)
  const groupStatus = readProviderShareGroupStatus(record)
  const guestRunning = readProviderShareGuestRunning(record)
  // The raw fields go first and return only if their reader accepted them, so an invalid size or
  // state list vanishes.
  delete copy[PROVIDER_SHARE_GROUP_SIZE_FIELD]
  delete copy[PROVIDER_SHARE_GROUP_STATUS_FIELD]
  delete copy[PROVIDER_SHARE_GUEST_RUNNING_FIELD]
  if (groupSize !== null) {
    copy[PROVIDER_SHARE_GROUP_SIZE_FIELD] = groupSize
    if (copy.connected === false) copy.connected = true
  }
  if (groupStatus) copy[PROVIDER_SHARE_GROUP_STATUS_FIELD] = groupStatus
  if (guestRunning !== null) copy[PROVIDER_SHARE_GUEST_RUNNING_FIELD] = guestRunning

  const clean = mapValues(copy, (value) => withoutUrlSecrets(value, 1))
  if (typeof clean.name === 'string') {
    const identities = [subscriptionAccount, openAiAccount].map((account) => asRecord(account)?.identity)
    // An id that is text serves as the fallback; otherwise undefined brings in the default.
    clean.name = scrubProviderShareLabel(clean.name, identities, typeof record.id === 'string' ? record.id : undefined)
  }
  return clean
}

export function scrubSharedProviderCatalog(catalog: unknown): unknown {
  const record = asRecord(catalog)
  return record && Array.isArray(record.providers)
    ? { ...record, providers: record.providers.map(scrubSharedProvider) }
    : catalog
}

export function readProviderShareGroupSize(provider: unknown): number | null {
  return readInteger(asRecord(provider)?.[PROVIDER_SHARE_GROUP_SIZE_FIELD], 1, MAX_GROUP_SIZE)
}

/** One state for each member of the group. */
export function readProviderShareGroupStatus(provider: unknown): ProviderShareGroupState[] | null {
  const size = readProviderShareGroupSize(provider)
  const states = asRecord(provider)?.[PROVIDER_SHARE_GROUP_STATUS_FIELD]
  // A list whose length differs from the size is rejected whole; an unlisted state becomes
  // 'unknown' instead, which keeps the positions.
  if (size === null || !Array.isArray(states) || states.length !== size) return null
  return states.map((state) => readOneOf(state, PROVIDER_SHARE_GROUP_STATES) ?? 'unknown')
}

export function readProviderShareGuestRunning(provider: unknown): number | null {
  return readInteger(asRecord(provider)?.[PROVIDER_SHARE_GUEST_RUNNING_FIELD], 0, MAX_GUEST_RUNNING)
}

function withoutUrlSecrets(value: unknown, level: number): unknown {
  if (typeof value === 'string') return stripUrlSecrets(value)
  if (typeof value !== 'object' || value === null || level > MAX_DEPTH) return value
  if (Array.isArray(value)) return value.map((entry) => withoutUrlSecrets(entry, level + 1))
  return mapValues(value as UnknownRecord, (member) => withoutUrlSecrets(member, level + 1))
}

/** The address without user, password, query and fragment, where keys like to hide. */
function stripUrlSecrets(text: string): string {
  const url = /^https?:\/\//i.test(text) && URL.canParse(text) ? new URL(text) : null
  // Text without these parts returns as it was, because href could respell it: a bare host would
  // gain a trailing slash.
  if (!url || !(url.username || url.password || url.search || url.hash)) return text
  url.username = ''
  url.password = ''
  url.search = ''
  url.hash = ''
  return url.href
}

function mapValues(record: UnknownRecord, change: (value: unknown) => unknown): UnknownRecord {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value)]))
}
