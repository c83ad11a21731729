/*
 * Keeps the cloud's services and this device agreed on the push token through sign-ins, sign-outs
 * and failures. syncPushRegistration and retryPendingUnregister take turns in one queue; the
 * sign-out stays outside it and advances signOuts, which stops a waiting or running sync at its
 * next check. Two stored notes outlive the process: registeredRealms says that a registration may
 * exist, pendingRemovals that one must be taken back. Both name the account, so that a later run
 * can tell its own leftovers from another's.
 */
import type { AuthRealm } from '@/auth/account-key'
import { apiFetchRaw } from '@/auth/api-fetch'
import type { AuthContext } from '@/auth/auth-context'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent, type MobileAuthOwner } from '@/auth/auth-owner'
import { AUTH_REGION } from '@/auth/build-config'
import { getActiveMobileSessionRealm, loadMobileEndpointsForRealm } from '@/auth/session-realm'
import { clearMobileSkeinPush, mutateMobileSkeinPush } from '@/device-link/skein/skein-push'
import { abortAfter, withDeadline } from '@/lib/abort'
import { errorCode } from '@/lib/coded-error'
import { log } from '@/lib/log'
import { Generation } from '@/lib/owner-guard'
import { createSerialQueue } from '@/lib/serial-queue'
import type { PushToken } from '@/platform/notifications/notifications-types'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { ChatNotificationsNative } from '../background/chat-notifications-native'
import { clearNotificationBadge } from '../badge/badge-queue'
import { notificationService } from '../notification-service'
import { setAndroidPushAvailability } from './push-availability'
import { readPushPreviewEnabled, tellPushSignOut, writePushEnabled } from './push-preferences'
import {
  fetchPushToken,
  httpStatusOf,
  readPushTokenText,
  registerWithServices,
  removeFromServices,
  type SendPushRequest,
  type TargetReport,
} from './push-targets'
import { pendingRemovals, registeredRealms } from './registered-realms'
import { buildPushTokenRegistrationBody } from './registration-body'

type ApiFetch = AuthContext['apiFetch']
export type PushOutcome = 'registered' | 'local-only' | 'permission-denied' | 'skipped' | 'unregistered'

interface SyncOptions {
  enabled: boolean
  apiFetch: ApiFetch
  /** The system has just reported it. */
  deviceToken?: PushToken
  onPermissionGranted?: () => Promise<void>
}

interface Run {
  options: SyncOptions
  realm: AuthRealm
  owner: MobileAuthOwner
  /** Throws once the account has gone, or another one has come. */
  check(): void
  isCurrent(): boolean
  status: RegistrationStatus
}

/** How the last run went, for whoever looks into a phone that gets no notifications. */
interface RegistrationStatus {
  version: 1
  at: number
  realm: AuthRealm
  stage: string
  appVariant?: string
  endpoints?: TargetReport[]
}

const STATUS_KEY = 'zephyn.push.lastRegistration'
const SIGN_OUT_TIMEOUT_MS = 3_000

const inOrder = createSerialQueue()
/**
 * A value captured here goes stale at the next sign-out, even if the same account signs in again.
 */
const signOuts = new Generation()
/**
 * Held in memory only: after a restart, the first token that the system reports is registered
 * again.
 */
let lastRegistration: { generation: number; owner: MobileAuthOwner; token: string } | null = null

export const isPushSupported = (): boolean => notificationService.isAvailable

const sendInNameOfAccount =
  (apiFetch: ApiFetch): SendPushRequest =>
  ({ path, ...options }) =>
    apiFetch(path, options)

/** Brings the cloud's knowledge of this device in line with what the user wants. One run after the other. */
export function syncPushRegistration(options: SyncOptions): Promise<PushOutcome> {
  // Captured at the call and not inside the queue: a sync that waited through a sign-out must find
  // itself outdated when its turn comes.
  const signedIn = signOuts.capture()
  const owner = getMobileAuthOwner()
  // Switching off only needs that no sign-out came in between; switching on also needs the same
  // account to be signed in.
  const isCurrent = () =>
    signedIn.isCurrent() && (!options.enabled || (owner.accountKey !== '' && isMobileAuthOwnerCurrent(owner)))
  return inOrder(async () => {
    const realm = getActiveMobileSessionRealm()
    const status: RegistrationStatus = { version: 1, at: Date.now(), realm, stage: 'starting' }
    const check = () => {
      if (!isCurrent()) throw new Skipped()
    }
    const run: Run = { options, realm, owner, check, isCurrent, status }
    // A token that the system reports once more must not cover up how the last real run went.
    let isWorthSaving = options.enabled && !options.deviceToken
    // A reported token that is skipped while still 'starting' leaves the older status in the
    // store; one that got further has its end saved.
    const end = (stage: string) => {
      if (options.enabled && status.stage !== 'starting') isWorthSaving = true
      status.stage = stage
    }
    try {
      if (isWorthSaving) await saveStatus(status)
      check()
      const outcome = options.enabled ? await register(run) : await unregister(run)
      end(outcome)
      return outcome
    } catch (error) {
      if (error instanceof Skipped) {
        end('skipped')
        return 'skipped'
      }
      log('warn', 'network', 'push registration', { stage: 'failed', status: httpStatusOf(error) })
      // Keeps the step that broke: an error while the permission is read gives
      // "failed:permission".
      end(`failed:${status.stage}`)
      throw error
    } finally {
      if (isWorthSaving) await saveStatus(status)
    }
  })
}

/**
 * Thrown by check to leave a run from any depth; syncPushRegistration turns it into the outcome
 * 'skipped', so callers don't see it.
 */
class Skipped extends Error {}

/**
 * A status that can't be stored must not fail the registration itself.
 */
const saveStatus = (status: RegistrationStatus) =>
  keyValueStore.setItem(STATUS_KEY, JSON.stringify(status)).catch(() => undefined)

async function unregister({ options, realm, owner, check }: Run): Promise<PushOutcome> {
  // Cleared before the requests, so that a token reported later is registered anew even if the
  // removal fails.
  lastRegistration = null
  if (!(await registeredRealms.has(realm))) return 'skipped'
  check()
  const token = await fetchPushToken()
  check()
  try {
    await removeFromServices(realm, token, sendInNameOfAccount(options.apiFetch))
  } catch (error) {
    // Leaves the rest to retryPendingUnregister. The caller still gets the first error, also when
    // this note can't be stored.
    await pendingRemovals.add(realm, owner.accountKey).catch(() => undefined)
    throw error
  }
  await forgetRegistration(realm)
  return 'unregistered'
}

async function register(run: Run): Promise<PushOutcome> {
  const { options, realm, owner, check, isCurrent, status } = run
  const reported = options.deviceToken ? readPushTokenText(options.deviceToken.data) : null
  if (options.deviceToken && isKnownToken(reported)) return 'skipped'
  // While the last account's notifications may still come, this one's must not join them.
  if (await standsForAnother(realm, owner)) return 'local-only'

  status.stage = 'permission'
  if (!(await hasPermission(check))) {
    log('warn', 'network', 'push registration', { stage: 'permission-denied', realm })
    return 'permission-denied'
  }
  await options.onPermissionGranted?.()
  check()

  status.stage = 'device-token'
  const aliyunToken = readPushTokenText(await ChatNotificationsNative?.getAliyunPushToken?.().catch(() => null))
  // The system's own report comes second, and a token is fetched only when neither of the two is
  // there.
  const token = aliyunToken ?? (options.deviceToken ? reported : await fetchPushToken())
  check()
  if (!token) return options.deviceToken ? 'skipped' : 'local-only'
  const androidProvider = aliyunToken ? 'aliyun' : 'fcm'
  const body = buildPushTokenRegistrationBody({ token, region: AUTH_REGION, platform: 'android', androidProvider })
  if (!body) return 'skipped'

  status.stage = 'registering'
  status.appVariant = body.appVariant
  await saveStatus(status)
  log('info', 'network', 'push registration', { stage: 'registering', realm, appVariant: body.appVariant })
  // Noted first: a registration that was cut off is still taken away later.
  await registeredRealms.add(realm, owner.accountKey)
  const preview = await readPushPreviewEnabled()
  try {
    // Inside the try on purpose: a sign-out during the waits above throws here, and the catch then
    // notes the removal.
    check()
    const send = sendInNameOfAccount(options.apiFetch)
    const { reports, isComplete } = await registerWithServices(realm, { ...body, preview }, reported, send)
    status.endpoints = reports
    // The services may hold the token by now. If the account has gone, this must not be noted as
    // the last registration but taken back later.
    check()
    // The registration just sent is wanted, so an older removal must not take it away.
    await pendingRemovals.remove(realm)
    // Prefers the reported token, because the next report is compared with it and the token that
    // was sent may be a different one.
    lastRegistration = { generation: signOuts.value, owner, token: reported ?? token }
    setAndroidPushAvailability(isComplete ? 'available' : 'unavailable')
  } catch (error) {
    if (!isCurrent()) await pendingRemovals.add(realm, owner.accountKey).catch(() => undefined)
    // Beyond this line the account is unchanged, so a failure of the services becomes an outcome
    // and not an error.
    if (error instanceof Skipped || !isCurrent()) throw error
    setAndroidPushAvailability('unavailable')
    return 'local-only'
  }
  log('info', 'network', 'push registration', { stage: 'registered', realm, appVariant: body.appVariant })
  return 'registered'
}

/**
 * A null token matches nothing, since the noted one is text; without a noted registration the
 * first comparison already fails.
 */
const isKnownToken = (token: string | null) =>
  lastRegistration?.generation === signOuts.value &&
  isMobileAuthOwnerCurrent(lastRegistration.owner) &&
  lastRegistration.token === token

/**
 * Asks the user only while the system still allows it, and checks after each wait, as a dialog can
 * stay open through a sign-out.
 */
async function hasPermission(check: () => void): Promise<boolean> {
  let permission = await notificationService.getPermission()
  check()
  if (!permission.granted && permission.canAskAgain) {
    permission = await notificationService.requestPermission()
    check()
  }
  return permission.granted
}

/** Switches notifications on. A refusal leaves everything as it was. */
export async function enablePushNotifications(options: {
  apiFetch: ApiFetch
  onEnabled: () => void
}): Promise<PushOutcome> {
  let isWritten = false
  const write = async () => {
    await writePushEnabled(true)
    isWritten = true
    options.onEnabled()
  }
  const outcome = await syncPushRegistration({
    enabled: true,
    apiFetch: options.apiFetch,
    onPermissionGranted: write,
  })
  // A run can end before the permission step, for example with 'local-only' while another
  // account's registration is left over. The user's wish is stored all the same.
  if (outcome !== 'permission-denied' && !isWritten) await write()
  return outcome
}

async function forgetRegistration(realm: AuthRealm): Promise<void> {
  await registeredRealms.remove(realm)
  await pendingRemovals.remove(realm)
}

/** Signed out without a network, or switched away from: the cloud still sends that account's notifications here. */
async function standsForAnother(realm: AuthRealm, { accountKey }: MobileAuthOwner): Promise<boolean> {
  // A pending removal is asked before a registration. With neither, the account is null and
  // nothing stands in the way.
  const account = (await pendingRemovals.accountOf(realm)) ?? (await registeredRealms.accountOf(realm))
  return account !== null && account !== accountKey
}

/**
 * Takes away a registration that an earlier sign-out could not. That of another account can't be taken back in this
 * one's name: the token itself is given up, and nothing sent to it arrives any more.
 */
export function retryPendingUnregister(apiFetch: ApiFetch): Promise<void> {
  return inOrder(async () => {
    const realm = getActiveMobileSessionRealm()
    const isForeign = await standsForAnother(realm, getMobileAuthOwner())
    // Another account's registration is dealt with even without a pending note; the account's own
    // only with one, or else a wanted registration would be removed.
    if (!isForeign && !(await pendingRemovals.has(realm))) return
    try {
      if (isForeign) await notificationService.forgetPushToken()
      else await removeFromServices(realm, await fetchPushToken(), sendInNameOfAccount(apiFetch))
      // Reached only when the step above succeeded. Until then the notes stay, and another
      // account's leftover keeps blocking register.
      await forgetRegistration(realm)
    } catch {
      // Tried again with the next return to the app.
    }
  })
}

/** The last request of an account that signs out. It may fail: what is left over is removed later. */
export async function unregisterPushTokenBestEffort(
  accessToken: string | null,
  realm: AuthRealm = getActiveMobileSessionRealm(),
): Promise<void> {
  // Read before the first wait, because the owner may change while the sign-out goes on.
  const { accountKey } = getMobileAuthOwner()
  // Comes before any wait, so that a sync on its way is outdated from this moment on.
  signOuts.next()
  clearNotificationBadge().catch(() => undefined)
  // While the account can still sign for it.
  const leaving = withDeadline(mutateMobileSkeinPush('DELETE'), SIGN_OUT_TIMEOUT_MS).catch(() => undefined)
  clearMobileSkeinPush()
  lastRegistration = null
  setAndroidPushAvailability('unknown')
  tellPushSignOut()
  // Waited for only now, when the local state is already cleared; it can't fail, and the deadline
  // bounds it.
  await leaving
  try {
    if (!(await registeredRealms.has(realm))) return
    // Noted before the request, so that the removal stays owed if the app is closed or a step
    // below fails. The account noted with the registration goes first, as it may not be the one
    // signing out.
    await pendingRemovals.add(realm, (await registeredRealms.accountOf(realm)) ?? accountKey)
    if (!accessToken) return
    await loadMobileEndpointsForRealm(realm)
    const token = await fetchPushToken()
    const limit = abortAfter(SIGN_OUT_TIMEOUT_MS)
    try {
      // Signs with the token handed in and not with the session, which may already have ended.
      await removeFromServices(realm, token, ({ path, ...request }) =>
        apiFetchRaw(path, { ...request, token: accessToken, signal: limit.signal }),
      )
    } finally {
      limit.done()
    }
    await forgetRegistration(realm)
  } catch (error) {
    log('info', 'network', 'push registration', { stage: 'left over', code: errorCode(error) })
  }
}
