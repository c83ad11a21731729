/*
 * Plays the service inside the test process, so that a real engine and client can be used without
 * a network. An authority with a random root key is made along with the service; addDevice creates
 * an engine, has its identity certified under that key and builds a client whose fetch is the
 * local answer function. A request first has its signature checked, then meets the one-time reply
 * in next if a test has set one, and last the media routes, which share the objects map from media
 * id to bytes.
 */
import { ed25519, x25519 } from '@noble/curves/ed25519.js'
import { sha256 } from '@noble/hashes/sha2.js'
import { certificatePayload, requestPayload } from '../../../skein.ts'
import type { SkeinCertificate } from '../../certificates.ts'
import { fromBase64Url, toBase64Url, utf8 } from '../../encodings.ts'
import type { SkeinEngineIdentity } from '../../engine/engine-types.ts'
import { createSkeinEngine } from '../../engine/skein-engine.ts'
import { verifyMobileSkeinCertificate, verifyMobileSkeinSignature } from '../../signatures.ts'
import { PortableSkeinClient, type SkeinFetch } from '../signed-client.ts'

const NETWORK = 'private:home'
const YEAR = 31_536_000_000
/**
 * Serves the client as its hash and isSigned as well, so both sides digest a body alike; two
 * different hashes would make every signature fail.
 */
const digest = (bytes: Uint8Array) => toBase64Url(sha256(bytes))

/** Whoever may say which keys belong to which device. */
export function createTestAuthority() {
  const root = ed25519.utils.randomSecretKey()
  return {
    rootPublicKey: toBase64Url(ed25519.getPublicKey(root)),
    certify({ deviceId, signingKey, transportKey }: SkeinEngineIdentity, subject = 'ada'): SkeinCertificate {
      // The device id doubles as the serial, so two certificates for one device id carry the same
      // serial.
      const certificate: SkeinCertificate = {
        ...{ v: 2, networkId: NETWORK, subject, deviceId, serial: deviceId, signingKey, transportKey, role: 'member' },
        ...{ issuedAt: Date.now(), expiresAt: Date.now() + YEAR, signature: '' },
      }
      certificate.signature = toBase64Url(ed25519.sign(utf8(certificatePayload(certificate)), root))
      return certificate
    },
    createKeys(deviceId: string) {
      // One seed gives both keys: Ed25519 derives the signing key from it, and X25519 uses the
      // same bytes as its private scalar. It is returned so that a caller can sign without an
      // engine.
      const seed = ed25519.utils.randomSecretKey()
      const signingKey = toBase64Url(ed25519.getPublicKey(seed))
      return { seed, identity: { deviceId, signingKey, transportKey: toBase64Url(x25519.getPublicKey(seed)) } }
    },
  }
}

/** A service in memory that answers signed requests alone, and keeps whatever media it is given. */
export function createTestService(chunkBytes = 300_000) {
  const authority = createTestAuthority()
  const objects = new Map<string, number[]>()
  // The answer function is declared further down; addDevice reads it only when called, and by then
  // it exists.
  const service = {
    authority,
    objects,
    /** Answers in place of the service, once. */
    next: null as (() => Response) | null,
    async addDevice(deviceId: string) {
      // A new seed at each call, so adding a device id again does not bring back its earlier keys.
      const seed = toBase64Url(crypto.getRandomValues(new Uint8Array(32)))
      const engine = await createSkeinEngine({ seed, context: 'test', deviceId, udp: false })
      const certificate = authority.certify(engine.identity)
      const client = new PortableSkeinClient('http://localhost/', engine, certificate, authority.rootPublicKey, {
        assertCurrent() {},
        verifyCertificate: verifyMobileSkeinCertificate,
        sha256: digest,
        createWebSocket: () => {
          throw new Error('Not in these tests')
        },
        fetch: answer,
      })
      return { engine, client, certificate, recipient: { id: deviceId, transportKey: engine.identity.transportKey } }
    },
  }

  // Rebuilds the signed text from what arrived: the method, the path with its query, and the
  // digest of the body. The authorization header holds the scheme, a space and base64url JSON with
  // the certificate and the proof.
  const isSigned = (path: string, { method, headers, body }: Parameters<SkeinFetch>[1]): boolean => {
    const [scheme, content = ''] = (headers.authorization ?? '').split(' ')
    const { certificate, proof } = JSON.parse(new TextDecoder().decode(fromBase64Url(content)))
    const bytes = typeof body === 'string' ? utf8(body) : (body ?? new Uint8Array())
    const text = requestPayload(method, path, digest(bytes), proof)
    return scheme === 'Skein' && verifyMobileSkeinSignature(certificate.signingKey, text, proof.signature)
  }
  const answer: SkeinFetch = async (url, request) => {
    const path = url.replace('http://localhost', '')
    if (!isSigned(path, request)) return Response.json({ error: { code: 'DENIED' } }, { status: 401 })
    const { next } = service
    // Cleared before the call, so it serves one request. A request denied above leaves it waiting
    // for the next one.
    service.next = null
    if (next) return next()
    // For "/api/skein/media/abc?offset=300000" the id is "abc" and the offset "300000". The bare
    // "/api/skein/media" does not match, which is why creation is handled before the 404.
    const [, id = '', offset] = /\/media\/([^?]+)(?:\?offset=(\d+))?$/.exec(path) ?? []
    const stored = objects.get(id)
    if (path === '/api/skein/media') {
      const created = crypto.randomUUID()
      objects.set(created, [])
      return Response.json({ id: created, chunkBytes })
    }
    if (!stored) return Response.json({ error: { code: 'NOT_FOUND' } }, { status: 404 })
    if (request.method === 'DELETE') return Response.json({ deleted: objects.delete(id) })
    if (request.method === 'PUT') {
      // A chunk counts only if it starts where the stored bytes end. With 300,000 bytes held, a
      // repeat of offset 0 changes nothing and the reply still says 300,000, from which a sender
      // can go on. Pushing byte by byte avoids the limit on arguments that spreading a large chunk
      // would meet.
      if (stored.length === Number(offset)) for (const byte of request.body as Uint8Array) stored.push(byte)
      return Response.json({ received: stored.length })
    }
    // Both ends of a range are inclusive, hence end + 1 in the slice: "bytes=0-99" yields 100
    // bytes. Without the header both are 0, and the reply is the first byte.
    const [start = 0, end = 0] = (request.headers.range ?? '').replace('bytes=', '').split('-').map(Number)
    const headers = { 'content-range': `bytes ${start}-${end}/${stored.length}` }
    return new Response(Uint8Array.from(stored.slice(start, end + 1)), { status: 206, headers })
  }
  return service
}
