/*
 * Checks the messages by which a phone and a computer introduce themselves before a plugin
 * sign-in, and builds the text that the computer signs over them. The phone's hello carries a
 * nonce, a key and the wanted action; the reply adds the computer's key, ids and expiry. The
 * transcript joins both with the known peer identity and the phone's id. Each reader throws on
 * anything malformed, and none of them compares a time with the clock.
 */
import { PLUGIN_OAUTH_TRANSCRIPT_LABEL } from '../plugins.ts'
import { matches } from '../read-record.ts'
import {
  oauthExact,
  oauthId,
  oauthNonce,
  oauthPublicKey,
  oauthWispId,
  type PluginOauthAction,
  parsePluginOauthAction,
  unavailable,
} from './records.ts'

/** Who the computer is, as long as it runs. */
export interface PluginOauthPublicIdentity {
  version: 1
  publicKey: string
  bootId: string
}
export interface PluginOauthPeerIdentity extends PluginOauthPublicIdentity {
  realm: 'cn' | 'global'
  deviceId: string
  membershipId: string
  observedAtMs: number
  expiresAtMs: number
}
export interface PluginOauthHello {
  op: 'hello'
  version: 3
  nonce: string
  publicKey: string
  action: PluginOauthAction
}
export interface PluginOauthHelloReply {
  version: 3
  id: string
  publicKey: string
  bootId: string
  wispId: string
  expiresAtMs: number
  signature: string
}

const PUBLIC_KEYS = ['version', 'publicKey', 'bootId']

export function parsePluginOauthPublicIdentity(value: unknown): PluginOauthPublicIdentity {
  const { version, publicKey, bootId } = oauthExact(value, PUBLIC_KEYS)
  if (version !== 1 || !oauthPublicKey(publicKey) || !oauthId(bootId)) throw unavailable()
  // Hands back the very object it was given, so later changes to that object show in the result.
  return value as PluginOauthPublicIdentity
}

export function parsePluginOauthPeerIdentity(value: unknown): PluginOauthPeerIdentity {
  const keys = [...PUBLIC_KEYS, 'realm', 'deviceId', 'membershipId', 'observedAtMs', 'expiresAtMs']
  const { version, publicKey, bootId, realm, deviceId, membershipId, observedAtMs, expiresAtMs } = oauthExact(
    value,
    keys,
  )
  // Picks out the three shared fields into a new record, because the exact key check would refuse
  // the full peer record with its extra keys.
  parsePluginOauthPublicIdentity({ version, publicKey, bootId })
  const isKnown = (realm === 'cn' || realm === 'global') && oauthId(deviceId) && oauthId(membershipId)
  // The times need only be safe integers; their order and whether they have passed are not judged
  // here.
  if (!isKnown || !Number.isSafeInteger(observedAtMs) || !Number.isSafeInteger(expiresAtMs)) throw unavailable()
  return value as PluginOauthPeerIdentity
}

export function parsePluginOauthHello(value: unknown): PluginOauthHello {
  const { op, version, nonce, publicKey, action } = oauthExact(value, ['op', 'version', 'nonce', 'publicKey', 'action'])
  const parsed = parsePluginOauthAction(action)
  if (op !== 'hello' || version !== 3 || !oauthNonce(nonce) || !oauthPublicKey(publicKey) || !parsed)
    throw unavailable()
  // Carries the parsed action, not the raw one, unlike the other readers here, which return their
  // input object.
  return { op, version, nonce, publicKey, action: parsed }
}

export function parsePluginOauthHelloReply(value: unknown): PluginOauthHelloReply {
  const keys = ['version', 'id', 'publicKey', 'bootId', 'wispId', 'expiresAtMs', 'signature']
  const { version, id, publicKey, bootId, wispId, expiresAtMs, signature } = oauthExact(value, keys)
  const areNamed = oauthId(id) && oauthId(bootId) && oauthWispId(wispId) && oauthPublicKey(publicKey)
  // 86 base64url characters hold 64 bytes without padding. This tests the form; checking the
  // signature needs the transcript.
  const isSigned = matches(/^[A-Za-z0-9_-]{86}$/, signature)
  if (version !== 3 || !areNamed || !isSigned || !Number.isSafeInteger(expiresAtMs)) throw unavailable()
  return value as PluginOauthHelloReply
}

/** Everything that both sides have said: what the computer signs, so that nobody between them can change a word. */
export function pluginOauthTranscript(
  hello: PluginOauthHello,
  reply: Omit<PluginOauthHelloReply, 'signature'>,
  identity: PluginOauthPeerIdentity,
  phoneId: string,
): string {
  // Order and content are part of the contract: signer and verifier must build the identical
  // string, so any added, moved or retyped entry breaks verification. JSON quoting keeps
  // neighbours apart: "ab","c" and "a","bc" give different texts. Two computer keys appear, the
  // identity's and the reply's, and bootId is taken from the reply.
  return JSON.stringify([
    PLUGIN_OAUTH_TRANSCRIPT_LABEL,
    identity.realm,
    identity.membershipId,
    identity.deviceId,
    phoneId,
    identity.publicKey,
    reply.bootId,
    hello.nonce,
    hello.publicKey,
    reply.publicKey,
    reply.id,
    reply.expiresAtMs,
    hello.action.requestId,
    hello.action.actionId,
    hello.action.expectedRevision,
    reply.wispId,
  ])
}
