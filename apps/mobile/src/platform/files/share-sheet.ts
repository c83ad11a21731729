import { shareAsync } from 'expo-sharing'
import type { ShareFileOptions } from './share-sheet-types'

/** Completes when the sheet has closed, whatever the user chose there. */
export async function shareFile(path: string, { mimeType, title }: ShareFileOptions = {}): Promise<void> {
  await shareAsync(path, { mimeType, dialogTitle: title })
}
