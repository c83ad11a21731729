import { isRecord } from '../is-record.ts'
import { notificationKeyPayload, notificationPayload } from '../skein.ts'
import type { SkeinDirectoryDevice, SkeinNotificationKey } from './certificates.ts'
import type { PortableSkeinClient } from './client/signed-client.ts'
import { fromBase64Url } from './encodings.ts'
import type { SkeinEngine } from './engine/engine-types.ts'
import { openSealedNotification } from './engine/sealed-notifications.ts'
import { isSignedBy, verifyMobileSkeinCertificate } from './signatures.ts'
import { SkeinError } from './skein-error.ts'

const MAX_TITLE = 128
const BODY_LIMITS = [640, 320, 160, 0]
const NONCE_LENGTH = 24
/** What was on its way for longer is no news. */
const MAX_AGE_MS = 3_600_000

/** What a task has to tell its owner. */
export interface SkeinNotification {
  category: string
  title: string
  body?: string
  deepLink: string
  collapseId: string
  sender?: { id: string; avatar?: string }
}
export interface SendingOptions {
  signal?: AbortSignal
  assertCurrent?: () => void
}

const cut = (text: string, length: number) => [...text].slice(0, length).join('')

/** Whether the key belongs to the device of the certificate, by that device's own word. */
export const isNotificationKeyOf = (
  key: SkeinNotificationKey | undefined,
  { networkId, deviceId, signingKey }: SkeinDirectoryDevice['certificate'],
): key is SkeinNotificationKey =>
  key?.v === 2 &&
  key.networkId === networkId &&
  key.deviceId === deviceId &&
  isSignedBy(signingKey, notificationKeyPayload(key), key.signature)

/** Tells one device of the account, through a service that can't read it. */
export async function sendSkeinNotification(
  client: PortableSkeinClient,
  engine: SkeinEngine,
  { certificate, notificationKey }: SkeinDirectoryDevice,
  notification: SkeinNotification,
  { signal, assertCurrent = () => {} }: SendingOptions = {},
): Promise<void> {
  assertCurrent()
  const { networkId, subject, deviceId: sender } = client.certificate
  const isTrusted =
    verifyMobileSkeinCertificate(client.rootPublicKey, certificate) &&
    certificate.networkId === networkId &&
    certificate.subject === subject &&
    isNotificationKeyOf(notificationKey, certificate)
  if (!isTrusted) throw new SkeinError('UNTRUSTED_NOTIFICATION_KEY')
  const nonce = (await engine.random()).slice(0, NONCE_LENGTH)
  assertCurrent()

  const { body = '' } = notification
  const said = { ...notification, title: cut(notification.title, MAX_TITLE) }
  let ciphertext: string | null = null
  for (const limit of BODY_LIMITS) {
    const message = { ...said, body: cut(body, limit) }
    const text = notificationPayload(networkId, sender, certificate.deviceId, nonce, Date.now(), message)
    try {
      ciphertext = await engine.command({
        op: 'notificationSeal',
        recipientKey: notificationKey.encryptionKey,
        text,
      })
      break
    } catch (error) {
      if (!(error instanceof Error) || !error.message.includes('NOTIFICATION_TOO_LARGE')) throw error
      if (said.sender) said.sender = { id: said.sender.id }
    }
  }
  if (ciphertext === null) throw new SkeinError('NOTIFICATION_TOO_LARGE')
  assertCurrent()
  await client.request('POST', '/notify', { to: certificate.deviceId, ciphertext }, { signal })
  assertCurrent()
}

/** By which a device opens what others of the account seal for it, also while the app itself is closed. */
export interface NotificationDelivery {
  networkId: string
  deviceId: string
  secret: string
  /** Signing keys, and until when they count. */
  peers: Readonly<Record<string, string>>
  peerExpiresAt: Readonly<Record<string, number>>
}
export interface OpenedNotification extends SkeinNotification {
  /** Names this one: a service may repeat what it passes on. */
  nonce: string
}

/** Null unless a trusted device of the network has just sealed it for this one. */
export function openSkeinNotification(
  { networkId, deviceId, secret, peers, peerExpiresAt }: NotificationDelivery,
  ciphertext: string,
  now = Date.now(),
): OpenedNotification | null {
  try {
    const opened = openSealedNotification(fromBase64Url(secret), fromBase64Url(ciphertext))
    const [, , sender, , nonce, at, message] = opened ? JSON.parse(opened.text) : []
    const isMeant =
      opened !== null &&
      isRecord(message) &&
      opened.text === notificationPayload(networkId, sender, deviceId, nonce, at, message)
    const isTrusted =
      isMeant &&
      Object.hasOwn(peers, sender) &&
      (peerExpiresAt[sender] ?? 0) > now &&
      isSignedBy(peers[sender], opened.text, opened.signature)
    if (!isTrusted || Math.abs(now - at) > MAX_AGE_MS) return null
    const { category, title, deepLink, collapseId } = message
    const isWhole = [category, title, deepLink, collapseId, nonce].every((member) => typeof member === 'string')
    return isWhole ? { ...(message as unknown as SkeinNotification), nonce } : null
  } catch {
    return null
  }
}
