import { readFitting } from '@/lib/read-record'

/** What a folder of a computer holds. */
export interface FolderEntry {
  type: 'directory' | 'file'
  name: string
  /** Below the folder that is browsed, with "/" on every computer. */
  relPath: string
  size: number
  /** Milliseconds since the epoch; 0 when not known. */
  mtimeMs: number
}

/** A malformed entry costs itself alone. */
export const normalizeRemoteOpDirEntries = (answer: unknown): FolderEntry[] => readFitting(answer, readEntry)

/** Reads ten thousand in a row, before the first of them is shown: a call for each member would take three times as long. */
function readEntry(value: unknown): FolderEntry | null {
  if (typeof value !== 'object' || value === null) return null
  const { type, name, relPath, size, mtimeMs } = value as Record<keyof FolderEntry, unknown>
  if (type !== 'directory' && type !== 'file') return null
  if (typeof name !== 'string' || typeof relPath !== 'string' || !name || !relPath) return null
  return { type, name, relPath, size: countOf(size), mtimeMs: countOf(mtimeMs) }
}
const countOf = (value: unknown): number =>
  typeof value === 'number' && value > 0 && value < Number.POSITIVE_INFINITY ? value : 0
