/*
 * Decides for each social provider whether it signs in natively or through the browser. The hook
 * applies the plain rule to a list of providers and keeps the result between renders.
 */
import { useMemo } from 'react'
import type { AuthRealm } from '../../account-key'
import { MOBILE_WECHAT_LOGIN_ENABLED } from '../../build-config'
import { isNativeSocialProviderSupported } from '../social/native-social'

export type SocialLoginMode = 'browser' | 'native'

/** How a provider signs in on this device; null where it cannot. */
export function resolveMobileSocialLoginMode(input: {
  provider: string
  region: AuthRealm
  platform: 'android' | 'ios' | 'web'
  wechatLoginEnabled: boolean
  nativeSupported: boolean
}): SocialLoginMode | null {
  // This comes before the native check, so the switch turns the provider off even where native
  // sign-in is supported.
  if (input.provider === 'wechat' && !input.wechatLoginEnabled) return null
  return input.nativeSupported ? 'native' : 'browser'
}

export function useMobileSocialProviderModes(
  providers: readonly string[],
  region: AuthRealm,
  wechatLoginEnabled: boolean = MOBILE_WECHAT_LOGIN_ENABLED,
): Readonly<Record<string, SocialLoginMode>> {
  // The list is compared by identity, so an array built anew on each render gives a new result
  // each time.
  return useMemo(() => {
    const modes: Record<string, SocialLoginMode> = {}
    for (const provider of providers) {
      const mode = resolveMobileSocialLoginMode({
        provider,
        region,
        platform: 'android',
        wechatLoginEnabled,
        nativeSupported: isNativeSocialProviderSupported(provider),
      })
      // A provider that cannot sign in gets no key at all.
      if (mode) modes[provider] = mode
    }
    return modes
  }, [providers, region, wechatLoginEnabled])
}
