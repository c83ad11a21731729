/*
 * Sets the limits and labels of the skein protocol and builds the exact texts that are signed. The
 * payload builders list their fields in a fixed order and hand them to one helper, which makes a
 * JSON array headed by the name of the use. Whoever signs and whoever verifies must arrive at the
 * same string, so a changed order, name or field type makes existing signatures fail.
 */
import { IDENTIFIER } from './identifiers.ts'

export const ID_PATTERN = IDENTIFIER
/**
 * Thirty days. certificatePolicyValid applies it to networks whose id does not begin with
 * 'private:'.
 */
export const CERT_LIFETIME_MS = 2_592_000_000
/**
 * Seven days.
 */
export const MAX_DELEGATION_LIFETIME_MS = 604_800_000
export const MAX_CONTROL_BYTES = 4_194_304
export const MAX_DATAGRAM_FRAME_BYTES = 131_072
export const MEDIA_ENCRYPTED_HEADER_BYTES = 128
export const MEDIA_PLAINTEXT_CHUNK_BYTES = 262_144
export const MAX_MEDIA_OBJECT_BYTES = 2_147_614_848
export const MAX_MEDIA_BINARY_CHUNK_BYTES = 4_194_304

export const SKEIN_LABELS = {
  delegation: 'zephyn-skein-delegation-v2',
  deviceSigning: 'zephyn-skein-device-signing-v2',
  identityVault: 'zephyn-skein-identity-vault-v2',
  directoryCache: 'zephyn-skein-directory-cache-v2',
  lanRecord: 'zephyn-skein-lan-record-v2',
  officialMediaSlot: 'zephyn-skein-official-media-slot-v2',
  pushScope: 'zephyn-skein-push-scope-v2',
  sharingOrigins: 'zephyn-skein-sharing-origins-v2',
  sharingMediaSlot: 'zephyn-skein-sharing-media-slot-v2',
  sharingBusiness: 'zephyn-skein-sharing-business-v2',
  sharingTransport: 'zephyn-skein-sharing-transport-v2',
}

/**
 * JSON keeps the borders between fields: 'a', 'bc' and 'ab', 'c' give different texts, where plain
 * joining would give the same. The name in front keeps a text for one use from matching another.
 * An undefined field is written as null.
 */
const text = (use: string, ...fields: unknown[]) => JSON.stringify([`zephyn-skein-${use}-v2`, ...fields])
interface Keys {
  networkId: string
  deviceId: string
  signingKey: string
  transportKey: string
}
interface Certificate extends Keys {
  v: number
  subject: string
  serial: string
  role: string
  issuedAt: number
  expiresAt: number
}

/**
 * The fields are named one by one, so a signature or any extra property on the object passed in
 * stays out of the text.
 */
export const certificatePayload = (c: Certificate) =>
  text(
    'certificate',
    c.v,
    c.networkId,
    c.subject,
    c.deviceId,
    c.serial,
    c.signingKey,
    c.transportKey,
    c.role,
    c.issuedAt,
    c.expiresAt,
  )
/**
 * Time and nonce are part of the text, so a signature made for one nonce does not fit a request
 * with another.
 */
export const requestPayload = (method: string, path: string, digest: string, proof: { at: number; nonce: string }) =>
  text('request', method, path, digest, proof.at, proof.nonce)
/** Only signed, never sent. */
export const guestRequestPath = (path: string, networkId: string, delegationId: string) =>
  `${path}${path.includes('?') ? '&' : '?'}networkId=${encodeURIComponent(networkId)}&delegationId=${encodeURIComponent(delegationId)}`
/**
 * The boolean stays a JSON boolean: true and the string 'true' give different texts.
 */
export const transportModePayload = (p: {
  v: number
  deviceId: string
  to: string
  requestId: string
  enabled: boolean
  at: number
}) => text('transport-mode', p.v, p.deviceId, p.to, p.requestId, p.enabled, p.at)
export const joinPayload = (r: Keys & { requestId: string; joinCode: string; name: string }) =>
  text('join', r.requestId, r.joinCode, r.networkId, r.deviceId, r.name, r.signingKey, r.transportKey)
export const notificationKeyPayload = (r: { v: number; networkId: string; deviceId: string; encryptionKey: string }) =>
  text('notification-key', r.v, r.networkId, r.deviceId, r.encryptionKey)
/**
 * The notification is written in the order of its own properties. A receiver that rebuilds the
 * object in another order gets another text.
 */
export const notificationPayload = (
  networkId: string,
  sender: string,
  recipient: string,
  nonce: string,
  at: number,
  notification: object,
) => text('notification', networkId, sender, recipient, nonce, at, notification)
export const sharingIdentityPayload = (
  networkId: string,
  rootPublicKey: string,
  deviceId: string,
  signingKey: string,
) => text('sharing-identity', networkId, rootPublicKey, deviceId, signingKey)
/**
 * Plain joining, not the JSON form of the payloads: slot 's' gives 'zephyn-skein-media:s'.
 */
export const skeinMediaBinding = (slot: string) => `zephyn-skein-media:${slot}`

export const enrollPayload = (r: Keys & { at: number }) =>
  text('enroll', r.networkId, r.deviceId, r.signingKey, r.transportKey, r.at)
export const SKEIN_ENROLL_PATH = '/api/skein/enroll'
