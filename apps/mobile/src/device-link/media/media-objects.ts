import type { ApiFetchOptions } from '@/auth/api-fetch'
import { deviceLinkMediaApiBaseUrl } from '@/auth/self-hosted-relay'

export type MediaObjects = ReturnType<typeof createMediaObjects>

/** The copies of files that computers upload for this phone. */
export function createMediaObjects(apiFetch: (path: string, options: ApiFetchOptions) => Promise<unknown>) {
  const request = (key: string) => ({ baseUrl: deviceLinkMediaApiBaseUrl(key), body: { key } })
  return {
    presignGet: (key: string) => apiFetch('/api/device-link/media/presign-get', { ...request(key), method: 'POST' }),
    /** What cannot be removed now goes with its age. */
    remove(key: string): void {
      apiFetch('/api/device-link/media', { ...request(key), method: 'DELETE' }).catch(() => undefined)
    },
  }
}
