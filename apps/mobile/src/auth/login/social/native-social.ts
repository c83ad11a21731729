/*
 * Gets a credential from Google or WeChat through native modules and hands it back for the auth
 * service. A provider is checked against the build configuration first, then its own function runs
 * the native dialogue and turns the outcomes it knows into coded errors. The WeChat path also
 * races against a timeout that counts just the time this app is in the foreground.
 */
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { CodedError, errorCode } from '@/lib/coded-error'
import { appState } from '@/platform/device/app-state'
import { findNativeModule } from '@/platform/device/native-module'
import { GOOGLE_IOS_CLIENT_ID, GOOGLE_WEB_CLIENT_ID, WECHAT_APP_ID, WECHAT_UNIVERSAL_LINK } from '../../build-config'
import { createState } from '../flow/oauth-callback'
import { cancelWechatAuthRequest, isWechatInstalled, requestWechatAuthCode } from './wechat-login'

/** Signing in with an account that the phone itself knows, without a browser. */

interface GoogleSignInModule {
  configure(options: { webClientId: string; iosClientId?: string; offlineAccess: false }): void
  hasPlayServices(options: { showPlayServicesUpdateDialog: true }): Promise<boolean>
  signIn(): Promise<{ type: string; data?: { idToken?: string | null } | null }>
}

const WECHAT_FOREGROUND_LIMIT_MS = 8_000

/**
 * Answers from the build configuration alone, without asking the phone. Names other than apple and
 * google are treated as WeChat, which needs both of its values.
 */
export function isNativeSocialProviderSupported(provider: string): boolean {
  if (provider === 'apple') return false
  if (provider === 'google') return GOOGLE_WEB_CLIENT_ID !== ''
  return WECHAT_APP_ID !== '' && WECHAT_UNIVERSAL_LINK !== ''
}

export async function isNativeSocialProviderAvailable(provider: string): Promise<boolean> {
  return isNativeSocialProviderSupported(provider)
}

/** What the auth service exchanges for a session. */
export async function acquireNativeSocialCredential(provider: string): Promise<Record<string, string>> {
  if (provider === 'apple') throw new CodedError('SOCIAL_PROVIDER_UNAVAILABLE')
  if (!isNativeSocialProviderSupported(provider)) throw new CodedError('SOCIAL_PROVIDER_NOT_CONFIGURED')
  return provider === 'google' ? signInWithGoogle() : signInWithWechat()
}

async function signInWithGoogle(): Promise<{ idToken: string }> {
  const google = findNativeModule<GoogleSignInModule>('ZqtGoogleSignIn')
  if (!google) throw new CodedError('SOCIAL_PROVIDER_UNAVAILABLE')
  // The configuration has to be in place before signIn runs. The iOS id is added conditionally, so
  // without one the key is absent altogether.
  google.configure({
    webClientId: GOOGLE_WEB_CLIENT_ID,
    ...(GOOGLE_IOS_CLIENT_ID && { iosClientId: GOOGLE_IOS_CLIENT_ID }),
    offlineAccess: false,
  })
  await google.hasPlayServices({ showPlayServicesUpdateDialog: true })
  const result = await google.signIn()
  // An answer of another type counts as a cancelled sign-in, while a success without a token is a
  // failed request. Rejections of the module itself pass through unchanged.
  if (result.type !== 'success') throw new CodedError('USER_CANCELLED')
  const idToken = result.data?.idToken
  if (!idToken) throw new CodedError('AUTH_REQUEST_FAILED')
  return { idToken }
}

async function signInWithWechat(): Promise<{ code: string }> {
  if (!(await isWechatInstalled())) throw new CodedError('SOCIAL_PROVIDER_UNAVAILABLE')
  // The clock starts after the installation check, so that check does not use up the budget.
  const limit = foregroundTimeout(WECHAT_FOREGROUND_LIMIT_MS)
  try {
    const { code } = await Promise.race([
      requestWechatAuthCode({
        appId: WECHAT_APP_ID,
        universalLink: WECHAT_UNIVERSAL_LINK,
        scope: 'snsapi_userinfo',
        state: createState(),
      }),
      limit.expired,
    ])
    return { code }
  } catch (error) {
    // Losing the race does not end the native request, so it is cancelled explicitly. A failing
    // cancel is swallowed, or it would replace the timeout error that the caller has to see.
    if (errorCode(error) === 'REQUEST_TIMEOUT') await cancelWechatAuthRequest().catch(() => undefined)
    throw error
  } finally {
    // Runs on success as well; otherwise the timer and the app state subscription would outlive
    // the sign-in.
    limit.stop()
  }
}

/** Rejects with "REQUEST_TIMEOUT" after `budgetMs` in this app; the time that the user spends in another one is free. */
function foregroundTimeout(
  budgetMs: number,
  app: Pick<typeof appState, 'get' | 'subscribe'> = appState,
  clock: Clock = systemClock,
): { expired: Promise<never>; stop: () => void } {
  let spent = 0
  let activeSince: number | null = null
  let timer: Timer | null = null
  let expire: () => void = () => undefined
  const expired = new Promise<never>((_resolve, reject) => {
    expire = () => reject(new CodedError('REQUEST_TIMEOUT'))
  })
  // Whoever lost the race to it does not wait for it any more.
  expired.catch(() => undefined)

  // Banks the elapsed time on leaving and starts a timer for the rest on return. With a budget of
  // 8000, 3000 spent here and 20000 in WeChat, the new timer runs for 5000. A repeated "active" is
  // ignored, so that no second timer starts.
  const follow = () => {
    if (app.get() === 'active') {
      if (activeSince !== null) return
      activeSince = clock.monotonic()
      timer = clock.setTimeout(finish, Math.max(0, budgetMs - spent))
    } else if (activeSince !== null) {
      spent += clock.monotonic() - activeSince
      activeSince = null
      clock.clearTimeout(timer)
    }
  }
  const unsubscribe = app.subscribe(follow)
  const stop = () => {
    clock.clearTimeout(timer)
    unsubscribe()
  }
  const finish = () => {
    stop()
    expire()
  }
  // Picks up the current state, since the app may already be active. It has to come after finish
  // is defined, because follow passes it to the timer.
  follow()
  return { expired, stop }
}
