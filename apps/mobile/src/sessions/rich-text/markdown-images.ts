import { i18n } from '@/i18n/i18n'

/** A picture in a markdown text. */
export interface MobileMarkdownImage {
  url: string
  alt: string
}

const IMAGE = /!\[([^\]\n]{0,1000})\]\(<?([^\s<>()]+)>?(?:\s+"[^"\n]*")?\)/g

export function collectMobileMarkdownImages(text: string): MobileMarkdownImage[] {
  if (!text.includes('![')) return []
  return Array.from(text.matchAll(IMAGE), ([, alt = '', url = '']) => ({ url, alt }))
}

export const isMobileMarkdownImageDirectUrl = (url: string): boolean => /^https?:\/\//i.test(url)

/** The address from which a picture can be loaded. Paths within a task's folder are not resolved yet. */
export function mobileMarkdownImageUrlForWorkdir(
  url: string,
  _workdir?: string | null,
  _version?: string | null,
  _remoteHostId?: string | null,
  _sessionId?: string | null,
): string | null {
  return /^(?:https?|zqt-image|zqt-file|zephyn-media):\/\//i.test(url) ? url : null
}

/** The same for pictures that the app has to fetch. */
export function mobileMarkdownManagedImagePreviewUrl(
  ...args: Parameters<typeof mobileMarkdownImageUrlForWorkdir>
): string | null {
  const url = mobileMarkdownImageUrlForWorkdir(...args)
  return url && /^(?:zqt-image|zephyn-media):\/\//i.test(url) ? url : null
}

export function mobileMarkdownImageTitle(url: string, title?: string | null): string {
  if (title?.trim()) return title.trim()
  const segment = (url.split(/[?#]/, 1)[0] as string).split('/').at(-1) ?? ''
  try {
    return decodeURIComponent(segment) || i18n.t('message.renderer.imageFallbackTitle')
  } catch {
    return segment
  }
}
