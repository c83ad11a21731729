/*
 * Lets new devices join: the owner makes a link, a device proves that it holds the link's secret,
 * the owner decides, and the device fetches its credential by polling. Invitations and requests
 * are kept in memory, so a restart forgets them. A request's outcome goes from null to its final
 * value once, and that wakes the polls waiting for it. Requests to the peer network are listed and
 * decided through the same owner routes.
 */
import { randomBytes, randomInt, randomUUID } from 'node:crypto'
import { networkInterfaces } from 'node:os'
import type { Clock } from 'tamber-shared/clock'
import {
  createRelayPairSecret,
  isRelayPublicKey,
  verifyRelayPairProof,
} from 'tamber-shared/own-relay/relay-certificates'
import { buildRelayJoinLink } from 'tamber-shared/own-relay/relay-join-link'
import { forRunnerOnly } from '../faults/control-routes.ts'
import { notFound, Refusal } from '../server/reply.ts'
import { type Routes, textField } from '../server/router.ts'
import type { Members } from './members.ts'
import { relayCrypto } from './relay-crypto.ts'
import type { JoinRequest, SkeinJoinRequests } from './skein/join-requests.ts'

/**
 * Ten minutes. The check uses <=, so the last instant already counts as expired.
 */
const INVITATION_MS = 600_000
/**
 * Longest time in seconds that one poll is held open.
 */
const MAX_WAIT_S = 20

/** A link leads to the relay and into its peer network, unless it says otherwise. */
export interface JoinLinkKind {
  networkOnly?: boolean
}
/**
 * Adds what the owner's list leaves out: the key to certify, the token the device polls with, the
 * outcome, null until the owner decides, and the polls to wake then.
 */
interface Waiting extends JoinRequest {
  publicKey: string
  pollToken: string
  outcome: Record<string, unknown> | null
  wake: Set<() => void>
}

export interface PairingOptions {
  members: Members
  /** Those who ask for a place in the relay's peer network, if it has one. */
  joinRequests: SkeinJoinRequests | null
  clock: Clock
  accountId: string
  name: string
  askOwner: (request: JoinRequest) => void
  inNetwork: boolean
}

/** How a phone joins: the link proves that the owner invited it, the owner says that it is the right phone. */
export function pairingRoutes(options: PairingOptions): Routes {
  const { members, joinRequests, clock, accountId, name, askOwner, inNetwork } = options
  const invitations = new Map<string, { pairSecret: string; expiresAt: number }>()
  const requests = new Map<string, Waiting>()
  const find = (id = '') => {
    const request = requests.get(id)
    if (!request) throw notFound('This pairing request is not known')
    return request
  }

  const routes: Routes = {
    'GET /api/device-link/relay/info': () => ({
      relayId: members.relayId,
      name,
      protocolVersion: 1,
      features: ['pairing-v1', 'device-signatures-v1'],
      relayVersion: '1.0.0',
    }),
    'POST /api/device-link/relay/pair': ({ body }) => {
      const invitation = invitations.get(textField(body, 'code', 256))
      if (!invitation || invitation.expiresAt <= clock.now()) throw invalidCode()
      if (body.accountUserId !== accountId)
        throw new Refusal(403, 'ACCOUNT_MISMATCH', 'This relay belongs to another account')
      const deviceId = textField(body, 'deviceId', 128)
      const { publicKey, proof } = body
      const identity = { relayId: members.relayId, deviceId, publicKey: String(publicKey), proof }
      // The device sends a proof made with the link's secret, not the secret. It is checked
      // together with the relay id, device id and key, and a bad key or proof gets the same answer
      // as an unknown code.
      if (!isRelayPublicKey(publicKey) || !verifyRelayPairProof(relayCrypto, invitation.pairSecret, identity))
        throw invalidCode()
      // The owner compares the verify code with the one on the device, so it keeps its leading
      // zeros: 42 becomes 0042.
      const request: Waiting = {
        id: randomUUID(),
        deviceId,
        deviceName: textField(body, 'deviceName', 64),
        verifyCode: String(randomInt(10_000)).padStart(4, '0'),
        publicKey,
        pollToken: randomBytes(24).toString('base64url'),
        outcome: null,
        wake: new Set(),
      }
      requests.set(request.id, request)
      askOwner(request)
      return { requestId: request.id, pollToken: request.pollToken, verifyCode: request.verifyCode }
    },
    'GET /api/device-link/relay/pair/:id': async ({ params, headers, url }) => {
      const request = find(params.id)
      // A wrong token reads like an unknown id, so the answer does not tell whether the request
      // exists.
      if (headers['x-zephyn-relay-poll-token'] !== request.pollToken)
        throw notFound('This pairing request is not known')
      // wait=60 is cut to 20; a missing or unreadable value counts as 0, which gives an answer
      // almost at once.
      const seconds = Math.min(MAX_WAIT_S, Number(url.searchParams.get('wait')) || 0)
      // Nothing can run between this check and the adding of the waker, so a decision cannot slip
      // in unnoticed. If the timer wins, the outcome is still null and the device is told to ask
      // again.
      if (!request.outcome)
        await new Promise<void>((resolve) => {
          const timer = clock.setTimeout(resolve, seconds * 1_000)
          request.wake.add(() => {
            clock.clearTimeout(timer)
            resolve()
          })
        })
      return request.outcome ?? { status: 'pending' }
    },
    'GET /api/device-link/relay/certs': ({ headers }) => {
      // Called for its refusal: without a valid credential it throws, and no certificates go out.
      members.authenticate(headers.authorization)
      return { certs: members.certificates() }
    },
  }

  /** The owner's side of it. */
  const ownerRoutes = forRunnerOnly({
    'POST /__sandbox/join-links': ({ origin, body }) => {
      const pairSecret = createRelayPairSecret(relayCrypto)
      const skeinCode = joinRequests?.invite(pairSecret, body.networkOnly === true)
      const { ownerPublicKey } = members
      const baseUrl = inNetwork ? addressInNetwork(origin) : origin
      const link = { app: 'zephyn', baseUrl, ownerPublicKey, pairSecret, skeinCode }
      // Such a link has no code, so the pair route has nothing to look up for it; it names the
      // relay by its id.
      if (body.networkOnly === true) return { link: buildRelayJoinLink({ ...link, relayId: members.relayId }) }
      const code = randomBytes(24).toString('base64url')
      invitations.set(code, { pairSecret, expiresAt: clock.now() + INVITATION_MS })
      return { link: buildRelayJoinLink({ ...link, code }) }
    },
    'GET /__sandbox/pairings': () => ({
      pairings: [
        ...[...requests.values()]
          .filter(({ outcome }) => !outcome)
          .map(({ id, deviceId, deviceName, verifyCode }): JoinRequest => ({ id, deviceId, deviceName, verifyCode })),
        ...(joinRequests?.waiting() ?? []),
      ],
    }),
    'POST /__sandbox/pairings/:id': ({ params, body }) => {
      // The peer network looks first; an id that it does not take is searched for among the
      // requests here.
      if (joinRequests?.decide(params.id ?? '', body.allow === true)) return
      const request = find(params.id)
      // The first decision stands. Admitting the device again would replace the credential it may
      // already have fetched.
      if (request.outcome) return
      const { deviceId } = request
      request.outcome =
        body.allow === true
          ? { status: 'approved', deviceId, ...members.admit(deviceId, request, 'member') }
          : { status: 'rejected' }
      // The same key may be waiting in the peer network as well, so the owner's one answer covers
      // both.
      joinRequests?.decideFor(request.publicKey, body.allow === true)
      // Comes after the outcome is set, because a woken poll reads it straight away.
      for (const wake of request.wake) wake()
    },
  })
  return { ...routes, ...ownerRoutes }
}

/** The owner asks on this machine, the phone comes from another one. */
function addressInNetwork(origin: string): string {
  const addresses = Object.values(networkInterfaces()).flatMap((list) => list ?? [])
  // Without an outside IPv4 address the link falls back to this machine itself; the port is kept
  // either way.
  const { address = '127.0.0.1' } = addresses.find(({ family, internal }) => family === 'IPv4' && !internal) ?? {}
  return `http://${address}:${new URL(origin).port}`
}

const invalidCode = () => new Refusal(403, 'CODE_INVALID', 'The join code is invalid or has expired')
