import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { createServer, type Server } from 'node:https'
import type { AddressInfo } from 'node:net'
import { generate } from 'selfsigned'

/** What the server has for phones, and what goes wrong with it. A field that is left out stays as it was. */
export interface UpdateOffer {
  /** A package for Android; null for none. */
  package?: { version: string; buildNumber: number; bytes?: number; releaseNotes?: string } | null
  /** New scripts for the installed app, in this file; null for none. */
  scripts?: { id: string; file: string } | null
  /** Of the next download of a package: ends after this share of it. */
  breakOffAt?: number
  /** The next download of a package has one wrong byte. */
  damaged?: boolean
  /** Requests are taken and never answered. */
  hangs?: boolean
}

export interface UpdateServerAddress {
  origin: string
  /** Nobody but who knows this certificate trusts the server. */
  certificate: string
}

export interface UpdateServer extends UpdateServerAddress {
  offer(change: UpdateOffer): void
  close(): Promise<void>
}

const APP_ID = 'com.zq.zirarivo'
const RUNTIME_VERSION = '1.0.0'
const PACKAGE_BYTES = 200_000

export async function startUpdateServer(): Promise<UpdateServer> {
  const { cert, private: key } = await generate([{ name: 'commonName', value: 'localhost' }], {
    keySize: 2048,
    extensions: [{ name: 'subjectAltName', altNames: [{ type: 2, value: 'localhost' }] }],
  })
  let current: UpdateOffer = {}
  const server: Server = createServer({ cert, key }, (request, response) => {
    if (!current.hangs) answer(request, response, `https://localhost:${portOf(server)}`, current)
  })
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve))
  return {
    origin: `https://localhost:${portOf(server)}`,
    certificate: cert,
    offer(change) {
      current = { ...current, ...change }
    },
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}

const portOf = (server: Server) => (server.address() as AddressInfo).port

function answer(request: IncomingMessage, response: ServerResponse, origin: string, offer: UpdateOffer): void {
  const { pathname } = new URL(request.url ?? '/', origin)
  const json = (body: object) =>
    response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(body))
  const { scripts } = offer
  if (pathname === '/mobile/android/release.json' && offer.package) json(announcementOf(offer.package, origin))
  else if (pathname.endsWith('.apk') && offer.package) sendPackage(request, response, offer)
  else if (pathname === '/manifest' && scripts) json(manifestOf(scripts, origin))
  else if (pathname === '/manifest') response.writeHead(204).end()
  else if (scripts && pathname === `/scripts/${scripts.id}.js`)
    response.writeHead(200, { 'content-type': 'text/javascript' }).end(readFileSync(scripts.file))
  else response.writeHead(404).end()
}

type OfferedPackage = NonNullable<UpdateOffer['package']>

/** The same bytes for the same version, so that a download can go on. */
function bytesOf({ bytes = PACKAGE_BYTES, version, buildNumber }: OfferedPackage): Buffer {
  return Buffer.alloc(bytes, `${version} (${buildNumber}) `)
}

function announcementOf(offered: OfferedPackage, origin: string) {
  const { version, buildNumber, releaseNotes } = offered
  const bytes = bytesOf(offered)
  return {
    ...{ schemaVersion: 1, platform: 'android', channel: 'release', appId: APP_ID, version, buildNumber },
    installUrl: `${origin}/mobile/android/zephyn-${buildNumber}.apk`,
    sha256: createHash('sha256').update(bytes).digest('hex'),
    size: bytes.length,
    ...(releaseNotes && { releaseNotes }),
  }
}

function sendPackage(request: IncomingMessage, response: ServerResponse, offer: UpdateOffer): void {
  const whole = bytesOf(offer.package as OfferedPackage)
  const from = Number(/^bytes=(\d+)-$/.exec(request.headers.range ?? '')?.[1] ?? 0)
  if (from >= whole.length) {
    response.writeHead(416).end()
    return
  }
  if (offer.damaged) {
    offer.damaged = false
    whole.writeUInt8(whole.readUInt8(whole.length - 1) ^ 1, whole.length - 1)
  }
  response.writeHead(from > 0 ? 206 : 200, { 'content-length': whole.length - from })
  const end = offer.breakOffAt === undefined ? whole.length : Math.floor(whole.length * offer.breakOffAt)
  if (end >= whole.length || end <= from) response.end(whole.subarray(from))
  else {
    delete offer.breakOffAt
    // What was sent has to arrive before the line breaks.
    response.write(whole.subarray(from, end), () => setTimeout(() => response.destroy(), 200))
  }
}

function manifestOf({ id, file }: NonNullable<UpdateOffer['scripts']>, origin: string) {
  return {
    id,
    createdAt: new Date(0).toISOString(),
    runtimeVersion: RUNTIME_VERSION,
    launchAsset: {
      key: id,
      contentType: 'application/javascript',
      hash: createHash('sha256').update(readFileSync(file)).digest('base64url'),
      url: `${origin}/scripts/${id}.js`,
    },
    assets: [],
    metadata: {},
    extra: {},
  }
}
