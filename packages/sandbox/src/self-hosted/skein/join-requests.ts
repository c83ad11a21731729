/*
 * Takes join requests from devices that hold an invitation code and lets them poll for the
 * outcome. An invitation binds a code to a pair secret; the join route checks the code, the keys,
 * the signature and the proof made with that secret, then keeps the request as waiting. A decision
 * certifies the device in the network or rejects it, and the status route passes this on.
 * Invitations and requests live in memory, so a restart forgets them.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto'
import type { Clock } from 'tamber-shared/clock'
import { relayPairingVerifyCode } from 'tamber-shared/own-relay/verify-code'
import { joinPayload } from 'tamber-shared/skein'
import { isIdentifier, isPublicKey, type SkeinCertificate } from 'tamber-shared/skein/certificates'
import { isSignedBy } from 'tamber-shared/skein/signatures'
import { Refusal } from '../../server/reply.ts'
import { type Routes, textField } from '../../server/router.ts'
import { relayCrypto } from '../relay-crypto.ts'
import type { SkeinNetworkMembers } from './network.ts'

/**
 * Ten minutes, and for the invitation only: a request made in time can still be decided later.
 */
const INVITATION_MS = 600_000

export interface JoinRequest {
  id: string
  deviceId: string
  deviceName: string
  verifyCode: string
}
interface Waiting extends JoinRequest {
  /**
   * The keys that the join signature covered; the certificate is issued for exactly these.
   */
  keys: Pick<SkeinCertificate, 'deviceId' | 'signingKey' | 'transportKey'>
  pollToken: string
  /** Nobody asks at the relay beside it, so that the owner has to decide here. */
  isAlone: boolean
  /**
   * Null until somebody has decided.
   */
  outcome: { status: 'approved'; certificate: SkeinCertificate } | { status: 'rejected' } | null
}

/** How a device that holds the owner's link asks for its place in the network. */
export function createJoinRequests(
  network: SkeinNetworkMembers,
  clock: Clock,
  askOwner: (request: JoinRequest) => void,
) {
  const invitations = new Map<string, { pairSecret: string; isAlone: boolean; expiresAt: number }>()
  const requests = new Map<string, Waiting>()
  const { networkId, rootPublicKey } = network

  const routes: Routes = {
    'POST /api/skein/join': ({ body }) => {
      const { requestId, joinCode, deviceId, signingKey, transportKey, signature, pairingProof } = body
      const invitation = invitations.get(String(joinCode))
      const areKeys = isPublicKey(signingKey) && isPublicKey(transportKey)
      // Each failed check on this route ends in the same refusal, which does not tell the device
      // what was wrong.
      if (!invitation || invitation.expiresAt <= clock.now() || body.networkId !== networkId) throw codeInvalid()
      if (!areKeys || !isIdentifier(requestId) || !isIdentifier(deviceId)) throw codeInvalid()
      // A longer name is cut, not refused, and the text to verify is built from the cut name.
      const name = typeof body.name === 'string' ? body.name.slice(0, 64) : ''
      const keys = { deviceId, signingKey, transportKey }
      const text = joinPayload({ requestId, joinCode: String(joinCode), networkId, name, ...keys })
      // The signature shows that the device holds its signing key, the HMAC that it knows the pair
      // secret of the link. Both cover the same text, so neither can be moved to other keys or
      // another name.
      const proof = relayCrypto.hmacSha256(Buffer.from(invitation.pairSecret), Buffer.from(text))
      if (!isSignedBy(signingKey, text, signature) || !isSame(proof, pairingProof)) throw codeInvalid()
      const pollToken = randomBytes(32).toString('base64url')
      const verifyCode = relayPairingVerifyCode(relayCrypto, String(pairingProof))
      const { isAlone } = invitation
      const request = { id: requestId, deviceId, deviceName: name, verifyCode, keys, pollToken, isAlone }
      // A request that comes again under the same id replaces the earlier one, with a new poll
      // token and no outcome.
      requests.set(requestId, { ...request, outcome: null })
      if (isAlone) askOwner(request)
      return { requestId, pollToken }
    },
    'POST /api/skein/join/status': ({ body }) => {
      const request = requests.get(textField(body, 'requestId', 128))
      // The id alone does not open a request: the poll token from the join answer must come with
      // it.
      if (!request || body.pollToken !== request.pollToken || body.networkId !== networkId)
        throw new Refusal(403, 'JOIN_REQUEST_DENIED', 'This request is not known')
      return request.outcome ? { ...request.outcome, rootPublicKey } : { status: 'pending' }
    },
  }

  function decide(request: Waiting, isAllowed: boolean): void {
    // The first decision stands. Since the right side is not evaluated once there is an outcome, a
    // second approval issues no second certificate, which would replace the first one in the
    // network.
    request.outcome ??= isAllowed
      ? { status: 'approved', certificate: network.certify(request.keys, 'member', request.deviceName) }
      : { status: 'rejected' }
  }
  return {
    routes,
    /** The code for a link whose pair secret this is; `isAlone` when the link leads nowhere else. */
    invite(pairSecret: string, isAlone: boolean): string {
      const code = randomBytes(24).toString('base64url')
      invitations.set(code, { pairSecret, isAlone, expiresAt: clock.now() + INVITATION_MS })
      return code
    },
    // Copies just the fields for the owner's eyes; keys and poll token stay here.
    waiting: (): JoinRequest[] =>
      [...requests.values()]
        .filter(({ isAlone, outcome }) => isAlone && !outcome)
        .map(({ id, deviceId, deviceName, verifyCode }) => ({ id, deviceId, deviceName, verifyCode })),
    /** False when there is no such request. */
    decide(id: string, isAllowed: boolean): boolean {
      const request = requests.get(id)
      if (request) decide(request, isAllowed)
      return request !== undefined
    },
    /** Whoever was let in at the relay has thereby been let into its network: the holder of that key, not of that id. */
    decideFor(signingKey: string, isAllowed: boolean): void {
      // Settles each open request made with this key; those already decided keep their outcome.
      for (const request of requests.values()) if (request.keys.signingKey === signingKey) decide(request, isAllowed)
    },
  }
}
export type SkeinJoinRequests = ReturnType<typeof createJoinRequests>

/**
 * The lengths are compared first because timingSafeEqual throws when they differ. Anything but a
 * string becomes zero bytes and so never equals an HMAC.
 */
const isSame = (proof: Uint8Array, given: unknown) => {
  const bytes = typeof given === 'string' ? Buffer.from(given, 'base64url') : Buffer.alloc(0)
  return bytes.length === proof.length && timingSafeEqual(bytes, proof)
}
const codeInvalid = () => new Refusal(403, 'JOIN_CODE_INVALID', 'The join code is invalid or has expired')
