/*
 * Works out for whom a signed request speaks, then hands it to the shared-task handlers or to the
 * grants. A request comes in through `known` or `applying`; both read the body themselves, as the
 * signatures cover its raw bytes, and both let `identify` name the caller before anything is
 * answered. The shared-task handlers get that caller through a WeakMap keyed by the request
 * object. Computers of the network take another way in, `forComputer`, which needs no request.
 * Published origin records are held in memory and so are gone after a restart.
 */
import { createHash } from 'node:crypto'
import type { HostSharedTasks } from 'computer/types'
import type { Clock } from 'tamber-shared/clock'
import { sharingIdentityPayload } from 'tamber-shared/skein'
import { isPublicKey } from 'tamber-shared/skein/certificates'
import { buildSkeinSharingInvitation, skeinSharingSubject } from 'tamber-shared/skein/sharing/invitations'
import { type SkeinSharingOriginsRecord, sharingOriginsPolicyValid } from 'tamber-shared/skein/sharing/origins'
import type { Devices } from '../../cloud/devices/devices.ts'
import { createSharedTasks } from '../../cloud/sharing/shared-tasks.ts'
import { CLOUD_REGION, IDENTITY_CARD_KEY_PATH, readIdentityCard } from '../../cloud/sign-in/identity-cards.ts'
import { html, invalidParams, Refusal } from '../../server/reply.ts'
import { type Handler, type RequestContext, type Routes, readBody } from '../../server/router.ts'
import type { State } from '../../state.ts'
import { createGrants } from './grants.ts'
import { INVITATION_PAGE, INVITATION_PAGE_POLICY } from './invitation-page.ts'
import type { SkeinNetworkMembers } from './network.ts'
import { parseBody } from './parse-body.ts'
import { type CheckProof, type CheckRequest, parseToken, readAuthorization, unsigned } from './signed-requests.ts'

const MAX_BODY_BYTES = 16_384
const PREFIX = '/api/skein/sharing'
const MAX_ORIGINS = 256

export interface SharingServiceOptions {
  state: State
  clock: Clock
  network: SkeinNetworkMembers
  devices: Devices
  accountId: string
  ownerName: string
  /** Whose word on who somebody is counts here. Without a cloud there are no guests. */
  cloud: string | undefined
  origin: () => string
  check: CheckRequest
  isProven: CheckProof
}
interface Caller {
  account: { id: string }
  deviceId: string
  signingKey: string
}

/** Lets people of other accounts into tasks of the network's computers. */
export function createSharingService(options: SharingServiceOptions) {
  const { state, clock, network, devices, accountId, ownerName, cloud, origin, check, isProven } = options
  const { networkId, rootPublicKey } = network
  // The key is the request copy that `known` makes, so two requests in flight can't mix up their
  // callers, and an entry goes when its request does.
  const callers = new WeakMap<RequestContext, Caller>()
  const sharedTasks = createSharedTasks(
    state,
    {
      clock,
      // The cast holds because `known` stores the caller before it runs a handler.
      caller: (request) => callers.get(request) as Caller,
      displayName: (account) => (account === accountId ? ownerName : undefined),
    },
    devices,
  )
  const grants = createGrants(state, clock, network, sharedTasks, isProven)
  sharedTasks.onRevoked(grants.tell)

  // Fetched for the first guest and then kept as long as the service lives. If the fetch fails,
  // nothing is stored and the next guest tries again.
  let cardKey: string | null = null
  async function vouchedBy(card: unknown) {
    if (!cloud) throw new Refusal(403, 'PERMISSION_DENIED', 'This network takes no guests')
    cardKey ??= (await (await fetch(cloud + IDENTITY_CARD_KEY_PATH)).json()).publicKey as string
    return readIdentityCard(cardKey, card, clock.now())
  }

  async function identify({ method, url, headers }: RequestContext, body: Buffer): Promise<Caller> {
    const path = url.pathname + url.search
    // A missing header or another scheme yields an empty record, so the fields are undefined and
    // the checks below refuse the request.
    const { deviceId, signingKey, card, proof, ...said } = readAuthorization(headers.authorization, 'SkeinIdentity')
    const isNamed = said.networkId === networkId && typeof deviceId === 'string' && isPublicKey(signingKey)
    // This proves just that the sender holds `signingKey`. Which account it belongs to is settled
    // below, by membership or by the card.
    if (!isNamed || !isProven({ deviceId, signingKey }, { method, path, body }, proof)) throw unsigned()
    const membership = headers['x-skein-authorization']
    // Only the network's own devices speak for its owner, whatever the cloud says.
    if (membership) {
      // `check` reads a header named `authorization`, so the membership header is handed over
      // under that name. Proofs are used up by device, key and nonce: a member that signs both
      // headers with the same device and key needs a different nonce in each.
      const member = check({ method, path, headers: { authorization: String(membership) }, body })
      return { account: { id: accountId }, deviceId: member.deviceId, signingKey }
    }
    // Binds the card to this network, device and key. A card issued for another device hashes to
    // another nonce and is refused, and so is an unreadable card, whose claims have no nonce at
    // all.
    const nonce = createHash('sha256')
      .update(sharingIdentityPayload(networkId, rootPublicKey, deviceId, signingKey))
      .digest('hex')
    const claims = await vouchedBy(card)
    if (claims?.nonce !== nonce) throw unsigned()
    const id = skeinSharingSubject(claims.accountId, claims.region, CLOUD_REGION)
    // An owner's device that sends no membership header ends here instead of becoming a guest in
    // its own network.
    if (id === accountId)
      throw new Refusal(409, 'SHARED_TASK_SELF_JOIN', 'This network is your own: let this device join it')
    const about = { platform: '', appVersion: '', remoteControlEnabled: false, busy: false }
    // Nothing is known about a guest's device but its id, so the other details are saved blank.
    devices.save({ accountId: id, deviceId, selfName: '', ...about })
    return { account: { id }, deviceId, signingKey }
  }

  const known =
    (handler: Handler): Handler =>
    async (request) => {
      const body = await readBody(request.incoming, MAX_BODY_BYTES)
      const caller = await identify(request, body)
      // An empty body becomes an empty record, so handlers can look up fields without a check of
      // their own.
      const identified = { ...request, body: body.length > 0 ? parseBody(body) : {} }
      // Has to come before the handler runs, and with the copy as key: the handler is given
      // `identified`, not `request`.
      callers.set(identified, caller)
      return handler(identified)
    }
  /** The guest's own key for this one task signs beside the account's. */
  const applying =
    (
      answer: (subject: string, applicant: Caller & { transportKey: string }, body: Record<string, unknown>) => unknown,
    ) =>
    async (request: RequestContext) => {
      const text = await readBody(request.incoming, MAX_BODY_BYTES)
      const caller = await identify(request, text)
      // The keys leave the body here and reach `answer` as part of the applicant, where the task's
      // own signing key takes the place of the account's.
      const { signingKey, transportKey, ...body } = parseBody(text)
      const applicant = { ...caller, signingKey: String(signingKey), transportKey: String(transportKey) }
      const proof = parseToken(String(request.headers['x-skein-applicant'] ?? ''))
      // This second signature covers the path without its query, whereas the one that `identify`
      // checks includes it.
      const signed = { method: request.method, path: request.url.pathname, body: text }
      if (!isPublicKey(signingKey) || !isProven(applicant, signed, proof)) throw unsigned()
      return answer(caller.account.id, applicant, body)
    }

  const shared: Routes = {}
  // Sharing begins at the computer.
  for (const [route, handler] of Object.entries(sharedTasks.routes))
    if (route !== 'POST /api/device-link/shared-tasks')
      shared[route.replace('/api/device-link', PREFIX)] = known(handler)

  // One record per device. Publishing again replaces the record but keeps the device's first place
  // in the order, which decides who is dropped when the list is cut.
  const origins = new Map<string, SkeinSharingOriginsRecord>()
  const invite = (hostDeviceId: string, sharedTaskId: string) => {
    // Refused before the shared task is asked for an invitation, so none is made that nobody could
    // take up.
    if (!cloud) throw new Refusal(409, 'UNSUPPORTED_CAPABILITY', 'Guests need --cloud <address>')
    const { invitation } = sharedTasks.invite(accountId, sharedTaskId)
    const place = { networkId, resourceId: sharedTaskId, hostDeviceId, rootPublicKey, region: CLOUD_REGION } as const
    return buildSkeinSharingInvitation({ v: 2, kind: 'shared-task', invitation, ...place }, origin())
  }

  return {
    grants,
    rawRoutes: {
      ...shared,
      [`POST ${PREFIX}/transport`]: applying(grants.apply),
      [`POST ${PREFIX}/transport/status`]: applying((subject, applicant, { id }) =>
        grants.status(subject, applicant, id),
      ),
      'GET /api/skein/shared-task/join': () => html(INVITATION_PAGE, 200, INVITATION_PAGE_POLICY),
    } satisfies Routes,

    publishOrigins(deviceId: string, record: Record<string, unknown>): void {
      // A device can publish for itself alone: the certificate in the record has to name the
      // sender.
      if (!sharingOriginsPolicyValid(record, clock.now()) || record.certificate.deviceId !== deviceId)
        throw invalidParams('This record is not complete')
      origins.set(deviceId, record)
    },
    // Records of former members stay in the map and are left out at reading. Of 300 member
    // records, the first 44 are dropped and the last 256 returned.
    origins: () => ({
      origins: [...origins.values()].filter(({ certificate }) => network.isMember(certificate)).slice(-MAX_ORIGINS),
    }),

    /** What a computer of the network does to share its tasks. */
    forComputer(deviceId: string): HostSharedTasks {
      // Binds `ofSession` and `create` to this one computer, while `close` goes by the owner's
      // account.
      const host = { accountId, deviceId }
      return {
        ofSession: (sessionId) => sharedTasks.ofSession(host, sessionId),
        ownerName: () => ownerName,
        create: (sessionId, title) => sharedTasks.create(host, sessionId, title),
        invite: (sharedTaskId) => ({ sharedTaskId, invitation: invite(deviceId, sharedTaskId) }),
        close: (sharedTaskId) => sharedTasks.close(accountId, sharedTaskId),
      }
    },
  }
}
