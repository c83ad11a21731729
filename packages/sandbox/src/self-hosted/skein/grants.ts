/*
 * Keeps what guests ask for and the delegations that hosts sign in reply. A guest's application
 * stores a request, the host sees it among the requests to it until it expires, and the signed
 * delegation is checked against that request before it is kept beside it. Rows live in one table,
 * with a parsed copy in memory that each write drops. A delegation counts while its term runs and
 * the guest's membership in the shared task stands, and both are looked at anew on each use.
 */
import { randomUUID } from 'node:crypto'
import type { Clock } from 'tamber-shared/clock'
import { guestRequestPath } from 'tamber-shared/skein'
import { isPublicKey } from 'tamber-shared/skein/certificates'
import { guestRelayId } from 'tamber-shared/skein/client/scoped-frames'
import {
  type SkeinDelegation,
  type SkeinDelegationRequest,
  verifyMobileSkeinDelegation,
} from 'tamber-shared/skein/delegations'
import type { SharedTasks } from '../../cloud/sharing/shared-tasks.ts'
import { invalidParams, notFound, Refusal } from '../../server/reply.ts'
import type { State } from '../../state.ts'
import type { SkeinNetworkMembers } from './network.ts'
import { type CheckProof, readAuthorization, type SignedRequest, unsigned } from './signed-requests.ts'

/**
 * A request is shown to its host for one minute; applying again gives it a new term.
 */
const REQUEST_MS = 60_000
/** One that ends sooner is signed anew when its guest comes again. */
const RENEW_BEFORE_END_MS = 3_600_000
/**
 * Request and delegation are kept as JSON text, one row for each request id.
 */
const MIGRATIONS = ['CREATE TABLE skein_grants (id TEXT PRIMARY KEY, request TEXT NOT NULL, delegation TEXT) STRICT']

interface Grant {
  request: SkeinDelegationRequest
  /** Absent until the host's computer has signed. */
  delegation: SkeinDelegation | null
}
interface Applicant {
  deviceId: string
  signingKey: string
  transportKey: string
}

/** The rights of guests to reach a computer: asked for here, given by the computer alone. */
export function createGrants(
  state: State,
  clock: Clock,
  network: SkeinNetworkMembers,
  sharedTasks: Pick<SharedTasks, 'membership'>,
  isProven: CheckProof,
) {
  state.migrate('skein_grants', MIGRATIONS)
  const listeners = new Set<() => void>()
  const tell = () => {
    for (const listener of listeners) listener()
  }
  /** Every datagram of a guest asks for its right. */
  let known: Grant[] | null = null
  const all = (): Grant[] => {
    // The table is read and parsed once, then served from memory until the next write. Expiry and
    // membership are not part of this copy, so they can't go stale with it.
    known ??= state
      .all<{ request: string; delegation: string | null }>('SELECT * FROM skein_grants')
      .map(({ request, delegation }) => ({
        request: JSON.parse(request),
        delegation: delegation && JSON.parse(delegation),
      }))
    return known
  }
  const write = (sql: string, ...values: (string | null)[]) => {
    // Without this, the next reader would still see the rows as they were before the write.
    known = null
    state.run(sql, ...values)
  }
  const keep = ({ request, delegation }: Grant) => {
    // A missing delegation stays null, so the column holds NULL instead of the JSON text "null".
    const signed = delegation && JSON.stringify(delegation)
    write('INSERT OR REPLACE INTO skein_grants VALUES (?, ?, ?)', request.id, JSON.stringify(request), signed)
    tell()
  }

  // The membership has to be the very one the request was made under: if the guest now has another
  // member id for the same task, the old right does not count.
  const isMember = ({ resourceId, scope: { memberId, guestSubject } }: SkeinDelegationRequest) =>
    sharedTasks.membership(guestSubject, resourceId)?.memberId === memberId
  /** What still stands: the right ends with the membership, whatever the host has signed. */
  const valid = () =>
    all().flatMap(({ request, delegation }) =>
      delegation && delegation.expiresAt > clock.now() && isMember(request) ? [delegation] : [],
    )
  const find = (guestId: string) => valid().find((delegation) => guestRelayId(delegation) === guestId)
  // Stricter than valid: more than an hour must be left, and the host must still have the
  // certificate that the delegation was issued under. With 59 minutes left a delegation still
  // works but is no longer fresh, and a new certificate for the host makes its older delegations
  // stale at once.
  const isFresh = ({ expiresAt, issuerCertificate, hostDeviceId }: SkeinDelegation) =>
    expiresAt > clock.now() + RENEW_BEFORE_END_MS &&
    issuerCertificate.signature === network.certificateOf(hostDeviceId)?.signature

  function answer({ request, delegation }: Grant) {
    const { networkId, rootPublicKey } = network
    const certificate = network.certificateOf(request.hostDeviceId)
    // A stale delegation is reported as pending even while it is still accepted, so that its guest
    // waits for the new one.
    const isReady = delegation && isFresh(delegation)
    const known = { id: request.id, rootPublicKey, networkId, certificate }
    return isReady ? { ...known, status: 'ready', delegation } : { ...known, status: 'pending' }
  }

  return {
    /** Called after each change of what hosts and guests may do. */
    onChange: (listener: () => void) => void listeners.add(listener),
    tell,
    find,

    /** The same guest keeps the same right: its connections outlive the renewal. */
    apply(guestSubject: string, applicant: Applicant, body: Record<string, unknown>) {
      const { kind, resourceId, memberId } = body
      const membership = sharedTasks.membership(guestSubject, String(resourceId))
      // A wrong kind, no membership and somebody else's member id get the same answer.
      if (kind !== 'shared-task' || !membership || membership.memberId !== memberId)
        throw notFound('This shared task is not known')
      if (!isPublicKey(applicant.transportKey)) throw invalidParams('A transport key is needed')
      // The earlier requests of this device under this membership; at most the one with both of
      // its present keys is kept.
      const ofDevice = all().filter(
        ({ request }) => request.scope.memberId === memberId && request.guestDeviceId === applicant.deviceId,
      )
      const same = ofDevice.find(
        ({ request }) =>
          request.guestSigningKey === applicant.signingKey && request.guestTransportKey === applicant.transportKey,
      )
      // The host's answers would go to whichever of a device's keys it finds first.
      for (const { request } of ofDevice)
        if (request !== same?.request) write('DELETE FROM skein_grants WHERE id = ?', request.id)
      // With a fresh delegation no new request is stored and the listeners are not called.
      if (same?.delegation && isFresh(same.delegation)) return answer(same)
      const requestedAt = clock.now()
      // A renewal takes over the id of the earlier request, so the row is replaced and the guest's
      // relay id can stay the same. The host comes from the membership, not from what the guest
      // sent.
      const request: SkeinDelegationRequest = {
        ...{ id: same?.request.id ?? randomUUID(), kind, resourceId: String(resourceId) },
        ...{ hostDeviceId: membership.hostDeviceId, networkId: network.networkId },
        guestDeviceId: applicant.deviceId,
        guestSigningKey: applicant.signingKey,
        guestTransportKey: applicant.transportKey,
        scope: { memberId: membership.memberId, guestSubject, memberVersion: 1 },
        ...{ requestedAt, expiresAt: requestedAt + REQUEST_MS },
      }
      // The old delegation stays in place while the host has yet to sign. A guest with 30 minutes
      // left is told "pending", but its requests are still identified by the old one.
      const grant = { request, delegation: same?.delegation ?? null }
      keep(grant)
      return answer(grant)
    },
    status(guestSubject: string, { signingKey }: Applicant, id: unknown) {
      const grant = all().find(({ request }) => request.id === id)
      // The subject alone is not enough: the request must also have been made with the signing key
      // that asks now.
      const isTheirs =
        grant?.request.scope.guestSubject === guestSubject && grant.request.guestSigningKey === signingKey
      // Somebody else's request looks the same as one that does not exist.
      if (!grant || !isTheirs || !isMember(grant.request)) throw notFound('This request is not known')
      return answer(grant)
    },
    /** The computer has agreed. */
    accept(hostDeviceId: string, delegation: Record<string, unknown>): void {
      const grant = all().find(({ request }) => request.id === delegation.id)
      // A host can answer only requests that were addressed to it.
      if (!grant || grant.request.hostDeviceId !== hostDeviceId) throw notFound('Nobody asked for this')
      // Two separate checks: the delegation must verify against the network's root key, and it
      // must grant exactly what the stored request asked for.
      if (!verifyMobileSkeinDelegation(network.rootPublicKey, delegation) || !isAnswer(grant.request, delegation))
        throw new Refusal(403, 'DELEGATION_DENIED', 'This is not what was asked for')
      // Replaces the row and calls the listeners; the request stays as the guest made it.
      keep({ ...grant, delegation })
    },

    ofHost: (deviceId: string) => valid().filter(({ hostDeviceId }) => hostDeviceId === deviceId),
    requestsTo: (deviceId: string): SkeinDelegationRequest[] =>
      all().flatMap(({ request, delegation }) => {
        // A request that already has a delegation counts as open again once that is no longer
        // fresh, which is how renewals reach the host.
        const isOpen = request.hostDeviceId === deviceId && request.expiresAt > clock.now() && isMember(request)
        return isOpen && !(delegation && isFresh(delegation)) ? [request] : []
      }),

    /** Which guest sent a request; null when its right has ended or its key did not sign. */
    identify(request: SignedRequest): SkeinDelegation {
      const { networkId, delegationId, proof } = readAuthorization(request.headers.authorization, 'SkeinGuest')
      // A request for another network is not looked up at all. The prefix puts the id into the
      // form that find compares with.
      const delegation = networkId === network.networkId ? find(`guest:${delegationId}`) : undefined
      if (!delegation) throw unsigned()
      const { guestDeviceId: deviceId, guestSigningKey: signingKey, id } = delegation
      // The proof is checked against the path that guestRequestPath builds, not the one that
      // arrived, so both sides have to build it alike.
      const path = guestRequestPath(request.path, network.networkId, id)
      if (!isProven({ deviceId, signingKey }, { ...request, path }, proof)) throw unsigned()
      return delegation
    },
  }
}
export type Grants = ReturnType<typeof createGrants>

/**
 * Terms and ids are not compared here, only what is granted and to whom. The scopes are compared
 * as JSON text, so the order of their fields counts: the same values with guestSubject before
 * memberId would be refused.
 */
const isAnswer = (request: SkeinDelegationRequest, delegation: SkeinDelegation): boolean =>
  (
    [
      'kind',
      'networkId',
      'hostDeviceId',
      'resourceId',
      'guestDeviceId',
      'guestSigningKey',
      'guestTransportKey',
    ] as const
  ).every((field) => request[field] === delegation[field]) &&
  JSON.stringify(request.scope) === JSON.stringify(delegation.scope)
