/*
 * Takes a phone from a relay's address to a certificate it may accept. The relay id from the info
 * request goes into the proof, the proof and public key go into the pair request, and the ticket
 * that comes back is polled until the owner decides. The certificate in the approval is still
 * unverified and has to pass `acceptRelayDeviceCert` with the same relay id, device id and key.
 * Nothing is kept between these calls, so the caller carries the values along. Refusals are thrown
 * as `RelayJoinError`, whose code tells them apart.
 */
import { encodeBase64Url } from 'tamber-shared/base64url'
import {
  computeRelayPairProof,
  createRelaySigningKey,
  encodeText,
  type RelayAuthCrypto,
  type RelayDeviceCert,
  type RelayPairIdentity,
  type RelaySigningKey,
  verifyRelayDeviceCert,
} from 'tamber-shared/own-relay/relay-certificates'
import type { RelayJoinLink } from 'tamber-shared/own-relay/relay-join-link'
import { RELAY_ACCOUNT_LABEL } from 'tamber-shared/relay-auth'
import { type Clock, sleep, systemClock } from '@/lib/clock'
import { asRecord } from '@/lib/read-record'
import { RelayJoinError } from './relay-join-error'
import { type RelayFetch, type RelayReply, requestRelay } from './relay-requests'

export const RELAY_SIGNATURES_FEATURE = 'device-signatures-v1'
const PAIRING_FEATURE = 'pairing-v1'
const MAX_DEVICE_NAME = 64
const APPROVAL_MS = 600_000
const POLL_PAUSE_MS = 2_000
/**
 * Counts losses in a row: the fifth one ends the wait.
 */
const MAX_UNREACHABLE_POLLS = 5

export interface RelayInfo {
  relayId: string
  name: string
  protocolVersion: 1
  relayVersion: string
}
export interface RelayPairFields {
  deviceId: string
  deviceName: string
  platform: string
  appVersion: string
  accountUserId: string
  publicKey: string
  proof: string
}
export interface RelayPairTicket {
  requestId: string
  pollToken: string
  /** Shown here and on the owner's computer: both people see the same request. */
  verifyCode: string
}
export interface RelayApproval {
  credential: string
  deviceId: string
  /** Unchecked. */
  cert: unknown
}

const isText = (value: unknown): value is string => typeof value === 'string'

/** Tells a relay from any other server that answers at this address. */
export async function fetchRelayInfo(fetch: RelayFetch, baseUrl: string, signal?: AbortSignal): Promise<RelayInfo> {
  const { ok, body } = await requestRelay(fetch, baseUrl, '/relay/info', { method: 'GET', signal })
  const { relayId, name, protocolVersion, features, relayVersion } = body
  // Comes before the version check, so a server that is no relay is not reported as an
  // incompatible one.
  if (!ok || !isText(relayId) || !isText(name)) throw new RelayJoinError('NOT_A_RELAY', 'address is not a Zephyn relay')
  const offered = Array.isArray(features) ? features : []
  // Both features are required; a `features` value that is no array counts as offering none.
  if (protocolVersion !== 1 || !offered.includes(PAIRING_FEATURE) || !offered.includes(RELAY_SIGNATURES_FEATURE))
    throw new RelayJoinError('INCOMPATIBLE', 'relay protocol is not supported')
  return { relayId, name, protocolVersion, relayVersion: isText(relayVersion) ? relayVersion : '' }
}

/**
 * Binds the new key to this relay and device through the link's secret. A different relay id,
 * device id or key needs a new proof; pass `key` to keep one that already exists.
 */
export function createRelayJoinIdentity(
  crypto: RelayAuthCrypto,
  { pairSecret }: Pick<RelayJoinLink, 'pairSecret'>,
  relayId: string,
  deviceId: string,
  key: RelaySigningKey = createRelaySigningKey(crypto),
): RelaySigningKey & { proof: string } {
  const { seed, publicKey } = key
  return { seed, publicKey, proof: computeRelayPairProof(crypto, pairSecret, { relayId, deviceId, publicKey }) }
}

export async function submitRelayPairRequest(
  fetch: RelayFetch,
  link: RelayJoinLink,
  fields: RelayPairFields,
  signal?: AbortSignal,
): Promise<RelayPairTicket> {
  const { baseUrl, code } = link
  // Fails before anything is sent: a link may come without a code, and this request cannot do
  // without it.
  if (!code) throw new RelayJoinError('INCOMPATIBLE', 'this link only supports Skein pairing')
  const { status, ok, body } = await requestRelay(fetch, baseUrl, '/relay/pair', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ code, ...fields, deviceName: fields.deviceName.slice(0, MAX_DEVICE_NAME) }),
    signal,
  })
  // The ticket is taken only whole. A successful answer with one field missing falls through to
  // FAILED below.
  const { requestId, pollToken, verifyCode } = body
  if (ok && isText(requestId) && isText(pollToken) && isText(verifyCode)) return { requestId, pollToken, verifyCode }
  // Must come before the status checks: this refusal can arrive as a 403 too, and would otherwise
  // be reported as a bad code.
  if (asRecord(body.error)?.code === 'ACCOUNT_MISMATCH')
    throw new RelayJoinError('ACCOUNT_MISMATCH', 'relay belongs to another account')
  if (status === 429) throw new RelayJoinError('RATE_LIMITED', 'too many attempts')
  if (status === 403) throw new RelayJoinError('CODE_INVALID', 'join code is invalid or expired')
  throw new RelayJoinError('FAILED', `pairing request failed (${status})`)
}

export interface RelayApprovalOptions {
  deadlineMs?: number
  signal?: AbortSignal
  clock?: Clock
}

/** Waits until the owner decides. The relay holds each question for a while, so that the answer comes at once. */
export async function waitForRelayApproval(
  fetch: RelayFetch,
  { baseUrl }: Pick<RelayJoinLink, 'baseUrl'>,
  { requestId, pollToken }: Pick<RelayPairTicket, 'requestId' | 'pollToken'>,
  { deadlineMs = APPROVAL_MS, signal, clock = systemClock }: RelayApprovalOptions = {},
): Promise<RelayApproval> {
  // The deadline is looked at before each poll, not during one, so a request already under way may
  // still bring the approval a little late.
  const deadline = clock.now() + deadlineMs
  const path = `/relay/pair/${encodeURIComponent(requestId)}?wait=20`
  const headers = { 'X-Zephyn-Relay-Poll-Token': pollToken }
  let unreachable = 0
  while (clock.now() < deadline) {
    // The pause below does not listen to the signal, so a cancellation during it is noticed here,
    // up to 2 s later.
    if (signal?.aborted) throw new RelayJoinError('CANCELLED', 'cancelled')
    // Measured on the monotonic clock, so a change of the wall clock cannot distort how long the
    // relay held the question.
    const askedAt = clock.monotonic()
    let reply: RelayReply | null = null
    try {
      reply = await requestRelay(fetch, baseUrl, path, { method: 'GET', headers, signal })
      unreachable = 0
    } catch (error) {
      // CANCELLED goes straight to the caller; UNREACHABLE is swallowed four times in a row. The
      // reply then stays null and the loop pauses.
      if ((error as RelayJoinError).code !== 'UNREACHABLE' || ++unreachable >= MAX_UNREACHABLE_POLLS) throw error
    }
    // Outside the try, so a rejection or an expired request ends the wait at once instead of being
    // weighed as a network failure.
    const approval = reply && readApproval(reply)
    if (approval) return approval
    // A relay that does not hold the question would be asked without end.
    if (!reply || clock.monotonic() - askedAt < POLL_PAUSE_MS) await sleep(POLL_PAUSE_MS, clock)
  }
  throw new RelayJoinError('EXPIRED', 'timed out waiting for approval')
}

/** Null while the owner has not decided. */
function readApproval({ status, body }: RelayReply): RelayApproval | null {
  const { credential, deviceId, cert } = body
  // The state in the body decides; the HTTP status is used only in the message of the last error.
  if (body.status === 'pending') return null
  if (body.status === 'approved' && isText(credential) && isText(deviceId)) return { credential, deviceId, cert }
  if (body.status === 'rejected') throw new RelayJoinError('REJECTED', 'the owner rejected this device')
  if (body.status === 'expired') throw new RelayJoinError('EXPIRED', 'the request expired')
  throw new RelayJoinError('FAILED', `unexpected pairing state (${status})`)
}

/** The relay hands over what the owner signed: a certificate for another key would let it speak for this phone. */
export function acceptRelayDeviceCert(
  crypto: RelayAuthCrypto,
  { ownerPublicKey }: Pick<RelayJoinLink, 'ownerPublicKey'>,
  { relayId, deviceId, publicKey, cert }: RelayPairIdentity & { cert: unknown },
): RelayDeviceCert {
  const checked = verifyRelayDeviceCert(crypto, ownerPublicKey, relayId, cert)
  // A valid signature is not enough: the certificate must name this device, this key and the
  // member role. A null result of the check fails the first comparison and ends in OWNER_MISMATCH.
  if (checked?.deviceId === deviceId && checked.publicKey === publicKey && checked.role === 'member') return checked
  throw new RelayJoinError('OWNER_MISMATCH', 'the relay returned a certificate the owner did not issue')
}

const labelled = (crypto: RelayAuthCrypto, label: string, value: string) =>
  crypto.sha256(encodeText(crypto, `${label}:${value}`))

/**
 * Keeps 22 base64url characters of the hash, 132 bits. The link's tag is compared as text, so
 * changing the label or the length would make existing links look foreign.
 */
export const relayAccountTag = (crypto: RelayAuthCrypto, accountId: string): string =>
  encodeBase64Url(labelled(crypto, RELAY_ACCOUNT_LABEL, accountId)).slice(0, 22)

export function isRelayLinkForOtherAccount(crypto: RelayAuthCrypto, link: RelayJoinLink, accountId: string): boolean {
  const { tenantCode, ownerAccountTag } = link
  // True only when the link carries both fields and the tag differs. A link without them gives
  // false, which means "not known to be foreign" rather than "belongs to this account".
  return !!tenantCode && !!ownerAccountTag && ownerAccountTag !== relayAccountTag(crypto, accountId)
}
