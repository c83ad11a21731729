/*
 * Sends proven requests to one sharing service and vets the answers. A request has its path mapped
 * and its body measured, then gets headers with an identity card and a proof, and finally its
 * answer is read up to a limit and parsed as JSON. Requests share the cached card until it nears
 * its end or a 401 drops it. The guard runs again after waits, so that a closed client or a
 * changed account stops the work. Observed requests are the exception: they run on after closing,
 * and their answer is reported before the guard throws.
 */
import { bytesToHex } from '@noble/hashes/utils.js'
import { refusalCode } from 'tamber-shared/http'
import { readBytesUpTo } from 'tamber-shared/limited-answers'
import { parseSecureBase } from 'tamber-shared/secure-url'
import { MAX_CONTROL_BYTES, sharingIdentityPayload } from 'tamber-shared/skein'
import { proveRequest, type SkeinSigner } from 'tamber-shared/skein/client/signed-client'
import { decodeUtf8, encodeRecord, toBase64Url, utf8 } from 'tamber-shared/skein/encodings'
import { stripTrailingSlashes } from 'tamber-shared/skein/sharing/invitations'
import { ApiError } from '@/auth/api-fetch'
import { abortAfter } from '@/lib/abort'
import { CodedError } from '@/lib/coded-error'
import { parseUrl } from '@/lib/parse-url'
import { parseJson } from '@/lib/read-record'
import { httpRequest } from '@/platform/network/http'

const REQUEST_MS = 15_000
const MAX_BODY_BYTES = 16_384
const MAX_CARD_LENGTH = 8_192
const CARD_MARGIN_MS = 30_000
const MAX_CARD_MS = 305_000
/**
 * Captures what follows the prefix. The name must be followed by a slash or the end, so
 * 'shared-tasks-x' does not match.
 */
const SHARED_PATH = /^\/api\/device-link\/((?:shared-tasks|provider-shares)(?:\/.*)?)$/s
const TRANSPORT_PATHS = ['/api/skein/sharing/transport', '/api/skein/sharing/transport/status']

/** The service of somebody else's network refused. */
export class SkeinSharingError extends ApiError {
  constructor(status: number, code: string) {
    super(code, status, code)
    this.name = 'SkeinSharingError'
  }
}

/** The cloud's word that a key belongs to the signed-in account. */
export interface IdentityCard {
  card: string
  expiresAt: string
}
export interface SharingClientOptions {
  base: string
  networkId: string
  rootPublicKey: string
  signer: SkeinSigner
  hash(bytes: Uint8Array): Uint8Array
  /** Throws once the account is another one. */
  assertCurrent(): void
  getIdentityCard(nonce: string): Promise<IdentityCard>
  /** Of a phone that belongs to the network itself. */
  memberAuthorization?: (method: string, path: string, body: string) => Promise<string | null>
  /** The network's key is known already, so that plain HTTP will do. */
  ownerPinnedHttp?: boolean
}
export interface SharingRequest {
  method: string
  body?: unknown
  /** False ends the request. */
  isCurrent?: () => boolean
  signal?: AbortSignal
  /** The key with which a guest will speak to the computer. */
  applicant?: SkeinSigner
  /** Told what the service did, even when nobody else wants to know any more. */
  observeResponse?: (answer: unknown) => void
}

/** Asks the service of one network what it shares with the account, in the account's name. */
export class SkeinSharingClient {
  readonly networkId: string
  readonly rootPublicKey: string
  private readonly base: string
  private readonly options: SharingClientOptions
  /**
   * Holds a request from just before it is sent until it settles. One still building its headers
   * is not in here and is stopped by the guard instead.
   */
  private readonly running = new Set<{ end(): void; isObserved: boolean }>()
  private isClosed = false
  private cached: { card: string; expiresAt: number } | null = null
  /**
   * The card fetch under way, if there is one, so that requests at the same time wait for it
   * together.
   */
  private fetching: Promise<string> | null = null

  constructor(options: SharingClientOptions) {
    if (!parseSecureBase(options.base, options.ownerPinnedHttp)) throw new CodedError('SECURE_SKEIN_URL_REQUIRED')
    this.base = stripTrailingSlashes(options.base)
    this.networkId = options.networkId
    this.rootPublicKey = options.rootPublicKey
    this.options = options
  }

  private assertCurrent(isCurrent?: () => boolean): void {
    // Without an isCurrent the request counts as current; only an explicit false ends it.
    if (this.isClosed || isCurrent?.() === false) throw new CodedError('SKEIN_OWNER_CHANGED')
    this.options.assertCurrent()
  }

  async card(): Promise<string> {
    this.assertCurrent()
    // A card is replaced while it still has 30 seconds left, so that it doesn't run out on the
    // way. One good for 300 seconds is thus reused for about 270.
    if (this.cached && this.cached.expiresAt - Date.now() > CARD_MARGIN_MS) return this.cached.card
    // Cleared after a failure as well, or every later call would get the same rejected promise.
    this.fetching ??= this.fetchCard().finally(() => {
      this.fetching = null
    })
    return this.fetching
  }

  private async fetchCard(): Promise<string> {
    const { hash, signer, getIdentityCard } = this.options
    const { deviceId, signingKey } = signer.identity
    const text = sharingIdentityPayload(this.networkId, this.rootPublicKey, deviceId, signingKey)
    // The nonce is a hash over network, root key, device and signing key, so a card is asked for
    // with exactly this combination.
    const { card, expiresAt } = await getIdentityCard(bytesToHex(hash(utf8(text))))
    this.assertCurrent()
    const until = Date.parse(expiresAt)
    const left = until - Date.now()
    const isCard = typeof card === 'string' && card.length > 0 && card.length <= MAX_CARD_LENGTH
    // An unreadable date makes left NaN, for which both comparisons are false, so the card is
    // refused. Written as left <= 0 || left > MAX_CARD_MS, the test would let it through.
    if (!isCard || !(left > 0 && left <= MAX_CARD_MS)) throw new CodedError('INVALID_SKEIN_IDENTITY_CARD')
    this.cached = { card, expiresAt: until }
    return card
  }

  async request(path: string, request: SharingRequest): Promise<unknown> {
    const { method, body, isCurrent, signal, observeResponse } = request
    const guard = () => this.assertCurrent(isCurrent)
    guard()
    const sentPath = this.pathFor(path, method)
    const text = body === undefined ? '' : JSON.stringify(body)
    // Counts bytes, not characters: an 'é' takes two.
    if (utf8(text).length > MAX_BODY_BYTES) throw new CodedError('SHARING_REQUEST_TOO_LARGE')
    const headers = await this.headersFor(method, sentPath, text, request, guard)

    // The time starts only here, so waiting for a card or a signature does not use up the 15
    // seconds.
    const limit = abortAfter(REQUEST_MS, signal)
    const entry = { end: limit.end, isObserved: observeResponse !== undefined }
    this.running.add(entry)
    try {
      // A redirect is to fail, because following it would carry the card and the proof to an
      // address that pathFor never checked.
      const response = await httpRequest(this.base + sentPath, {
        ...{ method, headers, redirect: 'error' as const, signal: limit.signal },
        ...(text && { body: text }),
        mayBePlain: this.options.ownerPinnedHttp,
      })
      // An observed request skips the checks in between, so its answer is still read after the
      // client has closed.
      const check = observeResponse ? () => {} : guard
      check()
      const body = await readBytesUpTo(response, MAX_CONTROL_BYTES)
      check()
      if (!body) throw new CodedError('SHARING_RESPONSE_TOO_LARGE')
      const answer = parseJson(decodeUtf8(body))
      if (answer === undefined) throw new CodedError('INVALID_SHARING_RESPONSE')
      // Must come before the guard, which throws for a closed client and would keep the observer
      // from hearing of it.
      if (response.ok) observeResponse?.(answer)
      guard()
      if (response.ok) return answer
      // Only the next request fetches a new card; this one is not repeated.
      if (response.status === 401) this.cached = null
      throw new SkeinSharingError(response.status, refusalCode(answer) ?? 'SKEIN_SHARING_FAILED')
    } finally {
      limit.end()
      this.running.delete(entry)
    }
  }

  /** The only paths that lead to such a service. */
  private pathFor(path: string, method: string): string {
    const shared = SHARED_PATH.exec(path)?.[1]
    // '/api/device-link/shared-tasks/a%3Ab/leave' becomes
    // '/api/skein/sharing/shared-tasks/a%3Ab/leave', while the transport paths stay as they are.
    const sent = shared ? `/api/skein/sharing/${shared}` : TRANSPORT_PATHS.includes(path) && path
    // Parsing resolves '..', so such a path no longer equals itself and is refused. A base with a
    // path of its own fails here too.
    const isPlain = sent && !/[?#]/.test(sent) && parseUrl(this.base + sent)?.pathname === sent
    if (!isPlain || (method !== 'GET' && method !== 'POST')) throw new CodedError('INVALID_SKEIN_SHARING_RESOURCE')
    return sent
  }

  private async headersFor(
    method: string,
    path: string,
    text: string,
    { applicant }: SharingRequest,
    guard: () => void,
  ): Promise<Record<string, string>> {
    const { networkId } = this
    const { signer, hash, memberAuthorization } = this.options
    const { deviceId, signingKey } = signer.identity
    const digest = toBase64Url(hash(utf8(text)))
    // The proof covers the mapped path and the digest of the very text that is sent, so neither
    // may change afterwards.
    const prove = (engine: SkeinSigner) => proveRequest(engine, { method, path, digest }, guard)
    const card = await this.card()
    guard()
    const identity = { networkId, deviceId, signingKey, card, proof: await prove(signer) }
    const member = await memberAuthorization?.(method, path, text)
    guard()
    // The guest's key may differ from the signer's, but it has to belong to the same device.
    if (applicant && applicant.identity.deviceId !== deviceId) throw new CodedError('APPLICANT_DEVICE_MISMATCH')
    return {
      authorization: `SkeinIdentity ${encodeRecord(identity)}`,
      ...(member && { 'x-skein-authorization': member }),
      ...(applicant && { 'x-skein-applicant': encodeRecord(await prove(applicant)) }),
      ...(text && { 'content-type': 'application/json' }),
    }
  }

  close(): void {
    // Set before the others are ended, so that whatever wakes up meets a guard that throws.
    this.isClosed = true
    this.cached = null
    for (const { end, isObserved } of this.running) if (!isObserved) end()
  }
}
