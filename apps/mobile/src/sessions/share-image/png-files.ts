import { decodeBase64 } from 'tamber-shared/base64'
import { files } from '@/platform/files/files'
import { shareFile } from '@/platform/files/share-sheet'

const folder = `${files.cacheDirectory}conversation-share/`
/** The app that took a picture may read it much later. */
const KEPT = 3
const REMOVED_AT_ONCE = 8

/** Null when it could not be written. */
export async function writeConversationSharePngTemp(base64: string): Promise<string | null> {
  const random = Math.random().toString(36).slice(2, 8)
  const path = `${folder}conversation-${Date.now().toString(36)}-${random}.png`
  try {
    const bytes = decodeBase64(base64.replace(/\s/g, ''))
    if (!bytes?.length) return null
    await files.makeDirectory(folder)
    await files.writeBytes(path, bytes)
    return path
  } catch {
    await deleteConversationSharePngTemp(path)
    return null
  }
}

export async function deleteConversationSharePngTemp(path: string): Promise<void> {
  await files.remove(path).catch(() => undefined)
}

export async function cleanupConversationSharePngTemps(): Promise<void> {
  try {
    const names = (await files.list(folder)).filter((name) => /^conversation-.*\.png$/i.test(name))
    const found = await Promise.all(
      names.map(async (name) => ({ name, at: (await files.info(folder + name))?.modifiedAt ?? 0 })),
    )
    const old = found.sort((one, other) => other.at - one.at).slice(KEPT, KEPT + REMOVED_AT_ONCE)
    await Promise.all(old.map(({ name }) => deleteConversationSharePngTemp(folder + name)))
  } catch {
    // The next picture tries again.
  }
}

let openSheet: Promise<unknown> | null = null

/** Completes when the share sheet has closed. */
export async function shareConversationPng(path: string, title: string): Promise<void> {
  const sheet = shareFile(path, { mimeType: 'image/png', title })
  const closed = sheet.catch(() => undefined)
  openSheet = closed
  try {
    await sheet
  } finally {
    if (openSheet === closed) openSheet = null
  }
}

/** They go with their account, but not while another app is just taking one. */
export async function clearConversationSharePngs(): Promise<void> {
  if (openSheet) void openSheet.then(clearConversationSharePngs)
  else await files.remove(folder)
}
