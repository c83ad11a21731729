/*
 * Asks a relay's peer network to take this phone in, in two ways. Beside an ordinary pairing it
 * only files the request and returns a membership that is still pending. Where the network is the
 * sole way in, it polls until the owner decides and returns a membership with a checked
 * certificate. Both ways open an engine from the phone's seed, sign the request with it and
 * destroy it at the end, whatever happens. A guard runs between the steps and throws as soon as
 * the account has changed or the run was aborted.
 */
import { relayPairingVerifyCode } from 'tamber-shared/own-relay/verify-code'
import { verifyMobileSkeinCertificate } from 'tamber-shared/skein/signatures'
import { isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { mobileRelayAuthCrypto } from '@/device-link/client/self-hosted/relay-auth-crypto'
import { RelayJoinError } from '@/device-link/client/self-hosted/relay-join-error'
import { privateNetworkOf } from '@/device-link/own-relay/relay-records'
import { isPollToken, type MobileSkeinMembership } from '@/device-link/own-relay/skein-membership'
import { MobileSkeinEngine } from '@/device-link/skein/skein-engine'
import { getMobileSkeinPreferences } from '@/device-link/skein/skein-preferences'
import { type Clock, sleep, systemClock } from '@/lib/clock'
import { CodedError, errorCode } from '@/lib/coded-error'
import { asRecord, type UnknownRecord } from '@/lib/read-record'
import { type Joining, openEngine, postSkein, signJoinRequest } from './skein-join-request'

const POLL_MS = 2_000
/**
 * Ten minutes. With 2 seconds of sleep before each question that is about 300 questions at most,
 * fewer when the answers are slow.
 */
const APPROVAL_MS = 600_000
const UNNAMED_DEVICE = 'Zephyn'

interface Pairing extends Joining {
  relayId: string
  signingKey: string
}

/**
 * Beside the pairing with the relay, asks its peer network to take this phone in. A network that doesn't answer leaves the
 * relay as it is, unless the user allows encrypted connections only.
 */
export async function prepareMobileSkeinPairing(
  pairing: Pairing,
): Promise<{ skein?: MobileSkeinMembership; withoutNetwork?: boolean }> {
  try {
    // For a link without a network code this gives an undefined skein and no withoutNetwork, so
    // the screen doesn't report a missing network that was never promised.
    return { skein: await askNetwork(pairing) }
  } catch (error) {
    const { enabled, onlyEncrypted } = getMobileSkeinPreferences()
    // A changed account or a cancelled run ends the whole pairing. Other failures do so only if
    // the user has both switches on; otherwise the pairing goes on without the network.
    const isOver = ['SKEIN_OWNER_CHANGED', 'SKEIN_PAIRING_CANCELLED'].includes(errorCode(error) ?? '')
    if (isOver || (enabled && onlyEncrypted)) throw error
    return { withoutNetwork: true }
  }
}

async function askNetwork(pairing: Pairing): Promise<MobileSkeinMembership | undefined> {
  const { owner, link, relayId, signingKey, signal } = pairing
  if (!link.skeinCode || !MobileSkeinEngine.available()) return
  const guard = () => {
    if (!isMobileAuthOwnerCurrent(owner)) throw new CodedError('SKEIN_OWNER_CHANGED')
    if (signal.aborted) throw new CodedError('SKEIN_PAIRING_CANCELLED')
  }
  guard()
  const engine = await openEngine(pairing, relayId, guard)
  try {
    // The engine derives its key from the same seed as the pairing. If the two differed, the
    // network would know this phone by another key than the relay does.
    if (engine.identity.signingKey !== signingKey) throw new CodedError('SKEIN_IDENTITY_MISMATCH')
    const networkId = privateNetworkOf(relayId)
    const request = await signJoinRequest(engine, pairing, networkId, '')
    guard()
    // A failed request becomes null so that the guard speaks first: a cancelled one is then
    // reported as cancelled, not as a failed pairing.
    const reply = await postSkein(link.baseUrl, '/join', request, signal).catch(() => null)
    guard()
    const { requestId, pollToken } = reply?.value ?? {}
    // The answer must repeat the id of this request; a success status alone isn't enough.
    const isAccepted = reply && reply.status >= 200 && reply.status < 300 && requestId === request.requestId
    if (!isAccepted || !isPollToken(pollToken)) throw new CodedError('SKEIN_PAIRING_FAILED')
    // Nobody has approved yet. The id and the token are what a later question about the decision
    // needs.
    const pending = { requestId: request.requestId, pollToken }
    return { version: 2, networkId, rootPublicKey: link.ownerPublicKey, pending }
  } finally {
    await engine.destroy()
  }
}

interface NetworkJoin extends Joining {
  /** The owner has been asked; both people compare these digits. */
  onWaiting: (verifyCode: string) => void
  /**
   * Drives both the sleep and the deadline, so the two can't run on different times.
   */
  clock?: Clock
}

/** Becomes a member of a relay that is reached through its peer network alone. */
export async function joinMobileSkeinNetwork(joining: NetworkJoin): Promise<MobileSkeinMembership> {
  const { owner, link, signal, onWaiting, clock = systemClock } = joining
  // The relay's id gives the network's id and the code goes into the signed request, so neither
  // can be missing.
  if (!link.relayId || !link.skeinCode) throw new RelayJoinError('INCOMPATIBLE', 'not an Skein link')
  if (!MobileSkeinEngine.available()) throw new RelayJoinError('INCOMPATIBLE', 'Skein is unavailable in this build')
  const guard = () => {
    if (!isMobileAuthOwnerCurrent(owner)) throw new CodedError('SKEIN_OWNER_CHANGED')
    if (signal.aborted) throw new RelayJoinError('CANCELLED', 'cancelled')
  }
  guard()
  const networkId = privateNetworkOf(link.relayId)
  const engine = await openEngine(joining, link.relayId, guard)
  try {
    const request = await signJoinRequest(engine, joining, networkId, UNNAMED_DEVICE)
    guard()
    const reply = await postSkein(link.baseUrl, '/join', request, signal).catch(() => null)
    guard()
    // Throws unless the relay has taken the request, so the digits appear only when there is
    // something for the owner to approve.
    const pollToken = readTicket(reply)
    onWaiting(relayPairingVerifyCode(mobileRelayAuthCrypto, request.pairingProof))
    const { requestId } = request
    const deadline = clock.now() + APPROVAL_MS
    for (;;) {
      await sleep(POLL_MS, clock, signal)
      guard()
      const question = { networkId, requestId, pollToken }
      // A question that gets no answer doesn't end the wait. Null, or a status such as 500, leaves
      // no decision and the loop asks again; only 403 ends it at once.
      const answer = await postSkein(link.baseUrl, '/join/status', question, signal).catch(() => null)
      guard()
      if (answer?.status === 403) throw new RelayJoinError('EXPIRED', 'request expired')
      const decision = answer?.status === 200 ? answer.value : null
      if (decision?.status === 'rejected') throw new RelayJoinError('REJECTED', 'owner rejected')
      if (decision?.status === 'approved') return acceptMembership(decision, joining, request)
      // Checked after the answer, so an approval that comes with the last question still counts
      // even if the ten minutes have just passed.
      if (clock.now() >= deadline) throw new RelayJoinError('EXPIRED', 'owner did not respond')
    }
  } finally {
    await engine.destroy()
  }
}

function readTicket(reply: Awaited<ReturnType<typeof postSkein>> | null): string {
  if (!reply) throw new RelayJoinError('UNREACHABLE', 'relay unreachable')
  const { status, value } = reply
  // The error code in the body counts under any status, so it is looked at before the general
  // check for 300 and above.
  if (status === 403 || asRecord(value?.error)?.code === 'JOIN_CODE_INVALID')
    throw new RelayJoinError('CODE_INVALID', 'join code invalid')
  if (status === 429) throw new RelayJoinError('RATE_LIMITED', 'rate limited')
  if (status >= 300 || !isPollToken(value?.pollToken)) throw new RelayJoinError('FAILED', 'join request rejected')
  return value.pollToken
}

/** The relay only hands over what the owner has signed, for this phone and its keys. */
function acceptMembership(
  { rootPublicKey, certificate }: UnknownRecord,
  { owner, link, deviceId }: Joining,
  { networkId, signingKey, transportKey }: { networkId: string; signingKey: string; transportKey: string },
): MobileSkeinMembership {
  const root = link.ownerPublicKey
  // The root key comes from the link, and the relay's answer must agree with it. The signature is
  // checked before the fields, because && stops there and nothing is read from a certificate that
  // fails. The subject ties it to the account, the two keys to the request just signed.
  const isOurs =
    rootPublicKey === root &&
    verifyMobileSkeinCertificate(root, certificate) &&
    certificate.networkId === networkId &&
    certificate.deviceId === deviceId &&
    certificate.role === 'member' &&
    certificate.subject === owner.accountId &&
    certificate.signingKey === signingKey &&
    certificate.transportKey === transportKey
  if (!isOurs) throw new RelayJoinError('OWNER_MISMATCH', 'untrusted certificate')
  return { version: 2, networkId, rootPublicKey: root, certificate }
}
