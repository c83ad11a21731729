import { files } from '@/platform/files/files'

const UUID = '[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}'
const SHARE_FOLDER = new RegExp(`^zephyn-share-${UUID}$`, 'i')
const SHARED_COPY = new RegExp(`^(file://.*/)(zephyn-share-${UUID})/([^/]+)$`, 'i')
const MAX_AGE_MS = 604_800_000

/**
 * Where a shared file lies, when it lies in a share folder of this app. Anything else is an address that the sender
 * chose: it may be a file of our own, which must neither be sent nor deleted.
 */
export function sharedCopyAt(uri: string): { parent: string; folder: string; name: string } | null {
  const [, parent, folder, name] = SHARED_COPY.exec(uri) ?? []
  const isOurs = parent && [files.cacheDirectory, files.documentDirectory].some((root) => parent.startsWith(root))
  // An encoded slash leads out of the folder as well as a plain one.
  const leadsElsewhere = /(^|\/)\.\.?(\/|$)/.test(decoded(parent ?? '')) || /\/|^\.\.?$/.test(decoded(name ?? ''))
  return isOurs && folder && name && !leadsElsewhere ? { parent, folder, name } : null
}

/** The name under which a shared file travels on; empty when it has none that is safe on every computer. */
export function sharedFileName(uri: string): string {
  const last = (text: string) => text.split(/[/\\]/).at(-1) ?? ''
  const name = last(decoded(last(uri.split(/[?#]/, 1)[0] as string))).trim()
  return name === '.' || name === '..' ? '' : name
}

const decoded = (text: string) => {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

/** A copy that was cleaned away can't be offered any more. What can't be looked up counts as there. */
export async function isMissingShareCopy(uri: string): Promise<boolean> {
  const copy = sharedCopyAt(uri)
  if (!copy) return false
  try {
    const names = await files.list(copy.parent + copy.folder)
    return !names.some((name) => decoded(name) === decoded(copy.name))
  } catch {
    return false
  }
}

/** Removes what other apps have shared; never fails, and never touches a file elsewhere. */
export async function deleteIncomingSharedFiles(uris: readonly string[]): Promise<void> {
  const folders = uris.flatMap((uri) => {
    const copy = sharedCopyAt(uri)
    return copy ? [copy.parent + copy.folder] : []
  })
  await Promise.allSettled([...new Set(folders)].map((folder) => files.remove(folder)))
}

/** Shares that nobody took within a week. */
export async function cleanupExpiredIncomingShares(now = Date.now()): Promise<void> {
  for (const root of [files.cacheDirectory, files.documentDirectory]) {
    const names = await files.list(root).catch(() => [])
    for (const name of names.filter((entry) => SHARE_FOLDER.test(entry))) {
      const folder = root + name
      const times = await Promise.all(
        (await files.list(folder).catch(() => [])).map((file) =>
          files.info(`${folder}/${encodeURIComponent(decoded(file))}`).catch(() => null),
        ),
      )
      const newest = Math.max(0, ...times.map((entry) => entry?.modifiedAt ?? 0))
      if (newest > 0 && now - newest >= MAX_AGE_MS) await files.remove(folder).catch(() => undefined)
    }
  }
}
