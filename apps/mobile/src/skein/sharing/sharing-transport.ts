/*
 * Obtains a delegation, the signed right to reach a host's computer, by asking the sharing service
 * and polling until the host has answered. acquire returns the cached delegation while it is fresh
 * and otherwise starts one negotiation that concurrent callers share. Each answer passes through
 * inspect, which checks it against the scope and the host's certificate before anything in it is
 * used. After close the object can't be used again.
 */
import { isIdentifier, type SkeinCertificate } from 'tamber-shared/skein/certificates'
import type { SkeinSigner } from 'tamber-shared/skein/client/signed-client'
import type { SkeinDelegation } from 'tamber-shared/skein/delegations'
import { abortAfter } from '@/lib/abort'
import { sleep, systemClock } from '@/lib/clock'
import { CodedError } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import type { SkeinSharingClient } from './sharing-client'
import type { SkeinSharingRoute } from './sharing-records'

const ACQUIRE_MS = 15_000
/**
 * The waits add up to 7.75 seconds, which leaves the rest of the 15 for at most six requests.
 */
const POLL_DELAYS_MS = [250, 500, 1_000, 2_000, 4_000]
/** One that ends sooner is renewed instead of used. */
export const DELEGATION_MARGIN_MS = 60_000
const PATH = '/api/skein/sharing/transport'

export interface SharingTransportOptions {
  client: Pick<SkeinSharingClient, 'networkId' | 'rootPublicKey' | 'request'>
  /** The guest's own keys for this one membership. */
  applicant: SkeinSigner
  assertCurrent(): void
  verifyCertificate(rootPublicKey: string, certificate: unknown): certificate is SkeinCertificate
  verifyDelegation(rootPublicKey: string, delegation: unknown): delegation is SkeinDelegation
  scope: SkeinSharingRoute & { guestSubject: string }
}

/**
 * With 61 seconds left a delegation is still used; with exactly 60 it no longer is.
 */
const isFresh = ({ expiresAt }: SkeinDelegation) => expiresAt - Date.now() > DELEGATION_MARGIN_MS
const untrusted = () => new CodedError('UNTRUSTED_SKEIN_SHARING_TRANSPORT')

/** Asks the host's computer for the right to reach it, and keeps that right while it lasts. */
export class SkeinSharingTransport {
  private readonly options: SharingTransportOptions
  private isClosed = false
  private pending: Promise<SkeinDelegation> | null = null
  private cached: SkeinDelegation | null = null
  private limit: ReturnType<typeof abortAfter> | null = null

  constructor(options: SharingTransportOptions) {
    const { client, scope } = options
    // Answers are checked against the scope's network and root key, so a client of another network
    // could never give an acceptable one.
    if (scope.networkId !== client.networkId || scope.rootPublicKey !== client.rootPublicKey)
      throw new CodedError('SKEIN_SHARING_SCOPE_MISMATCH')
    this.options = options
  }

  private assertCurrent(): void {
    if (this.isClosed) throw new CodedError('SKEIN_SHARING_CLOSED')
    this.options.assertCurrent()
  }

  async acquire(): Promise<SkeinDelegation> {
    this.assertCurrent()
    if (this.cached && isFresh(this.cached)) return this.cached
    // Cleared on failure as well as success, so a failed negotiation isn't handed to later callers
    // and the next acquire tries again.
    this.pending ??= this.acquireAnew().finally(() => {
      this.pending = null
      this.limit = null
    })
    return this.pending
  }

  private async acquireAnew(): Promise<SkeinDelegation> {
    const limit = abortAfter(ACQUIRE_MS)
    this.limit = limit
    try {
      const delegation = await this.negotiate(limit.signal)
      // A close during the negotiation has emptied the cache; without this check the late result
      // would fill it again.
      this.assertCurrent()
      this.cached = delegation
      return delegation
    } finally {
      limit.done()
    }
  }

  private async negotiate(signal: AbortSignal): Promise<SkeinDelegation> {
    const { client, applicant, scope } = this.options
    const { kind, resourceId, memberId } = scope
    const { signingKey, transportKey } = applicant.identity
    // Never returns false: a closed transport or a changed account shows as an exception with its
    // own code.
    const isCurrent = () => {
      this.assertCurrent()
      return true
    }
    const ask = async (path: string, body: object) =>
      this.inspect(await client.request(path, { method: 'POST', body, applicant, signal, isCurrent }))

    let answer = await ask(PATH, { kind, resourceId, memberId, signingKey, transportKey })
    // The first answer fixes the request's id, and a status answer with any other id ends the
    // negotiation.
    const { id } = answer
    // The answer is looked at before each wait, so a right granted at once costs no delay. The
    // answer to the fifth poll is looked at after the loop.
    for (const delay of POLL_DELAYS_MS) {
      if (answer.delegation) return answer.delegation
      await sleep(delay, systemClock, signal)
      // A wait cut short by the deadline must end here and not lead to another request.
      if (signal.aborted) throw new CodedError('SKEIN_SHARING_ABORTED')
      this.assertCurrent()
      answer = await ask(`${PATH}/status`, { id, signingKey, transportKey })
      if (answer.id !== id) throw new CodedError('SKEIN_SHARING_REQUEST_CHANGED')
    }
    if (answer.delegation) return answer.delegation
    throw new CodedError('SKEIN_SHARING_HOST_UNAVAILABLE')
  }

  /** What the service says, as far as the host's own signature bears it out. */
  inspect(value: unknown): { id: string; delegation?: SkeinDelegation } {
    this.assertCurrent()
    const { scope, verifyCertificate } = this.options
    const { id, status, rootPublicKey, networkId, certificate, delegation } = asRecord(value) ?? {}
    // The order matters: the certificate's fields are read only after verifyCertificate has
    // accepted it.
    const isOfHost =
      isIdentifier(id) &&
      rootPublicKey === scope.rootPublicKey &&
      networkId === scope.networkId &&
      verifyCertificate(scope.rootPublicKey, certificate) &&
      certificate.networkId === scope.networkId &&
      certificate.deviceId === scope.hostDeviceId
    if (!isOfHost) throw untrusted()
    if (status === 'pending' && delegation === undefined) return { id }
    // A 'pending' answer that carries a delegation ends up here too and is refused.
    if (status !== 'ready' || !this.isMine(delegation, id, certificate)) throw untrusted()
    // A valid right with, say, 30 seconds left is reported like a pending one, so negotiate keeps
    // polling for a renewed one.
    return isFresh(delegation) ? { id, delegation } : { id }
  }

  private isMine(delegation: unknown, id: string, { signature }: SkeinCertificate): delegation is SkeinDelegation {
    // A genuine signature isn't enough. The delegation must also belong to this request, come from
    // the certificate in the same answer, and name this guest's keys, task and membership; one
    // issued to another guest is refused.
    const { scope, applicant, verifyDelegation } = this.options
    const { deviceId, signingKey, transportKey } = applicant.identity
    return (
      verifyDelegation(scope.rootPublicKey, delegation) &&
      delegation.id === id &&
      delegation.kind === scope.kind &&
      delegation.networkId === scope.networkId &&
      delegation.resourceId === scope.resourceId &&
      delegation.hostDeviceId === scope.hostDeviceId &&
      delegation.issuerCertificate.signature === signature &&
      delegation.guestDeviceId === deviceId &&
      delegation.guestSigningKey === signingKey &&
      delegation.guestTransportKey === transportKey &&
      delegation.scope?.memberId === scope.memberId &&
      delegation.scope.guestSubject === scope.guestSubject
    )
  }

  close(): void {
    // Set first, so that a negotiation still running fails at its next assertCurrent, whatever
    // ending its limit does.
    this.isClosed = true
    this.cached = null
    this.limit?.end()
  }
}
