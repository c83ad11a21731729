/*
 * Opens a sealed conversation with the computer: it asks who the computer is, has it sign a
 * greeting, and then sends each request in a box. `openMobilePluginOauthSession` makes sure that
 * the computer is the wanted one and belongs to the signed-in account;
 * `authenticateMobilePluginOauth` then verifies the greeting and pins the identity before it gives
 * out a session. `assertCurrent` runs again after the computer's answers, so that a result nobody
 * waits for goes unused; only a cancel does without it.
 */
import { encodeBase64Url } from 'tamber-shared/base64url'
import {
  type PluginOauthHello,
  type PluginOauthPeerIdentity,
  parsePluginOauthHelloReply,
  parsePluginOauthPeerIdentity,
  pluginOauthTranscript,
} from 'tamber-shared/plugin-channel/greeting'
import { oauthExact, PLUGIN_OAUTH_TTL_MS, type PluginOauthAction } from 'tamber-shared/plugin-channel/records'
import type { PluginOauthRequest } from 'tamber-shared/plugin-channel/requests'
import { PLUGIN_OAUTH_SESSION_LABEL_PREFIX } from 'tamber-shared/plugins'
import { accountVaultKey } from '@/auth/account-key'
import type { MobileAuthOwner } from '@/auth/auth-owner'
import { CodedError } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { secureStore } from '@/platform/storage/secure-store'
import { pinMobilePluginIdentity } from './identity-pin'
import { MobileOauthBox } from './mobile-oauth-box'
import { type PluginOauthCrypto, pluginOauthPlatformCrypto } from './platform-crypto'
import { verifyOauthSignature } from './public-keys'

/**
 * How far the computer's clock may run ahead of the phone's before its times are refused.
 */
const CLOCK_TOLERANCE_MS = 1_000
const IDENTITY_LIFE_MS = 60_000
const NONCE_BYTES = 32
const unavailable = () => new CodedError('OAUTH_BRIDGE_UNAVAILABLE')

/** Sends one request to the computer's channel. `isCancel`: it only gives up what was begun. */
export type PluginChannelInvoke = (request: object, isCancel: boolean) => Promise<unknown>
export interface PluginOauthSession {
  request(request: PluginOauthRequest): Promise<unknown>
  /** Nothing sealed in this session can be read any more. */
  dispose(): void
}

interface Conversation {
  /** The phone's own device id. */
  peer: string
  wispId: string
  action: PluginOauthAction
  invoke: PluginChannelInvoke
  /** Throws once nobody waits for the result. */
  assertCurrent(): void
}
interface OpenOptions extends Conversation {
  deviceId: string
  owner: MobileAuthOwner
}

/** Opens a conversation that only this account's computer can read. */
export async function openMobilePluginOauthSession(options: OpenOptions): Promise<PluginOauthSession> {
  const { deviceId, owner, peer, assertCurrent, invoke } = options
  const target = parsePluginOauthPeerIdentity(await invoke({ op: 'identity', version: 3 }, false))
  assertCurrent()
  const { realm, membershipId } = target
  // The account key is reckoned from realm and id together, so a matching id alone is not enough.
  const isOwn = membershipId === owner.accountId && accountVaultKey(realm, membershipId) === owner.accountKey
  if (target.deviceId !== deviceId || !isOwn) throw unavailable()
  const store = {
    get: secureStore.getItem,
    // The pin is stored under this phone's own id, so it would be of no use on another device.
    set: (key: string, value: string) => secureStore.setItem(key, value, { thisDeviceOnly: true }),
  }
  return authenticateMobilePluginOauth({
    ...options,
    crypto: pluginOauthPlatformCrypto,
    target,
    trustIdentity: (identity, check) => pinMobilePluginIdentity(store, identity, peer, check),
  })
}

interface AuthenticateOptions extends Conversation {
  crypto: PluginOauthCrypto
  target: PluginOauthPeerIdentity
  trustIdentity(identity: PluginOauthPeerIdentity, check: () => void): Promise<void>
  now?: () => number
}

export async function authenticateMobilePluginOauth(options: AuthenticateOptions): Promise<PluginOauthSession> {
  const { crypto, target, peer, wispId, action, invoke, assertCurrent, now = Date.now } = options
  assertCurrent()
  // Observed at 100 000 and expiring at 150 000, an identity passes while the phone's clock reads
  // 99 000 to 149 999. An expiry beyond 160 000 is refused at any time.
  const isFresh =
    target.observedAtMs <= now() + CLOCK_TOLERANCE_MS &&
    now() - target.observedAtMs <= IDENTITY_LIFE_MS &&
    target.expiresAtMs > now() &&
    target.expiresAtMs <= target.observedAtMs + IDENTITY_LIFE_MS
  if (!isFresh) throw unavailable()
  const box = new MobileOauthBox(crypto)
  const nonce = () => encodeBase64Url(crypto.random(NONCE_BYTES))
  try {
    const hello: PluginOauthHello = { op: 'hello', version: 3, nonce: nonce(), publicKey: box.publicKey, action }
    const reply = parsePluginOauthHelloReply(await invoke(hello, false))
    assertCurrent()
    // A signature cannot cover itself, so the transcript is built from the rest of the reply.
    const { signature, ...said } = reply
    const lasts = reply.expiresAtMs > now() && reply.expiresAtMs <= now() + PLUGIN_OAUTH_TTL_MS + CLOCK_TOLERANCE_MS
    // The identity's expiry is looked at again because the greeting took time. The boot id ties
    // the greeting to the identity read before it.
    const isMeant = target.expiresAtMs > now() && reply.bootId === target.bootId && reply.wispId === wispId
    const transcript = pluginOauthTranscript(hello, said, target, peer)
    if (!lasts || !isMeant || !verifyOauthSignature(target.publicKey, signature, transcript)) throw unavailable()
    // Comes after the signature check on purpose: the first key stored is the one that counts, so
    // an unproven one would shut out the real computer from then on.
    await options.trustIdentity(target, assertCurrent)
    assertCurrent()

    // The reply's id is part of the label, so each conversation has keys and contexts of its own.
    const label = `${PLUGIN_OAUTH_SESSION_LABEL_PREFIX}${reply.id}`
    return {
      dispose: () => box.dispose(),
      async request(request) {
        const isCancel = request.op === 'cancel'
        // A cancel is sent even when nobody waits any longer, as that is just when it is needed.
        // The expiry below still holds for it.
        if (!isCancel) assertCurrent()
        if (now() >= reply.expiresAtMs) throw unavailable()
        const asked = nonce()
        // Requests go out as `callback` and answers come back as `offer`, so a request sent back
        // unchanged does not open as an answer.
        const sealed = await box.seal(reply.publicKey, label, 'callback', { nonce: asked, request })
        const answer = oauthExact(await invoke({ op: 'exchange', id: reply.id, box: sealed }, isCancel), ['box'])
        if (!isCancel) assertCurrent()
        const opened = await box.open(reply.publicKey, label, 'offer', answer.box)
        const isAccepted = asRecord(opened)?.ok === true
        // The expected fields depend on `ok`: only an accepted answer has a `result`.
        const result = oauthExact(opened, isAccepted ? ['nonce', 'ok', 'result'] : ['nonce', 'ok'])
        // Answers within one conversation share a key, so the nonce is what ties this one to its
        // request.
        if (!isAccepted || result.nonce !== asked) throw unavailable()
        return result.result
      },
    }
  } catch (error) {
    // The caller has received nothing to dispose yet, so the private key must be wiped here.
    box.dispose()
    throw error
  }
}
