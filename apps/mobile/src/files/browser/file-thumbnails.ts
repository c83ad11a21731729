/*
 * Supplies the grid's thumbnails from the account's media cache, or else from the computer, whose
 * answer is then stored in that cache.
 */
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { readName } from '@/lib/read-record'
import { accountMediaCache } from '../transfers/account-media-cache'
import { createFilePreviews } from './file-previews'

/**
 * Looked up anew at each use, since the account can change while the app runs. Without a cache the
 * thumbnails still work, from memory alone.
 */
const cache = () => accountMediaCache(getMobileAuthOwner().accountKey)

/** Pictures as small as a cell needs them, made by the computer. */
export const fileThumbnails = createFilePreviews({
  maxEntries: 300,
  readKept: async (key) => (await cache()?.lookup(key))?.uri,
  async fetch({ transport, folder, item }, key) {
    const { ok, dataBase64, mimeType } = await transport.fileBrowser.thumbnail(folder.workdir, item.relPath)
    const base64 = readName(dataBase64)
    if (!ok || !base64) return null
    const type = readName(mimeType) ?? 'image/webp'
    const isKept = await cache()?.storeBytes(key, base64, type)
    // Prefers the address of the stored copy; if storing or finding it fails, the picture itself
    // travels in a data address.
    return (isKept && (await cache()?.lookup(key))?.uri) || `data:${type};base64,${base64}`
  },
})
