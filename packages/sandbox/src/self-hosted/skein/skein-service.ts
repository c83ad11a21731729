/*
 * Puts the peer network together and maps its routes: enrollment, directory, media, pushes,
 * sharing and device management. A device first enrolls with its relay credential and gets a
 * certificate; from then on it signs its requests, and `signedBy` reads the raw body, identifies
 * the sender and passes both to the route. Devices and guests share the media routes but are
 * identified differently. The parts are built in order of need, with one proof check among them
 * all.
 */
import { join } from 'node:path'
import type { Clock } from 'tamber-shared/clock'
import { SEALED_EVENTS_PATH } from 'tamber-shared/notifications'
import { enrollPayload, MAX_MEDIA_BINARY_CHUNK_BYTES, SKEIN_ENROLL_PATH } from 'tamber-shared/skein'
import { isPublicKey, type SkeinCertificate } from 'tamber-shared/skein/certificates'
import { guestRelayId } from 'tamber-shared/skein/client/scoped-frames'
import { isSignedBy } from 'tamber-shared/skein/signatures'
import type { Devices } from '../../cloud/devices/devices.ts'
import { forRunnerOnly } from '../../faults/control-routes.ts'
import { invalidParams, notFound, Refusal, Reply } from '../../server/reply.ts'
import {
  type Handler,
  optionalText,
  type RequestContext,
  type Router,
  type Routes,
  readBody,
  textField,
} from '../../server/router.ts'
import type { State } from '../../state.ts'
import type { Members } from '../members.ts'
import { createJoinRequests, type JoinRequest } from './join-requests.ts'
import { createMediaStore } from './media-store.ts'
import { createNetwork } from './network.ts'
import { parseBody } from './parse-body.ts'
import { createPushes } from './pushes.ts'
import { createSharingService } from './sharing-service.ts'
import { createProofCheck, createRequestChecks, type SignedRequest } from './signed-requests.ts'
import { createUplinks } from './uplinks.ts'

/**
 * How far the time in an enrollment may be from the relay's clock, in either direction.
 */
const ENROLL_AGE_MS = 90_000

interface SkeinServiceOptions {
  state: State
  clock: Clock
  members: Members
  devices: Devices
  accountId: string
  folder: string
  askOwner: (request: JoinRequest) => void
  ownerName: string
  /** Its people may become guests here. */
  cloud?: string | undefined
  origin: () => string
}

/** The relay's peer network: it lets devices meet, and passes on what it can't read. */
export function createSkeinService(options: SkeinServiceOptions) {
  const { state, clock, members, devices, accountId, folder, askOwner, ownerName, cloud, origin } = options
  const pushes = createPushes(state)
  // The pushes come first because the network looks up notification keys through them.
  const network = createNetwork({ state, clock, members, devices, accountId, notificationKeyOf: pushes.keyOf })
  // One instance serves device requests and sharing alike, so a proof used on one route is used up
  // on the others too.
  const isProven = createProofCheck(clock)
  const check = createRequestChecks(network, isProven)
  const people = { accountId, ownerName, cloud, origin }
  const sharing = createSharingService({ state, clock, network, devices, check, isProven, ...people })
  const uplinks = createUplinks(network, sharing.grants, check)
  const joinRequests = createJoinRequests(network, clock, askOwner)
  const media = createMediaStore(state, clock, join(folder, 'skein-media'))

  /** Answers a request once it is known who signed it, with the body as it came. */
  const signedBy =
    <Sender>(identify: (request: SignedRequest) => Sender) =>
    (answer: (sender: Sender, body: Buffer, request: RequestContext) => unknown) =>
    async (request: RequestContext) => {
      const { method, url, headers, incoming } = request
      // The limit is that of a media chunk, the largest body these routes take. The bytes stay
      // unparsed, as the signature is over exactly these.
      const body = await readBody(incoming, MAX_MEDIA_BINARY_CHUNK_BYTES)
      return answer(identify({ method, path: url.pathname + url.search, headers, body }), body, request)
    }
  const signed = signedBy((request) => check(request).deviceId)
  /** Guests sign for one task. */
  const guestSigned = signedBy(sharing.grants.identify)
  // Returns the id it was given, so that a route can check and use it in one expression; an
  // unknown device ends in a 404.
  const known = (deviceId = '') => {
    if (!network.certificateOf(deviceId)) throw notFound('This device is not known')
    return deviceId
  }
  // A guest can be a recipient just for the computer that hosts it. For another sender the guest's
  // id is looked up like a device's.
  const recipientOf = (sender: string, recipient: string) =>
    sharing.grants.find(recipient)?.hostDeviceId === sender ? recipient : known(recipient)

  /** Objects on their way between two ends; `who` names the sender, `to` the recipient that it may have. */
  function mediaRoutes<Sender>(
    path: string,
    from: (answer: (sender: Sender, body: Buffer, request: RequestContext) => unknown) => Handler,
    who: (sender: Sender) => string,
    to: (sender: Sender, recipient: string) => string,
  ): Routes {
    // A PUT without an offset counts as one at 0, since `Number(null)` is 0.
    return {
      [`POST ${path}`]: from(async (sender, body) => {
        const { recipient, size } = parseBody(body)
        // `to` is evaluated before `create` is called, so a recipient who isn't allowed leaves no
        // object behind.
        const id = await media.create(who(sender), to(sender, String(recipient)), size)
        return { id, chunkBytes: MAX_MEDIA_BINARY_CHUNK_BYTES }
      }),
      [`PUT ${path}/:id`]: from(async (sender, body, { params, url }) => ({
        received: await media.append(params.id ?? '', who(sender), Number(url.searchParams.get('offset')), body),
      })),
      [`GET ${path}/:id`]: from((reader, _body, { params, headers }) => {
        // Both ends are needed: `bytes=0-` is refused. They are still text here, so a start of `0`
        // counts as given.
        const [, start, end] = /^bytes=(\d+)-(\d+)$/.exec(headers.range ?? '') ?? []
        if (!start || !end) throw invalidParams('A range is needed')
        const { content, size } = media.read(params.id ?? '', who(reader), Number(start), Number(end))
        // Both ends are included: `bytes=0-9` makes 9 - 0 + 1 = 10 bytes.
        const length = String(Number(end) - Number(start) + 1)
        const range = { 'content-range': `bytes ${start}-${end}/${size}`, 'content-length': length }
        return new Reply(206, content, { 'content-type': 'application/octet-stream', ...range })
      }),
      [`DELETE ${path}/:id`]: from((sender, _body, { params }) => media.remove(params.id ?? '', who(sender))),
    }
  }

  return {
    joinRequests,
    sharedTasks: sharing.forComputer,
    networkId: network.networkId,
    rootPublicKey: network.rootPublicKey,
    upgrade: uplinks.upgrade,
    isAway: uplinks.isAway,
    goAway: uplinks.goAway,
    close: uplinks.close,

    addRoutes(router: Router): void {
      router.add(joinRequests.routes)
      router.add({
        [`POST ${SKEIN_ENROLL_PATH}`]: ({ headers, body }) => {
          // The credential decides which device this is; the id in the body has to agree with it.
          const { deviceId } = members.authenticate(headers.authorization)
          const { signingKey, transportKey, at, signature, networkId } = body
          const isFresh = typeof at === 'number' && Math.abs(clock.now() - at) <= ENROLL_AGE_MS
          if (!isFresh || !isPublicKey(signingKey) || !isPublicKey(transportKey) || body.deviceId !== deviceId)
            throw invalidParams('This enrollment is not complete')
          const keys = { deviceId, signingKey, transportKey }
          // The text is built from the network's own id, so a signature made for another network
          // doesn't fit.
          const text = enrollPayload({ networkId: network.networkId, ...keys, at })
          if (networkId !== network.networkId || !isSignedBy(signingKey, text, signature))
            throw new Refusal(403, 'ENROLLMENT_DENIED', 'This enrollment is not signed by its key')
          // A device without an entry counts as a member with no key, and so is refused below.
          const member = members.certificates().find((cert) => cert.deviceId === deviceId)
          const role = member?.role ?? 'member'
          // Phones may send their credential in the clear: whoever has picked it up doesn't have the key that joined.
          if (role === 'member' && member?.publicKey !== signingKey)
            throw new Refusal(403, 'ENROLLMENT_DENIED', 'This device joined the relay with another key')
          const certificate = network.certify(keys, role, optionalText(body, 'name', 64) ?? '')
          return { rootPublicKey: network.rootPublicKey, certificate }
        },
      })
      // These routes are raw: their bodies arrive unread, because a signature can't be checked
      // against parsed JSON. Enrollment above takes a parsed body, as its signature covers chosen
      // fields.
      router.add(
        {
          'GET /api/skein/directory': signed(() => ({
            rootPublicKey: network.rootPublicKey,
            devices: network.directory(),
          })),
          ...mediaRoutes('/api/skein/media', signed, (sender) => sender, recipientOf),
          ...mediaRoutes('/api/skein/guest/media', guestSigned, guestRelayId, ({ hostDeviceId }) => hostDeviceId),
          'PUT /api/skein/push-token': signed((deviceId, body) => {
            // `known` has thrown if there is no certificate, which is why the cast holds.
            const certificate = network.certificateOf(known(deviceId)) as SkeinCertificate
            const answer = pushes.register(certificate, parseBody(body))
            // Announced after registering, since the network reads notification keys from the
            // pushes.
            network.announce()
            return answer
          }),
          'DELETE /api/skein/push-token': signed((deviceId) => {
            pushes.remove(deviceId)
            // As above, the key has to be gone before the others are told.
            network.announce()
          }),
          'POST /api/skein/notify': signed((_sender, body) => {
            // The ciphertext is passed on as it came; nothing here opens it.
            const { to, ciphertext } = parseBody(body)
            pushes.notify(to, ciphertext)
          }),
          // Not a signed route: `listen` is given the header and has to judge it by itself.
          [`GET ${SEALED_EVENTS_PATH}`]: ({ headers }) => pushes.listen(headers.authorization),
          'POST /api/skein/delegations': signed((host, body) => sharing.grants.accept(host, parseBody(body))),
          'POST /api/skein/sharing-origins': signed((deviceId, body) =>
            sharing.publishOrigins(deviceId, parseBody(body)),
          ),
          'GET /api/skein/sharing-origins': signed(sharing.origins),
          ...sharing.rawRoutes,
          'PATCH /api/skein/devices/:id': signed((_deviceId, body, { params }) => {
            const fields = parseBody(body)
            // Null is a value of its own here and reaches `rename` as such, while anything else
            // has to be a text field. The answer then carries no name.
            const name = fields.name === null ? null : textField(fields, 'name', 64)
            network.rename(known(params.id), name)
            return name === null ? {} : { name }
          }),
          'DELETE /api/skein/devices/:id': signed((_deviceId, _body, { params }) => {
            // Checked first, so an unknown id is answered with 404 before either list is touched.
            const deviceId = known(params.id)
            devices.remove(accountId, deviceId)
            network.expel(deviceId)
          }),
        },
        { raw: true },
      )
      // Controls for test runs: they drop datagrams, falsify the directory and show what was
      // passed on.
      router.add(
        forRunnerOnly({
          'POST /__sandbox/skein/lose': ({ body }) => uplinks.loseDatagrams(Number(body.share)),
          'POST /__sandbox/skein/lie': ({ body }) => network.lie(body.lies === true),
          'GET /__sandbox/skein/passed': () => new Reply(200, Buffer.concat(uplinks.passed())),
        }),
      )
    },
  }
}
export type SkeinService = ReturnType<typeof createSkeinService>
