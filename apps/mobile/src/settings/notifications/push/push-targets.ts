/*
 * Announces a push token to the two services that can send to this device, or withdraws it, and
 * tells the caller what became of each request. Registration first settles which token may go
 * where, hands it to the Skein channel if that is selected, then starts the remaining requests
 * side by side. Each request notes its own outcome in a list shared by the run, and a failure is
 * rethrown only after all have settled. The caller supplies the function that does the sending, so
 * account credentials stay outside this code.
 */
import type { AuthRealm } from '@/auth/account-key'
import { getActiveSelfHostedRelay } from '@/auth/self-hosted-relay'
import { getMobileEndpointForRealm } from '@/auth/session-realm'
import { mobileSkeinPushSelected, mutateMobileSkeinPush } from '@/device-link/skein/skein-push'
import { i18n } from '@/i18n/i18n'
import { asRecord, readInteger } from '@/lib/read-record'
import { ChatNotificationsNative, supportsTaskBadgePush } from '../background/chat-notifications-native'
import { notificationService } from '../notification-service'
import type { PushTokenRegistrationBody } from './registration-body'

export interface PushRequest {
  baseUrl: string
  path: string
  method: 'PUT' | 'DELETE'
  headers: Record<string, string>
  body?: unknown
}
/** Sends one request in the name of the account whose notifications these are. */
export type SendPushRequest = (request: PushRequest) => Promise<unknown>
type Registration = PushTokenRegistrationBody & { preview: boolean }
export interface TargetReport {
  service: 'device-link' | 'chat'
  outcome: 'accepted' | 'unsupported' | 'failed'
  status?: number
}

const TASKS = { service: 'device-link', path: '/api/device-link/push-token' } as const
const CHAT = { service: 'chat', path: '/v1/push-token' } as const
const MAX_TOKEN_LENGTH = 512

export function readPushTokenText(value: unknown): string | null {
  // Anything that is not a string counts as empty. The limit applies after trimming: 512
  // characters pass, 513 give null.
  const token = typeof value === 'string' ? value.trim() : ''
  return token !== '' && token.length <= MAX_TOKEN_LENGTH ? token : null
}

export const fetchPushToken = async (): Promise<string | null> =>
  readPushTokenText((await notificationService.getPushToken().catch(() => null))?.data)

function chatBaseOf(realm: AuthRealm): string {
  try {
    return getMobileEndpointForRealm(realm, 'chatApiBaseUrl')
  } catch {
    // An empty base means the realm has no chat endpoint; callers then send nothing to chat
    // instead of failing.
    return ''
  }
}

/** Tells every service that sends notifications to this device, or lets them all forget it. */
export async function registerWithServices(
  realm: AuthRealm,
  registration: Registration,
  reportedToken: string | null,
  send: SendPushRequest,
): Promise<{ reports: TargetReport[]; isComplete: boolean }> {
  // Only the task service sends by Aliyun; the others need the token of the system's own push service.
  const isAliyun = registration.provider === 'aliyun'
  // Null here means an Aliyun registration for which no FCM token could be had. The task service
  // can still take the original registration, while chat is noted as unsupported without a
  // request.
  const plain = isAliyun ? await withFcmToken(registration, reportedToken) : registration
  if (mobileSkeinPushSelected() && plain) await mutateMobileSkeinPush('PUT', plain)

  const reports: TargetReport[] = []
  const requests: Promise<void>[] = []
  if (!getActiveSelfHostedRelay() && !mobileSkeinPushSelected()) {
    // Spreading false adds nothing, so the badge field is absent, not false, for Aliyun or where
    // badges are unsupported.
    const body = { ...registration, ...(!isAliyun && supportsTaskBadgePush() && { taskBadgeVersion: 1 }) }
    requests.push(tell(TASKS, getMobileEndpointForRealm(realm, 'deviceLinkApiBaseUrl'), 'PUT', body, send, reports))
  }
  const chatBase = chatBaseOf(realm)
  if (chatBase && !plain) reports.push({ service: 'chat', outcome: 'unsupported' })
  else if (chatBase) requests.push(tell(CHAT, chatBase, 'PUT', plain, send, reports))
  // Throws if a request failed, so the result below is reached only when each one was accepted or
  // counted as unsupported.
  await allOrFirstFailure(requests)
  const accepted = reports.filter(({ outcome }) => outcome === 'accepted')
  return { reports, isComplete: accepted.length === 2 }
}

export async function removeFromServices(realm: AuthRealm, token: string | null, send: SendPushRequest): Promise<void> {
  const body = !ChatNotificationsNative?.getAliyunPushToken && token ? { token } : undefined
  await mutateMobileSkeinPush('DELETE', body)
  const chatBase = chatBaseOf(realm)
  await allOrFirstFailure([
    tell(TASKS, getMobileEndpointForRealm(realm, 'deviceLinkApiBaseUrl'), 'DELETE', body, send),
    ...(chatBase ? [tell(CHAT, chatBase, 'DELETE', body, send)] : []),
  ])
}

async function withFcmToken(registration: Registration, reported: string | null): Promise<Registration | null> {
  // Only null leads to a fresh fetch; a token the system has just reported is used as it is.
  const token = reported ?? (await fetchPushToken())
  return token ? { ...registration, token, provider: 'fcm' } : null
}

async function tell(
  { service, path }: typeof TASKS | typeof CHAT,
  baseUrl: string,
  method: PushRequest['method'],
  body: unknown,
  send: SendPushRequest,
  reports: TargetReport[] = [],
): Promise<void> {
  const headers = { 'Accept-Language': i18n.language || 'en' }
  try {
    await send({ baseUrl, path, method, headers, ...(body !== undefined && { body }) })
    reports.push({ service, outcome: 'accepted' })
  } catch (error) {
    const status = httpStatusOf(error)
    // A chat service that answers 404 or 405 lacks this route, which is no error: the promise
    // resolves. The same status from the task service is a failure, as is a 503 from chat, and
    // both are rethrown after being noted.
    const isUnsupported = service === 'chat' && (status === 404 || status === 405)
    reports.push({ service, outcome: isUnsupported ? 'unsupported' : 'failed', ...(status && { status }) })
    if (!isUnsupported) throw error
  }
}

export const httpStatusOf = (error: unknown): number | null =>
  readInteger(asRecord(error)?.status ?? (error as { status?: unknown } | null)?.status, 100, 599)

/** Every service gets its request, whatever becomes of the others. */
async function allOrFirstFailure(requests: Promise<void>[]): Promise<void> {
  // First means first in the order of the array, not in time, so the task service's error wins
  // when both fail.
  const failed = (await Promise.allSettled(requests)).find((result) => result.status === 'rejected')
  if (failed) throw failed.reason
}
