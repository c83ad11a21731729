import { asRecord, readText } from '@/lib/read-record'

export interface FolderListing {
  resolvedPath: string
  parent: string | null
  folders: { name: string; path: string; isHidden: boolean }[]
  drives: string[]
  drivesPending: boolean
}

const separatorOf = (path: string): string => (path.includes('\\') ? '\\' : '/')

/** The folder above, null at the top of a drive. */
export function parentFolder(path: string): string | null {
  const separator = separatorOf(path)
  const trimmed = path.replace(/[/\\]+$/, '')
  const at = trimmed.lastIndexOf(separator)
  if (trimmed === '' || at < 0) return null
  const parent = trimmed.slice(0, at)
  return parent === '' || /^[A-Za-z]:$/.test(parent) ? parent + separator : parent
}

/** A computer's answer about one of its folders. */
export function readFolderListing(answer: unknown): FolderListing {
  const record = asRecord(answer)
  const resolvedPath = readText(record?.resolvedPath) ?? ''
  if (!record || !resolvedPath) throw new Error('MIGRATION_UNSUPPORTED')
  const separator = separatorOf(resolvedPath)
  const folders = (Array.isArray(record.entries) ? record.entries : []).flatMap((value) => {
    const entry = asRecord(value)
    const name = readText(entry?.name)
    const kind = readText(entry?.kind)
    // Computers name folders and links in their own ways; only files are named alike.
    const isFolder = entry?.isDirectory === true || entry?.type === 'directory' || (kind !== null && kind !== 'file')
    if (!name || !isFolder) return []
    const path = readText(entry?.path) ?? resolvedPath.replace(/[/\\]+$/, '') + separator + name
    return [{ name, path, isHidden: name.startsWith('.') }]
  })
  const drives = (Array.isArray(record.drives) ? record.drives : []).flatMap(
    (drive) => readText(drive) ?? readText(asRecord(drive)?.path) ?? [],
  )
  return {
    resolvedPath,
    // Null says that the computer shows nothing above.
    parent: record.parent === null ? null : parentFolder(resolvedPath),
    folders: folders.sort((a, b) => a.name.localeCompare(b.name)),
    drives: drives.filter((drive) => drive !== '/'),
    drivesPending: record.drivesPending === true,
  }
}
