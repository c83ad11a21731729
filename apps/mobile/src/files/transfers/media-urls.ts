const DESKTOP_MEDIA = /^(?:zqt-(?:image|video|file|audio)|zephyn-media):\/\//

/** Media that only the computer which holds it can deliver. */
export function isDesktopLocalMediaUrl(url: unknown): url is string {
  return typeof url === 'string' && DESKTOP_MEDIA.test(url)
}

/** Media that can be shown as they are. */
export function isDirectPreviewableMediaUrl(url: unknown): url is string {
  return typeof url === 'string' && (/^(?:https?:\/\/|data:image\/)/.test(url) || /^data:(?:audio|video)\//i.test(url))
}

/** A task that its computer runs on another machine. */
export interface RemoteHostPlace {
  sessionId: string
  remoteHostId: string
  workdir: string
}

interface FileUrlOptions {
  /** The computer refuses a file that lies elsewhere. */
  baseDir?: string
  /** The computer refuses a larger one. */
  maxBytes?: number
  /** Gives a changed file another address. */
  version?: number
}

/** The address by which a computer delivers a file, its own or that of the machine where the task runs. */
export function remoteFileMediaUrl(path: string, host?: RemoteHostPlace, options: FileUrlOptions = {}): string {
  const { version, ...limits } = options
  const query = Object.entries({ path, ...host, ...limits, v: version || undefined }).filter(
    ([, value]) => value !== undefined,
  )
  return `zqt-file://open?${query.map(([name, value]) => `${name}=${encodeURIComponent(String(value))}`).join('&')}`
}
