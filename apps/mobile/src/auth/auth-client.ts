/*
 * Builds an auth client bound to one realm and device, with requests going through the app's own
 * HTTP layer.
 */
import { log } from '@/lib/log'
import { httpRequest } from '@/platform/network/http'
import type { AuthRealm } from './account-key'
import { BUILD_AUTH_REGION } from './build-config'
import { getAuthLocale } from './login-language'
import { ZephynAuthClient } from './service/auth-api'
import { getMobileEndpointForRealm } from './session-realm'

/** A client for one operation; the realm's addresses must be loaded. */
export function authClientFor(deviceId: string, realm: AuthRealm = BUILD_AUTH_REGION): ZephynAuthClient {
  // Address and locale are read once, here, so a client kept longer would miss later changes to
  // them.
  return new ZephynAuthClient({
    baseUrl: getMobileEndpointForRealm(realm, 'authApiBaseUrl'),
    region: realm,
    deviceId,
    clientType: 'mobile',
    locale: getAuthLocale(),
    fetch: httpRequest,
    onRequestError: (path, status, error) =>
      log('warn', 'auth', 'request failed', { path, region: realm, status, error }),
  })
}
