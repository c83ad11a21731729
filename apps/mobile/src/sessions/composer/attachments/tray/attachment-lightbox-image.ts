/*
 * Builds the lightbox entry for one attached picture; the title also goes into the media payload
 * that the entry carries.
 */
import type { LightboxImage } from '@/files/lightbox/lightbox-types'
import { buildMediaPayload } from '../../../presentation/messages/message-payload'

export function attachmentLightboxImage(key: string, title: string, url: string, mimeType?: string): LightboxImage {
  const payload = buildMediaPayload({ kind: 'image', previewable: true, title, url, mimeType }, title)
  return { key, title, url, payload }
}
