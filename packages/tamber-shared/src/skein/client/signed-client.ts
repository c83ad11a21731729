/*
 * Builds, signs and sends a device's requests to the service: JSON calls, media bytes and the
 * WebSocket handshake. They go the same way: `path` adds the prefix, the body is hashed,
 * `proveRequest` signs method, path and digest, and the proof travels in the `authorization`
 * header. Root key and identity are fixed at construction, while signer and certificate can be
 * replaced together. The caller's `assertCurrent` is asked again after waits, so that an answer
 * meant for a former state is thrown away. A `delegation` changes the path, the header and the
 * checks to those of a guest.
 */
import { abortAfter } from '../../abort.ts'
import { refusalCode } from '../../http.ts'
import { isRecord } from '../../is-record.ts'
import { isLoopbackUrl } from '../../secure-url.ts'
import { guestRequestPath, MAX_MEDIA_BINARY_CHUNK_BYTES, requestPayload } from '../../skein.ts'
import { MAX_CLOCK_AHEAD_MS, type SkeinCertificate, type SkeinDirectoryDevice } from '../certificates.ts'
import { delegationRequestPolicyValid, delegationVisibleTo, type SkeinDelegation } from '../delegations.ts'
import { encodeRecord, fromBase64Url, utf8 } from '../encodings.ts'
import type { SkeinEngine, SkeinEngineIdentity } from '../engine/engine-types.ts'
import { SkeinError } from '../skein-error.ts'
import { PortableUplink, type UplinkWebSocket } from '../uplink.ts'
import type { VerifyCertificate, VerifyDelegation } from './socket-types.ts'

const REQUEST_MS = 10_000
const MEDIA_REQUEST_MS = 60_000
/**
 * The most requests for a delegation that a directory may list for a device of the account; for a
 * guest the limit is 0.
 */
const MAX_DELEGATION_REQUESTS = 128
/**
 * Base64url carries 6 bits in a character, so the 18 bytes below fill exactly 24 characters (18 *
 * 8 / 6).
 */
const NONCE_LENGTH = 24
const NONCE_BYTES = 18

export type SkeinSigner = Pick<SkeinEngine, 'identity' | 'sign' | 'random'>

/** A request that the network's service refused, or that got no answer (status 0). */
export class PortableSkeinClientError extends SkeinError {
  readonly status: number

  constructor(status: number, code: string) {
    super(code)
    this.name = 'PortableSkeinClientError'
    this.status = status
  }
}

export interface SkeinHttpRequest {
  method: string
  headers: Record<string, string>
  body?: string | Uint8Array<ArrayBuffer>
  /**
   * A redirect makes the fetch fail, so the signed header isn't carried on to another address.
   */
  redirect: 'error'
  signal: AbortSignal
}
export type SkeinFetch = (url: string, request: SkeinHttpRequest) => Promise<Response>

export interface SignedClientOptions {
  /** Throws once the account, the relay or the settings are others; asked before and after every wait. */
  assertCurrent(): void
  verifyCertificate: VerifyCertificate
  /** Without it no delegation is trusted. */
  verifyDelegation?: VerifyDelegation
  /** Base64url. May be the platform's own: bodies have megabytes. */
  sha256(bytes: Uint8Array<ArrayBuffer>): string | Promise<string>
  /**
   * The handshake needs an `authorization` header, which a browser's own WebSocket constructor
   * can't set, so the caller has to supply the socket.
   */
  createWebSocket(url: string, headers: Record<string, string>): UplinkWebSocket & { binaryType: string }
  fetch?: SkeinFetch
  /** Makes this the client of a guest. */
  delegation?: SkeinDelegation
  /** The owner's key is known already, so that the service proves itself also over plain HTTP. */
  ownerPinnedHttp?: boolean
}

/** The only door to the network's service: the device signs each request, and what the service says of others is checked. */
export class PortableSkeinClient {
  readonly base: string
  readonly identity: SkeinEngineIdentity
  readonly rootPublicKey: string
  private readonly options: SignedClientOptions
  private signer: SkeinSigner
  private active: SkeinCertificate

  constructor(
    baseUrl: string,
    signer: SkeinSigner,
    certificate: SkeinCertificate,
    rootPublicKey: string,
    options: SignedClientOptions,
  ) {
    this.base = secureBase(baseUrl, options.ownerPinnedHttp ?? false)
    this.signer = signer
    this.identity = signer.identity
    this.rootPublicKey = rootPublicKey
    this.options = options
    const { delegation, verifyCertificate, verifyDelegation } = options
    // A guest holds its host's certificate, which can't name the guest's keys. So the delegation
    // must name them, and it must have been issued under this very certificate. Without a
    // delegation the certificate itself has to match the identity.
    const isOwn = delegation
      ? !!verifyDelegation?.(rootPublicKey, delegation) &&
        delegation.guestDeviceId === this.identity.deviceId &&
        delegation.guestSigningKey === this.identity.signingKey &&
        delegation.guestTransportKey === this.identity.transportKey &&
        delegation.issuerCertificate.signature === certificate.signature
      : isSameDevice(certificate, this.identity)
    if (!verifyCertificate(rootPublicKey, certificate) || !isOwn) throw new SkeinError('IDENTITY_CERTIFICATE_MISMATCH')
    // A frozen copy: later changes to the caller's object don't reach the certificate that was
    // checked.
    this.active = Object.freeze({ ...certificate })
  }

  /** A guest's is the certificate of its host. */
  get certificate(): SkeinCertificate {
    return this.active
  }
  get delegation(): SkeinDelegation | undefined {
    return this.options.delegation
  }
  assertCurrent(): void {
    this.options.assertCurrent()
  }

  /** Takes a renewed certificate; the device and its keys stay. */
  replaceCredentials(signer: SkeinSigner, certificate: SkeinCertificate): void {
    this.assertCurrent()
    const { networkId, subject } = this.active
    const isSame =
      this.options.verifyCertificate(this.rootPublicKey, certificate) &&
      certificate.networkId === networkId &&
      certificate.subject === subject &&
      isSameDevice(certificate, this.identity) &&
      isSameDevice(signer.identity, this.identity)
    // Thrown before either field is assigned, so a refused renewal leaves the old signer and
    // certificate together.
    if (!isSame) throw new SkeinError('SKEIN_IDENTITY_CHANGED')
    this.signer = signer
    this.active = Object.freeze({ ...certificate })
  }

  /** The value of the "authorization" header by which this device proves that the request is its own. */
  async header(method: string, path: string, body = ''): Promise<string> {
    return this.headerFor(method, path, await this.options.sha256(new Uint8Array(utf8(body))))
  }

  private async headerFor(method: string, path: string, digest: string): Promise<string> {
    const { delegation } = this.options
    // The signed path of a guest also binds the network and the delegation, which its header names
    // in place of a certificate.
    const signedPath = delegation ? guestRequestPath(path, delegation.networkId, delegation.id) : path
    const proof = await proveRequest(this.signer, { method, path: signedPath, digest }, () => this.assertCurrent())
    // `active` is read after the wait for the signature. A certificate renewed meanwhile still
    // fits, because a renewal must keep the same keys.
    return delegation
      ? `SkeinGuest ${encodeRecord({ networkId: delegation.networkId, delegationId: delegation.id, proof })}`
      : `Skein ${encodeRecord({ certificate: this.active, proof })}`
  }

  async request(
    method: string,
    path: string,
    body?: unknown,
    { signal }: { signal?: AbortSignal } = {},
  ): Promise<unknown> {
    const fullPath = this.path(path)
    // Serialized once: the text that is hashed for the signature is the very text that is sent.
    const text = body === undefined ? '' : JSON.stringify(body)
    const headers = {
      authorization: await this.header(method, fullPath, text),
      ...(text && { 'content-type': 'application/json' }),
    }
    // Begins after signing, so a slow signer uses up none of the ten seconds; reading the answer's
    // body does count.
    const limit = abortAfter(REQUEST_MS, signal)
    let response: Response | undefined
    let answer: unknown
    try {
      const request: SkeinHttpRequest = { method, headers, redirect: 'error', signal: limit.signal }
      response = await this.send(fullPath, text ? { ...request, body: text } : request)
      this.assertCurrent()
      answer = await response.json()
    } catch (error) {
      // Comes before the sorting of errors, so that a failed check inside the `try` isn't reported
      // as a refusal by the service.
      this.assertCurrent()
      // The caller's own abort is passed on unchanged, not taken for a timeout.
      if (signal?.aborted) throw error
      // The refusal had a body that couldn't be read, such as an HTML page with status 502; the
      // status is worth keeping all the same.
      if (response && response.status >= 400)
        throw new PortableSkeinClientError(response.status, 'SKEIN_REQUEST_FAILED')
      // Must stand before the network test, whose pattern also matches the abort error that an
      // expired limit can cause.
      if (limit.hasExpired()) throw new PortableSkeinClientError(0, 'SKEIN_REQUEST_TIMEOUT')
      if (isNetworkFailure(error)) throw new PortableSkeinClientError(0, 'SKEIN_NETWORK_ERROR')
      throw error
    } finally {
      limit.done()
    }
    this.assertCurrent()
    if (response.ok) return answer
    // Reached when a refusal had readable JSON: status 429 with the code `TOO_MANY` keeps both,
    // and an answer without a usable code gets the general one.
    throw new PortableSkeinClientError(response.status, refusalCode(answer) ?? 'SKEIN_REQUEST_FAILED')
  }

  /** The account's devices, each with the certificate that proves it. */
  async directory(): Promise<SkeinDirectoryDevice[]> {
    const answer = await this.request('GET', '/directory')
    if (isRecord(answer) && answer.rootPublicKey === this.rootPublicKey && Array.isArray(answer.devices)) {
      const devices: SkeinDirectoryDevice[] = answer.devices
      if (this.trustedDirectory(devices, [])) return devices
    }
    // One bad entry condemns the whole list, unlike in `Roster.rebuild`, which leaves out only
    // that entry.
    throw new SkeinError('UNTRUSTED_DIRECTORY')
  }

  /** Whether all of it is what a network of this device's own could say. */
  trustedDirectory(
    devices: readonly unknown[],
    delegations: readonly unknown[],
    requests: readonly unknown[] = [],
  ): boolean {
    const { active, identity, rootPublicKey } = this
    const { delegation: own, verifyDelegation } = this.options
    // The signature is checked first, and only then are the fields of the unknown value read.
    // Without `verifyDelegation` a single delegation is enough to make the directory untrusted.
    const isVisible = (delegation: unknown) =>
      !!verifyDelegation?.(rootPublicKey, delegation) &&
      (delegation as SkeinDelegation).networkId === active.networkId &&
      delegationVisibleTo(delegation as SkeinDelegation, identity, own)
    // Empty lists pass. With 128 requests a directory is still accepted for a device of the
    // account, with 129 it isn't. For a guest, `active` is the host's certificate, so the devices
    // must be of the host's account.
    return (
      devices.every((device) => isRecord(device) && this.isOfThisAccount(device.certificate)) &&
      delegations.every(isVisible) &&
      requests.length <= (own ? 0 : MAX_DELEGATION_REQUESTS) &&
      requests.every((request) => delegationRequestPolicyValid(request, active))
    )
  }

  /** Issued to a device of the account, though it may have lapsed since. */
  isOfThisAccount(certificate: unknown): certificate is SkeinCertificate {
    if (!isRecord(certificate)) return false
    const { issuedAt, networkId, subject } = certificate as unknown as SkeinCertificate
    // Held against its own issue date, a certificate passes even after it has lapsed, but so would
    // one dated far ahead. The second condition therefore limits how far `issuedAt` may lie in the
    // future.
    return (
      this.options.verifyCertificate(this.rootPublicKey, certificate, issuedAt) &&
      issuedAt <= Date.now() + MAX_CLOCK_AHEAD_MS &&
      networkId === this.active.networkId &&
      subject === this.active.subject
    )
  }

  /** `consume` reads the answer's body; whatever it leaves is let go. */
  async mediaRequest<Result>(
    method: string,
    path: string,
    consume: (response: Response) => Result | Promise<Result>,
    { body, range, signal }: { body?: Uint8Array<ArrayBuffer>; range?: string; signal?: AbortSignal } = {},
  ): Promise<Result> {
    const fullPath = this.path(path)
    // Without a body the digest is that of zero bytes; it is signed in either case, but sent as a
    // header only beside a body.
    const digest = await this.options.sha256(body ?? new Uint8Array())
    const headers = {
      authorization: await this.headerFor(method, fullPath, digest),
      ...(body && { 'content-type': 'application/octet-stream', 'x-skein-content-sha256': digest }),
      ...(range && { range }),
    }
    // The minute covers `consume` too, so a slow reader can run into it. Errors aren't translated
    // here as in `request`: a timeout or a failed fetch reaches the caller as it was thrown.
    const limit = abortAfter(MEDIA_REQUEST_MS, signal)
    try {
      const request: SkeinHttpRequest = { method, headers, redirect: 'error', signal: limit.signal }
      const response = await this.send(fullPath, body ? { ...request, body } : request)
      this.assertCurrent()
      // The body of a refusal isn't read, so the code is the same for each and only the status
      // tells them apart.
      if (!response.ok) throw new PortableSkeinClientError(response.status, 'SKEIN_MEDIA_REQUEST_FAILED')
      // Awaited, so that the limit below ends only once the reading is over.
      const result = await consume(response)
      this.assertCurrent()
      return result
    } finally {
      limit.end()
    }
  }

  async putMediaChunk(
    id: string,
    offset: number,
    bytes: Uint8Array<ArrayBuffer>,
    signal?: AbortSignal,
  ): Promise<unknown> {
    const isChunk = Number.isSafeInteger(offset) && offset >= 0 && bytes.length > 0
    // An offset of 0 and a chunk of exactly the maximum size are fine; an empty chunk is not.
    if (!isChunk || bytes.length > MAX_MEDIA_BINARY_CHUNK_BYTES) throw new SkeinError('INVALID_MEDIA_CHUNK')
    // The offset belongs to the signed path, so a proof holds for this position alone. Escaping
    // keeps an id such as `a/b` within one segment, as `a%2Fb`.
    const path = `/media/${encodeURIComponent(id)}?offset=${offset}`
    return this.mediaRequest('PUT', path, (response) => response.json(), { body: bytes, signal })
  }

  withMediaResponse<Result>(
    id: string,
    range: string,
    consume: (response: Response) => Result | Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> {
    return this.mediaRequest('GET', `/media/${encodeURIComponent(id)}`, consume, { range, signal })
  }

  async connect(): Promise<PortableUplink> {
    const path = this.path('/ws')
    const authorization = await this.header('GET', path)
    const socket = this.options.createWebSocket(this.base.replace(/^http/, 'ws') + path, { authorization })
    // Makes binary messages arrive as ArrayBuffers, not Blobs, and is set before the uplink takes
    // over the socket.
    socket.binaryType = 'arraybuffer'
    return PortableUplink.open(socket, this)
  }

  private path(path: string): string {
    return `/api/skein${this.options.delegation ? '/guest' : ''}${path}`
  }
  private send(path: string, request: SkeinHttpRequest): Promise<Response> {
    // Called without a receiver, so a `fetch` that relies on its `this` must be bound before it is
    // passed in.
    return (this.options.fetch ?? (fetch as SkeinFetch))(this.base + path, request)
  }
}

/** A device's word that it sends this very request. `check` runs before and after each wait. */
export async function proveRequest(
  signer: SkeinSigner,
  { method, path, digest }: { method: string; path: string; digest: string },
  check: () => void,
) {
  // Also covers the wait for the digest, which callers compute just before.
  check()
  const random = await signer.random()
  check()
  // Counted in decoded bytes: 16 would be refused, while 32 are accepted and cut to the first 24
  // characters.
  if (fromBase64Url(random).length < NONCE_BYTES) throw new SkeinError('INVALID_NATIVE_RANDOM')
  // The time is taken after the wait for random bytes, so a slow source doesn't age the proof.
  const unsigned = { at: Date.now(), nonce: random.slice(0, NONCE_LENGTH) }
  const signature = await signer.sign(requestPayload(method, path, digest, unsigned))
  // A signature that was finished too late is not handed out.
  check()
  return { ...unsigned, signature }
}

function secureBase(baseUrl: string, ownerPinnedHttp: boolean): string {
  // Allows a scheme, a host with an optional port, and a path. User names, queries, fragments and
  // spaces fail here, whatever the scheme.
  const parts = /^(https?):\/\/[^/?#@\s]+(?:\/[^?#\s]*)?$/i.exec(baseUrl)
  const isSecure = parts?.[1]?.toLowerCase() === 'https' || isLoopbackUrl(baseUrl) || ownerPinnedHttp
  // A pinned key or a loopback address excuses plain HTTP, but not an address of the wrong shape.
  if (!parts || !isSecure) throw new SkeinError('SECURE_SKEIN_URL_REQUIRED')
  return baseUrl.replace(/\/+$/, '')
}

/**
 * The same id with another key counts as another device.
 */
const isSameDevice = (one: SkeinEngineIdentity, other: SkeinEngineIdentity): boolean =>
  one.deviceId === other.deviceId && one.signingKey === other.signingKey && one.transportKey === other.transportKey

/** Platforms name these differently; what isn't one of them is a fault of the answer. */
const isNetworkFailure = (error: unknown): boolean =>
  error instanceof TypeError || (error instanceof Error && /abort|network/i.test(`${error.name} ${error.message}`))
