const DESKTOP_MEDIA = /^(?:zqt-(?:image|video|file|audio)|zephyn-media):\/\//

/** Media that only the computer which holds it can deliver. */
export function isDesktopLocalMediaUrl(url: unknown): url is string {
  return typeof url === 'string' && DESKTOP_MEDIA.test(url)
}

/** Media that can be shown as they are. */
export function isDirectPreviewableMediaUrl(url: unknown): url is string {
  return typeof url === 'string' && (/^(?:https?:\/\/|data:image\/)/.test(url) || /^data:(?:audio|video)\//i.test(url))
}
