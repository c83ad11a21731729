/*
 * Reads and writes two versioned records, one with relay offers and one with the requests and
 * invites for joining a relay. Both are maps by device id, and `readByDevice` walks them while a
 * reader for the kind of entry checks each value. Entries that do not hold are left out one by
 * one, so a bad one does not spoil its neighbours. Nothing here stores the records or looks at the
 * clock: the caller passes in the value and the time.
 */
import { asRecord, readOneOf, type UnknownRecord } from '../read-record.ts'
import { isRelayPublicKey } from './relay-certificates.ts'
import { normalizeRelayBaseUrl, parseRelayJoinLink, RELAY_ID } from './relay-join-link.ts'

/** Records of the account's preferences by which its devices find each other's relays. */
export const RELAY_OFFERS_PREFERENCE = 'relay.offers.v1'
export const RELAY_JOIN_PREFERENCE = 'relay.join.v1'
export const RELAY_ACCOUNT_JOIN_TTL_MS = 600_000
export const RELAY_ACCOUNT_ACK_WAIT_MS = 12_000
export const RELAY_ACCOUNT_INVITE_WAIT_MS = 45_000
const MAX_ENTRIES = 32
const DEVICE = /^[A-Za-z0-9._:-]{1,128}$/

export interface RelayOffer {
  ownerDeviceName: string
  relayId: string
  name: string
  baseUrl: string
  ownerPublicKey: string
  /** On a server, on the owner's computer itself, or somebody else's that the owner may use. */
  kind: 'server' | 'host' | 'shared'
  /** Only for "shared". */
  sharedBy?: string | null
  updatedAt: number
}
export type RelayAccountOffer = { ownerDeviceId: string } & RelayOffer

export interface RelayAccountJoinRequest {
  requestId: string
  deviceId: string
  deviceName: string
  platform: string
  relayId: string
  ownerDeviceId: string
  publicKey: string
  createdAt: number
}
/**
 * Besides the shared fields an invite has one of three states: still waiting, answered with a
 * link, or refused. `readInvite` settles on one when a record holds several.
 */
export type RelayAccountInvite = { requestId: string; relayId: string; expiresAt: number } & (
  | { pending: true }
  | { link: string }
  | { error: 'RELAY_UNAVAILABLE' }
)
export interface RelayAccountJoinBoard {
  requests: Record<string, RelayAccountJoinRequest>
  invites: Record<string, RelayAccountInvite>
}

/**
 * Refuses blank names, but returns the others untrimmed. The limit counts surrounding spaces too.
 */
const isName = (value: unknown, limit: number): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= limit
const isUuid = (value: unknown): value is string => typeof value === 'string' && RELAY_ID.test(value)
const isTime = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value > 0

/** The first members of a map by device that fit. */
function readByDevice<Entry>(
  map: unknown,
  read: (entry: UnknownRecord, deviceId: string) => Entry | null,
): [string, Entry][] {
  // The cut comes before the checks, so broken entries use up places as well. With 2 broken ones
  // in front of 40 good ones, 30 are read.
  const entries = Object.entries(asRecord(map) ?? {}).slice(0, MAX_ENTRIES)
  return entries.flatMap(([deviceId, value]) => {
    // The key of the map is the device's id, so it is checked like any other input. An entry under
    // a key that does not match is skipped without a look at its value.
    const record = DEVICE.test(deviceId) ? asRecord(value) : null
    const entry = record && read(record, deviceId)
    return entry ? [[deviceId, entry] as [string, Entry]] : []
  })
}

export function parseRelayAccountOffers(value: unknown): RelayAccountOffer[] {
  const record = asRecord(value)
  // Another version, or no record at all, reads as no offers rather than as an error.
  if (record?.v !== 1) return []
  return readByDevice(record.offers, readOffer).map(([ownerDeviceId, offer]) => ({ ownerDeviceId, ...offer }))
}

function readOffer(entry: UnknownRecord): RelayOffer | null {
  const { ownerDeviceName, relayId, name, ownerPublicKey, sharedBy, updatedAt } = entry
  const baseUrl = typeof entry.baseUrl === 'string' ? normalizeRelayBaseUrl(entry.baseUrl) : null
  const kind = readOneOf(entry.kind, ['server', 'host', 'shared'])
  if (!isName(ownerDeviceName, 128) || !isUuid(relayId) || !isName(name, 64) || !baseUrl || !kind) return null
  if (!isRelayPublicKey(ownerPublicKey) || !isTime(updatedAt)) return null
  // A bad `sharedBy` becomes null and does not refuse the offer. For the other kinds this is
  // false, and spreading false adds no member.
  const shared = kind === 'shared' && { sharedBy: isName(sharedBy, 64) ? sharedBy : null }
  return { ownerDeviceName, relayId, name, baseUrl, ownerPublicKey, kind, ...shared, updatedAt }
}

/** The record with this device's offer in place of its last one, or without any. */
export function withRelayAccountOffer(
  value: unknown,
  ownerDeviceId: string,
  offer: Omit<RelayOffer, 'updatedAt'> | null | undefined,
  updatedAt: number,
): { v: 1; offers: Record<string, RelayOffer> } {
  // The other offers pass through the parser on the way, so writing also clears out entries that
  // no longer hold.
  const others = parseRelayAccountOffers(value).filter((known) => known.ownerDeviceId !== ownerDeviceId)
  const offers = Object.fromEntries(others.map(({ ownerDeviceId: owner, ...stored }) => [owner, stored as RelayOffer]))
  // The offer is stored as it was given; its fields are checked when somebody reads the record.
  // Without an offer the device's last one simply stays out.
  if (offer) offers[ownerDeviceId] = { ...offer, updatedAt }
  return { v: 1, offers }
}

/**
 * Both maps are measured against the same `now`, so the result is the board at one moment. Expired
 * entries are missing from it, and writing it back removes them for good.
 */
export function parseRelayAccountJoinBoard(value: unknown, now: number): RelayAccountJoinBoard {
  const record = asRecord(value)
  if (record?.v !== 1) return { requests: {}, invites: {} }
  return {
    requests: Object.fromEntries(readByDevice(record.requests, (entry, deviceId) => readRequest(entry, deviceId, now))),
    invites: Object.fromEntries(readByDevice(record.invites, (entry) => readInvite(entry, now))),
  }
}

/**
 * Adds the version without which `parseRelayAccountJoinBoard` would read the record as empty.
 */
export const serializeRelayAccountJoinBoard = ({ requests, invites }: RelayAccountJoinBoard) => ({
  v: 1,
  requests,
  invites,
})

/**
 * The device id comes from the key of the map; one inside the entry is ignored.
 */
function readRequest(entry: UnknownRecord, deviceId: string, now: number): RelayAccountJoinRequest | null {
  const { requestId, deviceName, platform, relayId, ownerDeviceId, publicKey, createdAt } = entry
  if (!isUuid(requestId) || !isName(deviceName, 128) || !isName(platform, 32) || !isUuid(relayId)) return null
  if (typeof ownerDeviceId !== 'string' || !DEVICE.test(ownerDeviceId) || !isRelayPublicKey(publicKey)) return null
  // A request made at 400,000 still counts at 999,999 and is gone at 1,000,000, as its 600,000 ms
  // are then used up.
  if (!isTime(createdAt) || createdAt + RELAY_ACCOUNT_JOIN_TTL_MS <= now) return null
  return { requestId, deviceId, deviceName, platform, relayId, ownerDeviceId, publicKey, createdAt }
}

function readInvite(entry: UnknownRecord, now: number): RelayAccountInvite | null {
  const { requestId, relayId, expiresAt, error, pending, link } = entry
  if (!isUuid(requestId) || !isUuid(relayId) || !isTime(expiresAt) || expiresAt <= now) return null
  const invite = { requestId, relayId, expiresAt }
  // The order of these checks decides between states. An error wins over everything, and `pending`
  // counts only without a link, so an invite that kept its `pending` after the answer is read as
  // answered.
  if (error === 'RELAY_UNAVAILABLE') return { ...invite, error }
  if (pending === true && link === undefined) return { ...invite, pending }
  return typeof link === 'string' && parseRelayJoinLink(link) ? { ...invite, link } : null
}
