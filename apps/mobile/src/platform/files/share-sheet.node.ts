import type { ShareFileOptions } from './share-sheet-types'

/** What was offered to other apps, for tests to read. */
export const shared: { path: string; mimeType?: string }[] = []

export async function shareFile(path: string, { mimeType }: ShareFileOptions = {}): Promise<void> {
  shared.push({ path, mimeType })
}
