import { useEffect, useState } from 'react'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { LruCache } from '@/lib/lru-cache'
import { SingleFlight } from '@/lib/single-flight'
import { createSlots } from '@/lib/slots'
import { type BrowsedFolder, folderScope } from './browsed-folder'
import type { FileBrowserItem } from './file-browser-items'

/** A cell that is only scrolled past asks for nothing. */
const DELAY_MS = 200
const AT_ONCE = 3

export interface PreviewedFile {
  transport: MobileTamberTransport
  folder: BrowsedFolder
  item: Pick<FileBrowserItem, 'relPath' | 'mtimeMs' | 'sizeBytes'>
}
interface PreviewSource {
  maxEntries: number
  /** From the phone; undefined when it knows nothing of the file. */
  readKept(key: string): Promise<string | null | undefined>
  /** From the computer; null for a file that has no preview. */
  fetch(file: PreviewedFile, key: string): Promise<string | null>
}
export type FilePreviews = ReturnType<typeof createFilePreviews>

/** Small previews for a grid of files, each asked for once while the file stays the same. */
export function createFilePreviews({ maxEntries, readKept, fetch }: PreviewSource) {
  /** Null stands for a file that has none. */
  const known = new LruCache<string, string | null>({ maxEntries })
  const loads = new SingleFlight<string, string | null>()
  const inSlot = createSlots(AT_ONCE)
  const keyOf = ({ folder, item }: PreviewedFile) => [folderScope(folder), item.relPath, item.mtimeMs].join('\0')

  return {
    peek: (file: PreviewedFile): string | null | undefined => known.get(keyOf(file)),
    /** Never fails; a failure is asked about again. */
    async load(file: PreviewedFile): Promise<string | null> {
      const key = keyOf(file)
      const found = known.get(key)
      if (found !== undefined) return found
      try {
        return await loads.run(key, async () => {
          const preview = (await readKept(key)) ?? (await inSlot(() => fetch(file, key)))
          known.set(key, preview)
          return preview
        })
      } catch {
        return null
      }
    },
    clear: () => known.clear(),
  }
}

/** The preview of the file that a cell shows, once there is one. Without a file nothing is asked. */
export function useFilePreview(previews: FilePreviews, file: PreviewedFile | null): string | null {
  const [loaded, setLoaded] = useState<{ of: string; preview: string | null } | null>(null)
  const of = file && JSON.stringify([folderScope(file.folder), file.item.relPath, file.item.mtimeMs])
  const peeked = file ? previews.peek(file) : null
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key names the file in its present version
  useEffect(() => {
    if (!file || !of || previews.peek(file) !== undefined) return
    let isShown = true
    const timer = setTimeout(async () => {
      const preview = await previews.load(file)
      if (isShown) setLoaded({ of, preview })
    }, DELAY_MS)
    return () => {
      isShown = false
      clearTimeout(timer)
    }
  }, [previews, of])
  return peeked ?? (loaded?.of === of ? loaded.preview : null)
}
