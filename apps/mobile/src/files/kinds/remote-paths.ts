const DRIVE_OR_SHARE = /^(?:[A-Za-z]:[\\/]|\\\\)/

/** The absolute path on the computer, in the way that the computer writes its paths. */
export function joinRelPath(folder: string, relPath: string): string {
  if (!relPath) return folder
  const isWindows = DRIVE_OR_SHARE.test(folder)
  const separator = isWindows ? '\\' : '/'
  const below = isWindows ? relPath.replaceAll('/', '\\') : relPath
  const isClosed = folder.endsWith('/') || (isWindows && folder.endsWith('\\'))
  return isClosed ? folder + below : folder + separator + below
}

/** Null for what lies at the root. */
export function parentRelPath(relPath: string): string | null {
  const end = relPath.lastIndexOf('/')
  return end > 0 ? relPath.slice(0, end) : null
}

/** The place that a document's reference means; null for one that leads out of the folder. */
export function resolveBeside(relPath: string, target: string): string | null {
  const segments = relPath.split('/').slice(0, -1)
  for (const segment of target.split('/')) {
    if (segment === '..' && segments.pop() === undefined) return null
    if (segment && segment !== '.' && segment !== '..') segments.push(segment)
  }
  return segments.join('/')
}
