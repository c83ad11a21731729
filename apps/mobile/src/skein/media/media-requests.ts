/*
 * Carries out the app's media requests for encrypted objects on the phone: a presign request
 * yields a receipt for a decrypted local file, a deletion is passed on to the service, and other
 * paths or methods throw.
 */
import { deviceLinkMediaApiBaseUrl, normalizeSelfHostedRelayBase } from '@/auth/self-hosted-relay'
import type { GuardedFetchOptions, PeerNetworkAnswer, PeerNetworkIdentity } from '@/auth/session/peer-network-requests'
import { CodedError } from '@/lib/coded-error'
import { asRecord, readText } from '@/lib/read-record'
import { deleteMobileSkeinMedia, openMobileSkeinMedia } from './open-media'

/** Answers what is asked about an encrypted object: no service could say where its content lies. */
export async function mobileSkeinMediaRequest(
  path: string,
  options: GuardedFetchOptions,
  enrollment: PeerNetworkIdentity,
): Promise<PeerNetworkAnswer> {
  const { assertCurrent, baseUrl, method } = options
  const key = readText(asRecord(options.body)?.key) ?? ''
  assertCurrent()
  // Both sides are normalized, so two spellings that normalize alike still match. A key whose
  // media belong to another base stops here, before anything is opened or deleted.
  if (normalizeSelfHostedRelayBase(baseUrl) !== normalizeSelfHostedRelayBase(deviceLinkMediaApiBaseUrl(key)))
    throw new CodedError('SKEIN_MEDIA_SCOPE_MISMATCH')
  if (path === '/api/device-link/media/presign-get' && method === 'POST') {
    const receipt = await openMobileSkeinMedia(key, enrollment, options)
    assertCurrent()
    return { handled: true, value: receipt }
  }
  if (path === '/api/device-link/media' && method === 'DELETE') {
    await deleteMobileSkeinMedia(key, enrollment, options)
    return { handled: true, value: { deleted: true } }
  }
  throw new CodedError('SKEIN_UNSUPPORTED_MEDIA_REQUEST')
}
