import { authReturnUrl, serviceOrigin } from '@/platform/device/app-address'
import { deviceInfo } from '@/platform/device/device-info'
import type { AuthRealm } from './account-key'

/** What is fixed when the app is built. Every `EXPO_PUBLIC_…` variable is named in full, since the bundler puts its value in place. */

/** The realm whose auth service this build signs in to by default. */
export const BUILD_AUTH_REGION: AuthRealm = 'cn'
/** The deployment: chooses push variants, legal pages and where diagnostics go. */
export const AUTH_REGION: 'cn' | 'global' | 'dev' = 'cn'

export const APP_BINARY_VERSION: string = deviceInfo.appVersion
export const APP_SCHEME: 'zephyn' | 'zirarivo' | 'rorazazev' = 'zephyn'

export const ENDPOINT_MANIFEST_BASE_URL: string = process.env.EXPO_PUBLIC_MANIFEST_BASE_URL || serviceOrigin
export const DEV_RELEASE_ENDPOINT_MANIFEST_BASE_URL: string = process.env.EXPO_PUBLIC_RELEASE_MANIFEST_BASE_URL ?? ''

/** Set when bundle updates come from the product's own update server. */
export const IS_OTA_SELFHOST: boolean = process.env.EXPO_PUBLIC_OTA_SELFHOST === '1'
/** A fixed update server; without one the endpoint manifest names it. */
export const FIXED_UPDATE_SERVER_URL: string = process.env.EXPO_PUBLIC_UPDATE_SERVER_URL ?? ''

export const MOBILE_VISUAL_MOCK_ENABLED: boolean = process.env.EXPO_PUBLIC_VISUAL_MOCK === '1'
export const MOBILE_VISUAL_MOCK_REALDATA_URL: string = process.env.EXPO_PUBLIC_VISUAL_MOCK_REALDATA_URL ?? ''

/** Where the browser returns to after signing in. */
export const MOBILE_REDIRECT_URL: string = authReturnUrl

export const WECHAT_APP_ID: string = process.env.EXPO_PUBLIC_WECHAT_APP_ID ?? ''
export const WECHAT_UNIVERSAL_LINK: string = process.env.EXPO_PUBLIC_WECHAT_UNIVERSAL_LINK ?? ''
export const MOBILE_WECHAT_LOGIN_ENABLED: boolean = WECHAT_APP_ID !== '' && WECHAT_UNIVERSAL_LINK !== ''

export interface MobileGoogleConfig {
  webClientId: string
  iosClientId: string
  iosUrlScheme: string
}

/** The Google client ids, from the app configuration when `fromAppConfig` is set, else from the build's environment. */
export function resolveMobileGoogleConfig(
  fromAppConfig: boolean,
  appConfig: Partial<MobileGoogleConfig> | null | undefined,
  environment: Record<string, string | undefined>,
): MobileGoogleConfig {
  const source = fromAppConfig
    ? appConfig
    : {
        webClientId: environment.EXPO_PUBLIC_GOOGLE_WEB_CLIENT_ID,
        iosClientId: environment.EXPO_PUBLIC_GOOGLE_IOS_CLIENT_ID,
        iosUrlScheme: environment.EXPO_PUBLIC_GOOGLE_IOS_URL_SCHEME,
      }
  return {
    webClientId: source?.webClientId?.trim() ?? '',
    iosClientId: source?.iosClientId?.trim() ?? '',
    iosUrlScheme: source?.iosUrlScheme?.trim() ?? '',
  }
}

const google = resolveMobileGoogleConfig(false, null, {
  EXPO_PUBLIC_GOOGLE_WEB_CLIENT_ID: process.env.EXPO_PUBLIC_GOOGLE_WEB_CLIENT_ID,
  EXPO_PUBLIC_GOOGLE_IOS_CLIENT_ID: process.env.EXPO_PUBLIC_GOOGLE_IOS_CLIENT_ID,
  EXPO_PUBLIC_GOOGLE_IOS_URL_SCHEME: process.env.EXPO_PUBLIC_GOOGLE_IOS_URL_SCHEME,
})
export const GOOGLE_WEB_CLIENT_ID: string = google.webClientId
export const GOOGLE_IOS_CLIENT_ID: string = google.iosClientId
