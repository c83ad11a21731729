import { randomBytes, randomInt, randomUUID } from 'node:crypto'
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

const INVITATION_MS = 600_000
const MAX_WAIT_S = 20

export interface PairingRequest {
  id: string
  deviceId: string
  deviceName: string
  verifyCode: string
}
interface Waiting extends PairingRequest {
  publicKey: string
  pollToken: string
  outcome: Record<string, unknown> | null
  wake: Set<() => void>
}

export interface PairingOptions {
  members: Members
  clock: Clock
  accountId: string
  name: string
  print: (line: string) => void
}

/** How a phone joins: the link proves that the owner invited it, the owner says that it is the right phone. */
export function pairingRoutes({ members, clock, accountId, name, print }: PairingOptions): Routes {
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
      if (!isRelayPublicKey(publicKey) || !verifyRelayPairProof(relayCrypto, invitation.pairSecret, identity))
        throw invalidCode()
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
      print(`${request.deviceName} wants to join (code ${request.verifyCode}, request ${request.id})`)
      return { requestId: request.id, pollToken: request.pollToken, verifyCode: request.verifyCode }
    },
    'GET /api/device-link/relay/pair/:id': async ({ params, headers, url }) => {
      const request = find(params.id)
      if (headers['x-zephyn-relay-poll-token'] !== request.pollToken)
        throw notFound('This pairing request is not known')
      const seconds = Math.min(MAX_WAIT_S, Number(url.searchParams.get('wait')) || 0)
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
      members.authenticate(headers.authorization)
      return { certs: members.certificates() }
    },
  }

  /** The owner's side of it. */
  const ownerRoutes = forRunnerOnly({
    'POST /__sandbox/join-links': ({ origin }) => {
      const code = randomBytes(24).toString('base64url')
      const pairSecret = createRelayPairSecret(relayCrypto)
      invitations.set(code, { pairSecret, expiresAt: clock.now() + INVITATION_MS })
      const { ownerPublicKey } = members
      return { link: buildRelayJoinLink({ app: 'zephyn', baseUrl: origin, code, ownerPublicKey, pairSecret }) }
    },
    'GET /__sandbox/pairings': () => ({
      pairings: [...requests.values()]
        .filter(({ outcome }) => !outcome)
        .map(({ id, deviceId, deviceName, verifyCode }): PairingRequest => ({ id, deviceId, deviceName, verifyCode })),
    }),
    'POST /__sandbox/pairings/:id': ({ params, body }) => {
      const request = find(params.id)
      if (request.outcome) return
      const { deviceId } = request
      request.outcome =
        body.allow === true
          ? { status: 'approved', deviceId, ...members.admit(deviceId, request, 'member') }
          : { status: 'rejected' }
      for (const wake of request.wake) wake()
    },
  })
  return { ...routes, ...ownerRoutes }
}

const invalidCode = () => new Refusal(403, 'CODE_INVALID', 'The join code is invalid or has expired')
