/*
 * Lists every file below a folder through the transport and remembers the answer in memory for a
 * minute. Calls for the same folder share one running read, and the scope in the key keeps
 * accounts and computers apart.
 */
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { readFitting, readName } from '@/lib/read-record'
import { SingleFlight } from '@/lib/single-flight'
import { type BrowsedFolder, folderScope } from './browsed-folder'

const FRESH_MS = 60_000
const MOST_FILES = 50_000

export interface AllFilesIndex {
  files: string[]
  /** The computer stopped at its limit: what lies beyond was not looked at. */
  truncated: boolean
}

const indexes = new Map<string, { index: AllFilesIndex; at: number }>()
const reads = new SingleFlight<string, AllFilesIndex>()

/** The paths of all files below the folder, by which names are searched. */
export async function loadAllFilesIndex(
  transport: MobileTamberTransport,
  folder: BrowsedFolder,
): Promise<AllFilesIndex> {
  const key = folderScope(folder)
  const known = indexes.get(key)
  // Age counts from the arrival of the answer: one asked for at 0 s and received at 5 s serves
  // until just before 65 s.
  if (known && Date.now() - known.at < FRESH_MS) return known.index
  return reads.run(key, async () => {
    const answer = await withTransientRemoteRetry(() =>
      transport.fileBrowser.listAllFiles(folder.workdir, { cap: MOST_FILES }),
    )
    const index = { files: readFitting(answer?.files, readName), truncated: answer?.truncated === true }
    // Reached only when the read succeeded, so a failure leaves nothing behind and the next call
    // asks again.
    indexes.set(key, { index, at: Date.now() })
    return index
  })
}

export const dropAllFilesIndex = (folder: BrowsedFolder): void => void indexes.delete(folderScope(folder))
export const clearAllFilesIndexes = (): void => indexes.clear()
