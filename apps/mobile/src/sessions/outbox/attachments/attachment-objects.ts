/*
 * Asks the media service for signed upload addresses and deletes objects that were uploaded
 * before; the bytes themselves are not sent here. Both must reach the same service for the same
 * object. The presign request tells it by the shared task's id, whereas a deletion has only the
 * key and goes by its prefix. A caller may bring its own `request` in place of the usual fetch.
 */
import { parseAttachmentOssRef, SHARED_TASK_MEDIA_KEY_PREFIX } from 'tamber-shared/attachments'
import { apiFetchRaw } from '@/auth/api-fetch'
import { DEVICE_LINK_API_BASE_URL, getOfficialDeviceLinkApiBaseUrl } from '@/auth/session-realm'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { i18n } from '@/i18n/i18n'
import { extractRemoteFileExt } from '@/labels/remote-file-names'
import { WordedError } from '@/lib/coded-error'
import { asRecord, readText } from '@/lib/read-record'
import { assertMobileLegacyMediaAllowed } from '@/skein/plain-media'
import { effectiveUploadMimeType } from './attachment-kinds'
import type { MobileAttachment } from './attachment-record'

export interface UploadDescription {
  name: string
  size: number
  mimeType?: string
}
export interface PresignedUpload {
  putUrl: string
  key: string
  expiresAt: string
}
export type MediaRequest = (
  path: string,
  options: { baseUrl: string; method: string; body: object; token: string; timeoutMs?: number },
) => Promise<unknown>
export interface MediaAccess {
  token: string
  /** For the signed-in account's own request, which also reaches the peer network. */
  request?: MediaRequest
}

/**
 * Handed to each attempt separately, so two slow attempts can take about twice as long.
 */
const PRESIGN_LIMIT_MS = 12_000
const PRESIGN_ATTEMPTS = 2

/** Objects of a shared task lie with the service, whatever relay the user has joined. */
const deviceLinkMediaApiBaseUrl = (key: string) =>
  key.startsWith(SHARED_TASK_MEDIA_KEY_PREFIX) ? getOfficialDeviceLinkApiBaseUrl() : DEVICE_LINK_API_BASE_URL

export async function presignMobileAttachmentUpload(
  { name, size, mimeType }: UploadDescription,
  { token, sharedTaskId, request = apiFetchRaw }: MediaAccess & { sharedTaskId?: string },
): Promise<PresignedUpload> {
  // Awaited first, so that a rejection here ends the upload before the service is asked for an
  // address.
  await assertMobileLegacyMediaAllowed()
  const answer = await withTransientRemoteRetry(
    () =>
      request('/api/device-link/media/presign-put', {
        baseUrl: sharedTaskId ? getOfficialDeviceLinkApiBaseUrl() : DEVICE_LINK_API_BASE_URL,
        method: 'POST',
        token,
        timeoutMs: PRESIGN_LIMIT_MS,
        body: {
          size,
          contentType: effectiveUploadMimeType(mimeType),
          ext: extractRemoteFileExt(name).replace(/^\.+/, '') || 'bin',
          ...(sharedTaskId && { sharedTaskId }),
        },
      }),
    { maxAttempts: PRESIGN_ATTEMPTS },
  )
  // An answer that is no record becomes an empty one and fails the check below. Address and key
  // are required, but a missing expiry only turns into an empty text, which callers must not take
  // for a date.
  const { putUrl, key, expiresAt } = asRecord(answer) ?? {}
  if (typeof putUrl !== 'string' || typeof key !== 'string')
    throw new WordedError(i18n.t('composer.upload.invalidUploadUrl'))
  return { putUrl, key, expiresAt: readText(expiresAt) ?? '' }
}

/**
 * Sends one request without a retry, and a failure reaches the caller.
 * `discardMobileUploadedAttachment` is the variant that swallows it.
 */
export async function deleteMobileAttachmentUpload(
  key: string,
  { token, request = apiFetchRaw }: MediaAccess,
): Promise<void> {
  const baseUrl = deviceLinkMediaApiBaseUrl(key)
  await request('/api/device-link/media', { baseUrl, method: 'DELETE', token, body: { key } })
}

/** Deletes the object behind an attachment in the background; what the service keeps all the same, it lets expire. */
export function discardMobileUploadedAttachment(
  { path }: Pick<MobileAttachment, 'path'>,
  { getToken, request }: { getToken: () => Promise<string | null>; request?: MediaRequest },
): void {
  // A path that is no reference to a stored object, such as that of a local file, leaves nothing
  // to delete.
  const reference = typeof path === 'string' ? parseAttachmentOssRef(path) : null
  if (!reference) return
  const discard = async () => {
    // The token is fetched only once there is something to delete. Without one, nothing is sent.
    const token = await getToken()
    if (token) await deleteMobileAttachmentUpload(reference.ossKey, { token, request })
  }
  // Covers a failing token lookup as well as a failing request. The caller gets no promise, so an
  // unhandled rejection would otherwise be the result.
  discard().catch(() => undefined)
}
