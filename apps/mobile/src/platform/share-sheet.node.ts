import type { ShareFileOptions } from './share-sheet-types'

/** What was offered to other apps, for tests to read. */
export const shared: ({ text: string } | { path: string; mimeType?: string })[] = []

export function isShareAvailable(_what: 'text' | 'file' = 'text'): boolean {
  return true
}

export async function shareText(text: string, _title?: string): Promise<void> {
  shared.push({ text })
}

export async function shareFile(path: string, { mimeType }: ShareFileOptions = {}): Promise<void> {
  shared.push({ path, mimeType })
}
