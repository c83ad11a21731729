/*
 * Registers the system surface's push tokens with the device link service and withdraws them when
 * the surface is turned off. Start-up, native change events and callers all go through one serial
 * queue, where a RegistrationRun reads the native registration, compares its body with the last
 * accepted one and sends a PUT or DELETE only if something differs or a refresh is due. The run
 * checks the account again after each step it waits for. Signing out makes older runs stale
 * through a shared generation, then waits for requests under way.
 */
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { AUTH_REGION } from '@/auth/build-config'
import { getActiveSelfHostedRelay } from '@/auth/self-hosted-relay'
import { getActiveMobileSessionRealm, getMobileEndpointForRealm } from '@/auth/session-realm'
import { type Clock, systemClock } from '@/lib/clock'
import { log } from '@/lib/log'
import { Generation } from '@/lib/owner-guard'
import { createSerialQueue } from '@/lib/serial-queue'
import { appState } from '@/platform/device/app-state'
import { httpRequest } from '@/platform/network/http'
import { resolvePushAppVariant } from '@/settings/notifications/push/registration-body'
import { type ActivityPushRegistration, type AgentActivityModule, agentActivityNative } from './activity-native'

interface ActivityPushOptions {
  accountScope: string
  /** Texts for the surface, in the user's language. */
  labels: Readonly<Record<string, string>>
  urlScheme: string
  getAccessToken(): Promise<string | null | undefined>
  onRegistered(isRegistered: boolean): void
  /**
   * When true, a failure or a missing access token is not reported as false.
   */
  initiallyRegistered?: boolean
}

type PushModule = AgentActivityModule & Required<Pick<AgentActivityModule, 'getPushRegistration'>>

const TIMEOUT_MS = 8_000
const REFRESH_SPACING_MS = 30_000
const UNSUPPORTED = [404, 405]

const signOuts = new Generation()
/**
 * Shared by all runs, so signing out can wait for a request whose run is already disposed.
 */
const requests = new Set<Promise<unknown>>()

class RegistrationRefused extends Error {
  readonly status: number
  constructor(status: number) {
    super('activity-registration-failed')
    this.status = status
  }
}

const hasPushes = (native: AgentActivityModule | null): native is PushModule => Boolean(native?.getPushRegistration)
const serviceBase = (): string => getMobileEndpointForRealm(getActiveMobileSessionRealm(), 'deviceLinkApiBaseUrl')

/** Names the account at the service, or the relay, that a surface belongs to. */
export const activityAccountScope = (accountId: string): string =>
  JSON.stringify([getActiveSelfHostedRelay()?.baseUrl ?? serviceBase(), accountId])

/** Keeps the cloud informed how it reaches the system's surface while the app sleeps. */
export function startActivityPushSync(
  options: ActivityPushOptions,
  native: AgentActivityModule | null = agentActivityNative,
  clock: Clock = systemClock,
) {
  if (!hasPushes(native) || getActiveSelfHostedRelay()) {
    options.onRegistered(false)
    return { sync: async () => undefined, dispose: () => undefined }
  }
  const run = new RegistrationRun(options, native, clock)
  // One pass at a time, so each compares with the sentBody that the pass before it left.
  const inOrder = createSerialQueue()
  const sync = (refresh = false): Promise<void> => inOrder(() => run.settle(refresh))
  const subscription = native.addListener('pushRegistrationChanged', () => void sync())
  void sync()
  return {
    sync,
    dispose() {
      run.isDisposed = true
      subscription.remove()
    },
  }
}

/** Before an account leaves: nothing of it stays on show, and no request of it is still under way. */
export async function unregisterActivityPush(native: AgentActivityModule | null = agentActivityNative): Promise<void> {
  // Comes before the first await: from here on, no run started earlier passes its check, even if a
  // request answers late.
  signOuts.next()
  await native?.configureAccount(null).catch(() => undefined)
  await Promise.resolve(native?.setState(null)).catch(() => undefined)
  // Failed requests count as finished too, so none of them can make signing out fail.
  await Promise.allSettled(requests)
}

class RegistrationRun {
  isDisposed = false
  private readonly signedIn = signOuts.capture()
  private readonly owner = getMobileAuthOwner()
  private readonly url = `${serviceBase()}/api/device-link/live-activity`
  private isRegistered: boolean
  private isUnsupported = false
  private refreshedAt = Number.NEGATIVE_INFINITY
  private wasStale = false
  /**
   * Set only after the service accepts, so a body that failed can be sent again on a later pass.
   */
  private sentBody: string | null = null
  private readonly options: ActivityPushOptions
  private readonly native: PushModule
  private readonly clock: Clock

  constructor(options: ActivityPushOptions, native: PushModule, clock: Clock) {
    this.options = options
    this.native = native
    this.clock = clock
    this.isRegistered = options.initiallyRegistered ?? false
  }

  /** Never fails: the next change tries again. */
  async settle(refresh: boolean): Promise<void> {
    try {
      await this.register(refresh)
    } catch (error) {
      const { status } = error as Partial<RegistrationRefused>
      if (UNSUPPORTED.includes(status ?? 0)) this.isUnsupported = true
      // An owner that went stale also lands here by its thrown error, and ends without a log or
      // report.
      if (!this.isCurrent()) return
      log('warn', 'lifecycle', 'activity-registration', { outcome: 'failed', ...(status !== undefined && { status }) })
      this.reportMissing()
    }
  }

  private async register(wantsRefresh: boolean): Promise<void> {
    this.check()
    if (this.isUnsupported) return
    const registration = await this.now(this.native.getPushRegistration())
    // The module may still hold another account's registration; sending that under this one's
    // token would mix the two.
    if (registration.accountScope !== this.options.accountScope) return
    const { enabled, startToken, updateToken } = registration
    // Signing matters only for a PUT; asking while disabled could throw on an unknown value and
    // block the DELETE.
    const apnsEnv = enabled ? await this.now(this.readSigning()) : 'prod'
    // Runs before the early return below because it also records whether the surface was stale.
    const refresh = this.mustRefresh(registration, wantsRefresh)
    const body = this.bodyOf(registration, apnsEnv)
    if (body === this.sentBody && !refresh) return
    if (enabled && !startToken && !updateToken) return this.options.onRegistered(false)
    const token = await this.now(this.options.getAccessToken())
    if (!token) return this.reportMissing()
    // Set before sending, so a refused refresh also waits out the spacing.
    if (refresh) this.refreshedAt = this.clock.monotonic()
    await this.now(this.send(token, enabled ? body : null))
    this.sentBody = body
    this.isRegistered = true
    const hasUpdateToken = Boolean(updateToken)
    log('info', 'lifecycle', 'activity-registration', { outcome: 'accepted', refresh, hasUpdateToken })
    // A start token alone is registered as well, yet reported as false, since nothing shown can be
    // updated with it.
    this.options.onRegistered(enabled && hasUpdateToken)
  }

  /** The same registration goes out again when what is shown has aged. */
  private mustRefresh({ isStale }: ActivityPushRegistration, wanted: boolean): boolean {
    const isNewlyStale = isStale === true && !this.wasStale
    this.wasStale = isStale === true
    if (isNewlyStale) log('info', 'lifecycle', 'activity-stale')
    // After a refresh at 10,000 the next is due at 40,000.
    const isDue = this.clock.monotonic() - this.refreshedAt >= REFRESH_SPACING_MS
    // An explicit isStale of false blocks even a wanted refresh; when it is absent, a wanted one
    // may go.
    return (wanted || isNewlyStale) && isStale !== false && appState.get() === 'active' && isDue
  }

  /**
   * isStale is left out, so ageing alone does not make the body differ; other fields, even unknown
   * ones, pass through.
   */
  private bodyOf({ isStale, ...registration }: ActivityPushRegistration, apnsEnv: 'prod' | 'sandbox'): string {
    const { labels, urlScheme } = this.options
    const appVariant = resolvePushAppVariant(AUTH_REGION)
    return JSON.stringify({ ...registration, schemaVersion: 1, labels, urlScheme, appVariant, apnsEnv })
  }

  private async readSigning(): Promise<'prod' | 'sandbox'> {
    const environment = await this.native.getPushEnvironment?.()
    if (environment === 'development') return 'sandbox'
    if (environment === 'production') return 'prod'
    throw new Error('Unknown ActivityKit APNs signing environment')
  }

  private async send(token: string, body: string | null): Promise<void> {
    const request = httpRequest(this.url, {
      method: body === null ? 'DELETE' : 'PUT',
      headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
      body,
      timeoutMs: TIMEOUT_MS,
    })
    requests.add(request)
    const { ok, status } = await request.finally(() => requests.delete(request))
    if (!ok) throw new RegistrationRefused(status)
  }

  private reportMissing(): void {
    // An accepted request earlier, even a DELETE, keeps a passing failure from being reported.
    if (!this.isRegistered) this.options.onRegistered(false)
  }

  private isCurrent(): boolean {
    const isSameAccount = this.signedIn.isCurrent() && isMobileAuthOwnerCurrent(this.owner)
    return !this.isDisposed && isSameAccount && !getActiveSelfHostedRelay()
  }
  private check(): void {
    if (!this.isCurrent()) throw new Error('stale-activity-owner')
  }
  private async now<Result>(work: Promise<Result>): Promise<Result> {
    const result = await work
    this.check()
    return result
  }
}
