/*
 * Decides whether a host's signed delegation holds and which devices it concerns. Checking goes in
 * two stages: delegationPolicyValid judges shape, times and how the parts fit together, then
 * verifyMobileSkeinDelegation checks the certificates against the network's root key and the
 * host's signature over delegationPayload. A guest's unsigned request passes through similar rules
 * without the signatures. The functions that compare delegations, pick a serving device's
 * certificate or decide visibility check no signature, so they presume a delegation that has
 * already been verified.
 */
import { isRecord } from '../is-record.ts'
import { MAX_DELEGATION_LIFETIME_MS, SKEIN_LABELS } from '../skein.ts'
import {
  certificatePolicyValid,
  isIdentifier,
  isPublicKey,
  isTime,
  MAX_CLOCK_AHEAD_MS,
  type SkeinCertificate,
} from './certificates.ts'
import type { SkeinEngineIdentity } from './engine/engine-types.ts'
import { isSignedBy, verifyMobileSkeinCertificate } from './signatures.ts'

const MAX_EXECUTORS = 32

export type SkeinDelegationKind = 'shared-task' | 'provider-share'
/** The member for whom a guest acts. */
export interface SkeinDelegationScope {
  memberId: string
  guestSubject: string
  memberVersion: number
}
/** Another device of the host's account that may serve the share. */
export interface SkeinDelegationExecutor {
  generation: string
  certificate: SkeinCertificate
  /**
   * Lies after the delegation's issue and no later than the end of the delegation or of this
   * executor's certificate.
   */
  expiresAt: number
}
/**
 * The guest is named by both public keys besides its device id, so the same id with new keys is
 * another guest.
 */
interface DelegatedResource {
  id: string
  kind: SkeinDelegationKind
  networkId: string
  hostDeviceId: string
  resourceId: string
  guestDeviceId: string
  guestSigningKey: string
  guestTransportKey: string
}
/** A host's word that a guest's device may reach one of its tasks or shares. */
export interface SkeinDelegation extends DelegatedResource {
  v: number
  issuedAt: number
  expiresAt: number
  issuerCertificate: SkeinCertificate
  /**
   * Optional here, but required in a request and wherever executors are listed.
   */
  scope?: SkeinDelegationScope
  executors?: SkeinDelegationExecutor[]
  signature: string
}
/** What a guest asks for; nobody has signed it. */
export interface SkeinDelegationRequest extends DelegatedResource {
  scope: SkeinDelegationScope
  requestedAt: number
  expiresAt: number
}

const isKind = (kind: unknown): kind is SkeinDelegationKind => kind === 'shared-task' || kind === 'provider-share'

export function delegationScopeValid(scope: unknown): scope is SkeinDelegationScope {
  // Exactly three fields: delegationPayload signs just these, so a further one would travel
  // unsigned.
  if (!isRecord(scope) || Object.keys(scope).length !== 3) return false
  const { memberId, guestSubject, memberVersion } = scope
  return isIdentifier(memberId) && isIdentifier(guestSubject) && isTime(memberVersion) && memberVersion >= 1
}

const namesGuest = ({ resourceId, guestDeviceId, guestSigningKey, guestTransportKey }: Record<string, unknown>) =>
  isIdentifier(resourceId) &&
  isIdentifier(guestDeviceId) &&
  isPublicKey(guestSigningKey) &&
  isPublicKey(guestTransportKey)

/** A time span that has begun, has not ended, and is not longer than a delegation may last. */
const isRunning = (from: unknown, until: unknown, at: number) =>
  isTime(from) &&
  isTime(until) &&
  from <= at + MAX_CLOCK_AHEAD_MS &&
  until > at &&
  until > from &&
  until - from <= MAX_DELEGATION_LIFETIME_MS

export function delegationPolicyValid(delegation: unknown, at = Date.now()): delegation is SkeinDelegation {
  if (!isRecord(delegation) || delegation.v !== 2) return false
  const { id, kind, scope, executors, networkId, hostDeviceId, issuedAt, expiresAt, issuerCertificate } = delegation
  if (!isIdentifier(id) || !isKind(kind) || !namesGuest(delegation)) return false
  if (scope !== undefined && !delegationScopeValid(scope)) return false
  // The start may lie ahead by MAX_CLOCK_AHEAD_MS, for clocks that differ, but the end gets no
  // such allowance: a delegation that expires exactly at this moment is over.
  if (!isRunning(issuedAt, expiresAt, at) || typeof delegation.signature !== 'string') return false
  if (!certificatePolicyValid(issuerCertificate, at)) return false
  // Ties the issuer to the host named: a device cannot issue a delegation in the name of another
  // device or for another network.
  if (issuerCertificate.networkId !== networkId || issuerCertificate.deviceId !== hostDeviceId) return false
  // Comes last because executorsValid compares against the times, network and issuer checked
  // above.
  return executors === undefined || executorsValid(executors, delegation as unknown as SkeinDelegation)
}

function executorsValid(executors: unknown, delegation: SkeinDelegation): boolean {
  const { kind, scope, issuedAt, expiresAt, networkId, hostDeviceId, issuerCertificate } = delegation
  // Executors belong to a scoped provider share alone. An empty list passes, as does none.
  if (kind !== 'provider-share' || !scope || !Array.isArray(executors) || executors.length > MAX_EXECUTORS) return false
  const devices = new Set<string>()
  for (const executor of executors) {
    if (!isRecord(executor)) return false
    const { generation, certificate, expiresAt: until } = executor
    // Judged at the time of issue and not now, so an executor's certificate that runs out later
    // does not void the delegation for the host and the others. Each executor's own end is looked
    // at when it is to serve.
    if (!isIdentifier(generation) || !certificatePolicyValid(certificate, issuedAt)) return false
    if (certificate.networkId !== networkId || certificate.subject !== issuerCertificate.subject) return false
    if (certificate.deviceId === hostDeviceId) return false
    // For a delegation issued at 1,000 and ending at 5,000, with a certificate ending at 4,000, an
    // end of 4,000 is accepted and 4,500 refused.
    if (!isTime(until) || until <= issuedAt || until > expiresAt || until > certificate.expiresAt) return false
    devices.add(certificate.deviceId)
  }
  // Two entries for one device leave the set smaller than the list and fail, so a lookup by device
  // id has at most one candidate.
  return devices.size === executors.length
}

/** The host's signature never enters the text. */
export function delegationPayload(delegation: SkeinDelegation): string {
  // Signer and verifier must build the same text, so the order of the list is fixed. The
  // certificates go in as objects, and JSON.stringify keeps their property order: rebuilding one
  // with its fields in another order breaks the signature. An absent scope or executor list adds
  // nothing, while an empty executor list adds an empty array, so those two texts differ.
  const { v, id, kind, networkId, hostDeviceId, resourceId, guestDeviceId, guestSigningKey } = delegation
  const { guestTransportKey, issuedAt, expiresAt, issuerCertificate, scope, executors } = delegation
  return JSON.stringify([
    ...[SKEIN_LABELS.delegation, v, id, kind, networkId, hostDeviceId, resourceId],
    ...[guestDeviceId, guestSigningKey, guestTransportKey, issuedAt, expiresAt, issuerCertificate],
    ...(scope ? [[scope.memberId, scope.guestSubject, scope.memberVersion]] : []),
    ...(executors
      ? [executors.map(({ generation, certificate, expiresAt }) => [generation, certificate, expiresAt])]
      : []),
  ])
}

export function verifyMobileSkeinDelegation(
  rootPublicKey: string,
  delegation: unknown,
  at = Date.now(),
): delegation is SkeinDelegation {
  if (!delegationPolicyValid(delegation, at)) return false
  const { issuerCertificate, executors = [], issuedAt, signature } = delegation
  // The host's signature means something only because the root vouches for the issuer's key. The
  // certificates are checked at the same moments as in the policy: the issuer's now, the
  // executors' at the time of issue.
  return (
    verifyMobileSkeinCertificate(rootPublicKey, issuerCertificate, at) &&
    executors.every(({ certificate }) => verifyMobileSkeinCertificate(rootPublicKey, certificate, issuedAt)) &&
    isSignedBy(issuerCertificate.signingKey, delegationPayload(delegation), signature)
  )
}

/** By these every device of a network finds out whom to believe. */
export const skeinChecks = {
  verifyCertificate: verifyMobileSkeinCertificate,
  verifyDelegation: verifyMobileSkeinDelegation,
}

/** Whether a guest's request is well formed and asks the device of this certificate. */
export function delegationRequestPolicyValid(
  request: unknown,
  { deviceId, networkId }: SkeinCertificate,
  at = Date.now(),
): request is SkeinDelegationRequest {
  // Eleven is the eight fields of DelegatedResource plus scope, requestedAt and expiresAt. A
  // request with an extra field is refused, so the number has to change along with the interface.
  return (
    isRecord(request) &&
    Object.keys(request).length === 11 &&
    isIdentifier(request.id) &&
    isKind(request.kind) &&
    request.hostDeviceId === deviceId &&
    request.networkId === networkId &&
    namesGuest(request) &&
    delegationScopeValid(request.scope) &&
    isRunning(request.requestedAt, request.expiresAt, at)
  )
}

/**
 * Leaves out the times, the executors, the signature and all of the issuer's certificate but its
 * keys, so a renewal under the same id still matches. A new memberVersion or a new key does not.
 * The JSON list keeps neighbours apart: "ab", "c" and "a", "bc" give different texts.
 */
const principalOf = (delegation: SkeinDelegation) => {
  const { id, kind, networkId, resourceId, hostDeviceId, guestDeviceId, guestSigningKey } = delegation
  const { guestTransportKey, issuerCertificate, scope } = delegation
  return JSON.stringify([
    ...[id, kind, networkId, resourceId, hostDeviceId, guestDeviceId, guestSigningKey, guestTransportKey],
    ...[issuerCertificate.signingKey, issuerCertificate.transportKey],
    scope ? [scope.memberId, scope.guestSubject, scope.memberVersion] : null,
  ])
}
/** Whether both name one guest, one host and one resource; a renewed delegation does. */
export const delegationPrincipalMatches = (a: SkeinDelegation, b: SkeinDelegation): boolean =>
  principalOf(a) === principalOf(b)

/** The certificate by which the delegation lets a device serve the guest, if it does. */
export function delegationEndpointCertificate(
  { hostDeviceId, issuerCertificate, executors = [] }: SkeinDelegation,
  deviceId: string,
): SkeinCertificate | undefined {
  // The host is found before the executors and without a look at the clock; an executor is found
  // only until its own expiresAt, measured at the time of the call.
  if (deviceId === hostDeviceId) return issuerCertificate
  return executors.find(({ certificate, expiresAt }) => certificate.deviceId === deviceId && expiresAt > Date.now())
    ?.certificate
}

/** Whether a delegation concerns this device; a guest sees its own alone. */
export function delegationVisibleTo(
  delegation: SkeinDelegation,
  { deviceId, signingKey, transportKey }: SkeinEngineIdentity,
  ownDelegation?: SkeinDelegation,
): boolean {
  // Passing an own delegation marks the device as a guest: it sees the same grant, renewed or not,
  // and only if its id and both keys are those named.
  if (ownDelegation) {
    const { guestDeviceId, guestSigningKey, guestTransportKey } = delegation
    return (
      delegationPrincipalMatches(delegation, ownDelegation) &&
      guestDeviceId === deviceId &&
      guestSigningKey === signingKey &&
      guestTransportKey === transportKey
    )
  }
  const certificate = delegationEndpointCertificate(delegation, deviceId)
  // Both keys must agree, so a device that kept its id but changed its keys sees nothing. Without
  // a certificate the first comparison is already false, and the second is never reached.
  return certificate?.signingKey === signingKey && certificate.transportKey === transportKey
}
