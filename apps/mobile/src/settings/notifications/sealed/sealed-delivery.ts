/*
 * Keeps the device's native service supplied with the keys and trusted peers it needs to open
 * sealed notifications, and registers the device with the Skein network to receive them. Each
 * directory refreshes one shared delivery record or, under a new guard, replaces it; the
 * configuration is written first and registration follows. Since nearly every step awaits
 * something, work captures the state it began in and gives up when that state has been reset or
 * the delivery replaced. Loading the module installs these functions as the handlers for Skein
 * push.
 */
import { checkedBy } from 'tamber-shared/checked-by'
import { digestOf } from 'tamber-shared/digest'
import { CERT_LIFETIME_MS, notificationKeyPayload, SKEIN_LABELS } from 'tamber-shared/skein'
import type { SkeinDirectoryDevice } from 'tamber-shared/skein/certificates'
import { verifyMobileSkeinCertificate } from 'tamber-shared/skein/signatures'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { AUTH_REGION } from '@/auth/build-config'
import type { MobileSkeinIdentity } from '@/device-link/skein/identity/identity'
import { getMobileSkeinPreferences, isMobileSkeinActive } from '@/device-link/skein/skein-preferences'
import { installMobileSkeinPush, publishMobileSkeinPushScope } from '@/device-link/skein/skein-push'
import type { MobileSkeinDirectory } from '@/device-link/skein/skein-runtime'
import { i18n } from '@/i18n/i18n'
import { CodedError } from '@/lib/coded-error'
import { Generation } from '@/lib/owner-guard'
import { asRecord, readName } from '@/lib/read-record'
import { sealedNotifications } from '@/platform/notifications/sealed-notifications'
import { notificationService } from '../notification-service'
import { readPushEnabled, readPushPreviewEnabled } from '../push/push-preferences'
import { fetchPushToken } from '../push/push-targets'
import { buildPushTokenRegistrationBody } from '../push/registration-body'

/**
 * One hour. Unchanged content is written again after that, which also carries a later expiry to
 * the device.
 */
const UNCHANGED_MS = 3_600_000

/** What one socket's time in the network means for notifications. */
interface Delivery {
  identity: MobileSkeinIdentity
  devices: readonly SkeinDirectoryDevice[]
  /**
   * Also serves as identity: a directory with the same function belongs to the same delivery.
   */
  guard: () => void
  scope: string
  expiresAt: number
  /** One more with each directory. */
  revision: number
  /**
   * Handed out by the native module for one state and passed back with each configuration; a reset
   * replaces it.
   */
  ticket: string
  persisted?: { what: string; at: number }
  /**
   * The exact text of the last registration the network accepted, kept to avoid repeating it.
   */
  registered?: string
}

let current: Delivery | null = null
let registering: Delivery | null = null
let abort = new AbortController()
const states = new Generation()
const stateChanged = () => new CodedError('SKEIN_PUSH_STATE_CHANGED')

/** Whatever runs is over, and the device shows nothing until it is told anew. */
function beginState(): string {
  // Advancing the generation makes captured states fail their check, and the abort ends a
  // registration request under way. The new controller is for work that starts afterwards.
  states.next()
  abort.abort()
  abort = new AbortController()
  return sealedNotifications?.beginNotificationScope() ?? ''
}

function assertIsCurrent(delivery: Delivery): void {
  delivery.guard()
  if (current !== delivery) throw new CodedError('SKEIN_OWNER_CHANGED')
}

function scopeOf({ api }: MobileSkeinIdentity): string {
  const { base, rootPublicKey, certificate } = api
  const { networkId, deviceId } = certificate
  const { accountKey } = getMobileAuthOwner()
  // The digest changes with the account, the network's base or root key, the network or the
  // device, so a scope belongs to one combination of them.
  return digestOf(JSON.stringify([SKEIN_LABELS.pushScope, accountKey, base, rootPublicKey, networkId, deviceId]))
}

/** Who may tell this device something follows the directory. */
export async function updateMobileSkeinNotificationTrust(
  { identity, devices, guard }: MobileSkeinDirectory,
  expiresAt = Date.now() + CERT_LIFETIME_MS,
): Promise<void> {
  guard()
  if (!sealedNotifications) return
  // Updated in place, so a registration under way remains current, while the higher revision stops
  // a configuration being built from the old device list.
  if (current?.guard === guard) Object.assign(current, { identity, devices, expiresAt, revision: current.revision + 1 })
  else {
    const ticket = beginState()
    current = { identity, devices, guard, expiresAt, scope: scopeOf(identity), revision: 0, ticket }
    publishMobileSkeinPushScope()
  }
  const delivery = current as Delivery
  // The delivery is already in place at this point, so turning notifications on later finds a
  // network to register with.
  if (!(await readPushEnabled())) return
  assertIsCurrent(delivery)
  await persist(delivery)
  // Later directories only refresh the configuration while a registration runs or once one has
  // been accepted.
  if (registering === delivery || delivery.registered) return
  registering = delivery
  try {
    if (!(await notificationService.getPermission()).granted) return
    assertIsCurrent(delivery)
    const token = (await sealedNotifications.getListeningToken?.()) ?? (await fetchPushToken())
    assertIsCurrent(delivery)
    // Naming Android avoids the need for an APNs environment. Without a token the body is null and
    // nothing is registered; the next directory tries again.
    const body = buildPushTokenRegistrationBody({ token: token ?? '', region: AUTH_REGION, platform: 'android' })
    if (body) await mutateMobileSkeinNotificationRegistration('PUT', body)
  } finally {
    // A newer delivery may have taken the slot meanwhile, and its mark must stay.
    if (registering === delivery) registering = null
  }
}

/** Tells the device by what it opens notifications, and whose it takes for good. */
async function persist(delivery: Delivery): Promise<void> {
  const { identity, devices, revision, ticket, scope } = delivery
  const state = states.capture(stateChanged)
  // Repeated after each await. If work starts at revision 0 and a new directory raises it to 1,
  // the next check throws, so an outdated list of peers is not written over a newer one.
  const check = () => {
    assertIsCurrent(delivery)
    state.check()
    if (delivery.revision !== revision) throw stateChanged()
  }
  check()
  if (!sealedNotifications) throw new CodedError('SKEIN_NATIVE_BINARY_REQUIRED')
  const preview = await readPushPreviewEnabled()
  check()
  const { api, signer } = identity
  const { networkId, deviceId, subject, expiresAt: certifiedUntil } = api.certificate
  // A peer is trusted only if its certificate verifies against the root key and names the same
  // network and subject; others are left out silently.
  const trusted = devices.flatMap(({ certificate }) =>
    verifyMobileSkeinCertificate(api.rootPublicKey, certificate) &&
    certificate.networkId === networkId &&
    certificate.subject === subject
      ? [certificate]
      : [],
  )
  const known = {
    peers: Object.fromEntries(trusted.map((peer) => [peer.deviceId, peer.signingKey])),
    peerExpiresAt: Object.fromEntries(trusted.map((peer) => [peer.deviceId, peer.expiresAt])),
    preview,
    onlyEncrypted: getMobileSkeinPreferences().onlyEncrypted,
  }
  // Holds what can change the device's behaviour, including the language, because the category
  // texts depend on it. The directory's expiry is left out, so a new expiry alone does not cause a
  // write within the hour.
  const what = JSON.stringify([known, certifiedUntil, i18n.language])
  if (delivery.persisted?.what === what && Date.now() - delivery.persisted.at < UNCHANGED_MS) return
  const { secret } = await signer.command({ op: 'notificationKey' })
  check()
  // The expiry is the earlier of two: a directory good until 1000 and a certificate until 800 give
  // 800.
  const configuration = {
    ...{ version: 3, networkId, deviceId, scope, secret, ...known },
    expiresAt: Math.min(delivery.expiresAt, certifiedUntil),
    // For devices that listen and show by themselves.
    ...{ service: api.base, texts: categoryTexts() },
  }
  await sealedNotifications.configureNotifications(ticket, JSON.stringify(configuration))
  check()
  // Noted only after the write and a last check, so a failed or overtaken write is not mistaken
  // for a current one.
  delivery.persisted = { what, at: Date.now() }
}

const categoryTexts = () => ({
  'session-done': i18n.t('settings.notifications.news.done'),
  'session-error': i18n.t('settings.notifications.news.failed'),
  'session-needs-reply': i18n.t('settings.notifications.news.waiting'),
  hidden: i18n.t('settings.notifications.news.hidden'),
})

/** Has the network send notifications to this device, or no more. */
export async function mutateMobileSkeinNotificationRegistration(
  method: 'PUT' | 'DELETE',
  body?: unknown,
): Promise<void> {
  const delivery = current
  if (!delivery) throw new CodedError('SKEIN_NOT_READY')
  assertIsCurrent(delivery)
  const { api, signer } = delivery.identity
  if (method === 'DELETE') {
    // Cleared before the request, so the device stops showing sealed notifications even if the
    // network cannot be reached.
    clearMobileSkeinNotificationDelivery()
    await api.request('DELETE', '/push-token')
    return
  }
  const { token, provider, appVariant, apnsEnv = null } = asRecord(body) ?? {}
  if (!readName(token)) throw new CodedError('INVALID_PUSH_REGISTRATION')
  const state = states.capture(stateChanged)
  // Taken now, because a reset puts a new controller in place; this signal stays tied to the state
  // captured above.
  const { signal } = abort
  const checked = checkedBy(() => {
    assertIsCurrent(delivery)
    state.check()
  })
  // The device must be able to open notifications before the network is asked to send them.
  await checked(persist(delivery))
  const { encryptionKey } = await checked(signer.command({ op: 'notificationKey' }))
  const { networkId, deviceId } = api.certificate
  const key = { v: 2, networkId, deviceId, encryptionKey }
  // The signature covers the key together with the network and device, binding it to both.
  const signature = await checked(signer.sign(notificationKeyPayload(key)))
  const registration = {
    ...{ token, appVariant, apnsEnv, notificationKey: { ...key, signature } },
    provider: sealedNotifications?.getListeningToken ? 'stream' : provider,
  }
  const text = JSON.stringify(registration)
  if (delivery.registered === text) return
  const answer = asRecord(await checked(api.request('PUT', '/push-token', registration, { signal })))
  if (!answer?.notificationKeys) throw new CodedError('SKEIN_NOTIFICATION_SERVER_UPDATE_REQUIRED')
  if (!answer.deliveryConfigured) throw new CodedError('NOTIFICATION_PROVIDER_NOT_CONFIGURED')
  // Set only when the answer confirms both points above; otherwise a later directory may try
  // again.
  delivery.registered = text
}

/** Nothing sealed is shown from now on; the network stays known. */
export function clearMobileSkeinNotificationDelivery(): void {
  const ticket = beginState()
  // Forgetting both notes forces a full write and a new registration next time, even for identical
  // content.
  if (current) Object.assign(current, { ticket, persisted: undefined, registered: undefined })
}

export function clearMobileSkeinNotifications(): void {
  if (!current) return
  clearMobileSkeinNotificationDelivery()
  // Set to null before publishing, so that whoever reads the scope then gets null.
  current = null
  publishMobileSkeinPushScope()
}

export async function refreshMobileSkeinNotificationPreferences(): Promise<void> {
  const delivery = current
  if (!delivery) return
  clearMobileSkeinNotificationDelivery()
  // Captured after the reset, which advances the generation; captured earlier it would be outdated
  // at once.
  const state = states.capture()
  try {
    await persist(delivery)
  } catch (error) {
    // On failure the device is reset again, unless a newer state has begun, whose configuration
    // must not be wiped.
    if (current === delivery && state.isCurrent()) clearMobileSkeinNotificationDelivery()
    throw error
  }
}

export function mobileSkeinNotificationScope(): string | null {
  try {
    // A guard that throws means the delivery's time is over, which callers see as null, just as if
    // there were none.
    if (current) assertIsCurrent(current)
    return current?.scope ?? null
  } catch {
    return null
  }
}

installMobileSkeinPush({
  // Where nothing could open them, the services go on sending as they always did.
  selected: () => sealedNotifications !== null && isMobileSkeinActive(),
  clear: clearMobileSkeinNotificationDelivery,
  refreshPreferences: refreshMobileSkeinNotificationPreferences,
  scope: mobileSkeinNotificationScope,
  mutate: mutateMobileSkeinNotificationRegistration,
})
