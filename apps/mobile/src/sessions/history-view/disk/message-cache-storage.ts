/*
 * Stores each text in a file and treats the key-value store as a fallback that is emptied step by
 * step. Reads ask the file first, and a text found only in the old place is moved on the way out.
 * Since the file wins, a leftover old copy does no harm until the file is gone, so removal has to
 * reach both places.
 */
import { keyValueStore } from '@/platform/storage/key-value-store'
import { guardCacheWrite } from './cache-write-failures'
import { attemptAll, createHistoryDiskIO, type HistoryDiskIO } from './history-disk-io'

let opened: HistoryDiskIO | null = null
const disk = () => {
  opened ??= createHistoryDiskIO('session-messages-v1')
  return opened
}
const fileOf = (key: string) => `${key}.json`
const CLEANUP_FAILED = 'Cache cleanup failed'

/** Copies of conversations, one file each. Older versions kept them in the key-value store, from where they move here. */
export const messageCacheStorage = {
  async getItem(key: string): Promise<string | null> {
    const text = await disk().read(fileOf(key))
    if (text !== null) return text
    const legacy = await keyValueStore.getItem(key)
    if (legacy === null) return null
    try {
      // The file is written before the old copy is removed, so a failure between the two leaves a
      // duplicate and not a loss.
      await guardCacheWrite(() => disk().write(fileOf(key), legacy))
      await keyValueStore.removeItem(key)
    } catch {
      // It stays where it is for a later attempt.
    }
    return legacy
  },
  async setItem(key: string, text: string): Promise<void> {
    await guardCacheWrite(() => disk().write(fileOf(key), text))
    await keyValueStore.removeItem(key).catch(() => undefined)
  },
  removeItem: (key: string): Promise<void> =>
    guardCacheWrite(() =>
      attemptAll([() => keyValueStore.removeItem(key), () => disk().remove(fileOf(key))], CLEANUP_FAILED),
    ),
  async legacyKeys(prefix: string): Promise<string[]> {
    // The dot keeps a prefix ending in v1 from matching keys that begin with v10.
    return (await keyValueStore.getAllKeys()).filter((key) => key.startsWith(`${prefix}.`))
  },
  async migrateLegacy(key: string): Promise<void> {
    // An existing file is newer than the old copy, which is then dropped without being read.
    if ((await disk().read(fileOf(key))) === null) await messageCacheStorage.getItem(key)
    else await keyValueStore.removeItem(key)
  },
  clear: (prefix: string): Promise<void> =>
    guardCacheWrite(() =>
      attemptAll(
        [
          async () => {
            const keys = await messageCacheStorage.legacyKeys(prefix)
            if (keys.length > 0) await keyValueStore.multiRemove(keys)
          },
          async () => {
            // The prefix plays no part here: the whole folder goes, including temporary files left
            // by interrupted writes.
            const names = await disk().files()
            const removals = names.map((name) => () => disk().remove(name))
            await attemptAll(removals, CLEANUP_FAILED)
          },
        ],
        CLEANUP_FAILED,
      ),
    ),
}
