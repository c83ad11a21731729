import { asRecord, readFitting, readName, readNumber } from '@/lib/read-record'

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
export const normalizeRemoteOpDirEntries = (answer: unknown): FolderEntry[] =>
  readFitting(answer, (value) => {
    const entry = asRecord(value)
    const name = readName(entry?.name)
    const relPath = readName(entry?.relPath)
    const { type } = entry ?? {}
    if (!name || !relPath || (type !== 'directory' && type !== 'file')) return null
    const count = (number: unknown) => Math.max(0, readNumber(number) ?? 0)
    return { type, name, relPath, size: count(entry?.size), mtimeMs: count(entry?.mtimeMs) }
  })
