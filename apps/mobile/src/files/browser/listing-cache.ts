/*
 * Keeps folder listings in two layers: an LRU cache in memory and kept texts that outlast the app.
 * Reads try memory first and copy what they find in storage back into it; writes fill memory at
 * once and storage later.
 */
import { LruCache } from '@/lib/lru-cache'
import { asRecord, parseJson } from '@/lib/read-record'
import { dropAllFilesIndex } from './all-files-index'
import { type BrowsedFolder, folderScope } from './browsed-folder'
import { type FolderEntry, normalizeRemoteOpDirEntries } from './folder-entries'
import { createKeptTexts } from './kept-texts'

const MOST_LISTINGS = 150

const kept = createKeptTexts('zqt.fileBrowserListing.v2', MOST_LISTINGS)
const listings = new LruCache<string, FolderEntry[]>({ maxEntries: MOST_LISTINGS })
/**
 * The null character can't occur in a path, so it marks clearly where the relative path begins.
 */
const keyOf = (folder: BrowsedFolder, relPath: string) => `${folderScope(folder)}\0${relPath}`

/** What the phone has read of a folder in this run: a screen can draw it in its first frame. */
export const getCachedListingSync = (folder: BrowsedFolder, relPath: string): FolderEntry[] | null =>
  listings.get(keyOf(folder, relPath)) ?? null

export async function readCachedListing(folder: BrowsedFolder, relPath: string): Promise<FolderEntry[] | null> {
  const key = keyOf(folder, relPath)
  const known = listings.get(key)
  if (known) return known
  const entries = asRecord(parseJson((await kept.read(key)) ?? ''))?.entries
  // Without an array of entries the listing counts as unknown; an empty array is a known, empty
  // folder.
  if (!Array.isArray(entries)) return null
  const listing = normalizeRemoteOpDirEntries(entries)
  listings.set(key, listing)
  return listing
}

export function storeCachedListing(folder: BrowsedFolder, relPath: string, entries: FolderEntry[]): void {
  const key = keyOf(folder, relPath)
  listings.set(key, entries)
  // Names may have come or gone.
  dropAllFilesIndex(folder)
  // Passed as a function, so the JSON is built, and the time taken, only when the text is stored.
  kept.write(key, () => JSON.stringify({ v: 1, at: Date.now(), entries }))
}

export function clearCachedListings(): Promise<void> {
  listings.clear()
  return kept.clear()
}
