import { join } from 'node:path'
import type { Clock } from 'tamber-shared/clock'
import { enrollPayload, MAX_MEDIA_BINARY_CHUNK_BYTES, SKEIN_ENROLL_PATH } from 'tamber-shared/skein'
import { isPublicKey } from 'tamber-shared/skein/certificates'
import { isSignedBy } from 'tamber-shared/skein/signatures'
import type { Devices } from '../../cloud/devices.ts'
import { forRunnerOnly } from '../../faults/control-routes.ts'
import { invalidParams, notFound, Refusal, Reply } from '../../server/reply.ts'
import { optionalText, type RequestContext, type Router, readBody, textField } from '../../server/router.ts'
import type { State } from '../../state.ts'
import type { Members } from '../members.ts'
import { createJoinRequests } from './join-requests.ts'
import { createMediaStore } from './media-store.ts'
import { createNetwork } from './network.ts'
import { createRequestChecks } from './signed-requests.ts'
import { createUplinks } from './uplinks.ts'

const ENROLL_AGE_MS = 90_000

interface SkeinServiceOptions {
  state: State
  clock: Clock
  members: Members
  devices: Devices
  accountId: string
  folder: string
  print: (line: string) => void
}

/** The relay's peer network: it lets devices meet, and passes on what it can't read. */
export function createSkeinService(options: SkeinServiceOptions) {
  const { state, clock, members, devices, accountId, folder, print } = options
  const network = createNetwork({ state, clock, members, devices, accountId })
  const check = createRequestChecks(network, clock)
  const uplinks = createUplinks(network, check)
  const joinRequests = createJoinRequests(network, clock, print)
  const media = createMediaStore(state, clock, join(folder, 'skein-media'))

  /** Answers a request that a device of the network signed, with the body as it came. */
  const signed =
    (answer: (deviceId: string, body: Buffer, request: RequestContext) => unknown) =>
    async (request: RequestContext) => {
      const { method, url, headers, incoming } = request
      const body = await readBody(incoming, MAX_MEDIA_BINARY_CHUNK_BYTES)
      const { deviceId } = check({ method, path: url.pathname + url.search, headers, body })
      return answer(deviceId, body, request)
    }
  const known = (deviceId = '') => {
    if (!network.certificateOf(deviceId)) throw notFound('This device is not known')
    return deviceId
  }

  return {
    joinRequests,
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
          const { deviceId } = members.authenticate(headers.authorization)
          const { signingKey, transportKey, at, signature, networkId } = body
          const isFresh = typeof at === 'number' && Math.abs(clock.now() - at) <= ENROLL_AGE_MS
          if (!isFresh || !isPublicKey(signingKey) || !isPublicKey(transportKey) || body.deviceId !== deviceId)
            throw invalidParams('This enrollment is not complete')
          const keys = { deviceId, signingKey, transportKey }
          const text = enrollPayload({ networkId: network.networkId, ...keys, at })
          if (networkId !== network.networkId || !isSignedBy(signingKey, text, signature))
            throw new Refusal(403, 'ENROLLMENT_DENIED', 'This enrollment is not signed by its key')
          const role = members.certificates().find((cert) => cert.deviceId === deviceId)?.role ?? 'member'
          const certificate = network.certify(keys, role, optionalText(body, 'name', 64) ?? '')
          return { rootPublicKey: network.rootPublicKey, certificate }
        },
      })
      router.add(
        {
          'GET /api/skein/directory': signed(() => ({
            rootPublicKey: network.rootPublicKey,
            devices: network.directory(),
          })),
          'POST /api/skein/media': signed(async (sender, body) => {
            const { recipient, size } = parse(body)
            const id = await media.create(sender, known(String(recipient)), size)
            return { id, chunkBytes: MAX_MEDIA_BINARY_CHUNK_BYTES }
          }),
          'PUT /api/skein/media/:id': signed(async (sender, body, { params, url }) => ({
            received: await media.append(params.id ?? '', sender, Number(url.searchParams.get('offset')), body),
          })),
          'GET /api/skein/media/:id': signed((reader, _body, { params, headers }) => {
            const [, start, end] = /^bytes=(\d+)-(\d+)$/.exec(headers.range ?? '') ?? []
            if (!start || !end) throw invalidParams('A range is needed')
            const { content, size } = media.read(params.id ?? '', reader, Number(start), Number(end))
            const length = String(Number(end) - Number(start) + 1)
            const range = { 'content-range': `bytes ${start}-${end}/${size}`, 'content-length': length }
            return new Reply(206, content, { 'content-type': 'application/octet-stream', ...range })
          }),
          'DELETE /api/skein/media/:id': signed((sender, _body, { params }) => media.remove(params.id ?? '', sender)),
          'PATCH /api/skein/devices/:id': signed((_deviceId, body, { params }) => {
            const fields = parse(body)
            const name = fields.name === null ? null : textField(fields, 'name', 64)
            network.rename(known(params.id), name)
            return name === null ? {} : { name }
          }),
          'DELETE /api/skein/devices/:id': signed((_deviceId, _body, { params }) => {
            const deviceId = known(params.id)
            devices.remove(accountId, deviceId)
            network.expel(deviceId)
          }),
        },
        { raw: true },
      )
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

function parse(body: Buffer): Record<string, unknown> {
  try {
    return JSON.parse(body.toString())
  } catch {
    throw invalidParams('The body must be a JSON object')
  }
}
