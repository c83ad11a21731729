/*
 * Hands text to React Native's share dialog and files to `expo-sharing`; both promises settle with
 * the call beneath them.
 */
import { shareAsync } from 'expo-sharing'
import { Share } from 'react-native'
import type { ShareFileOptions } from './share-sheet-types'

export function isShareAvailable(_what: 'text' | 'file' = 'text'): boolean {
  return true
}

/** Completes when the sheet has closed, whatever the user chose there. */
export async function shareText(text: string, title?: string): Promise<void> {
  // The title goes in twice because `dialogTitle` is what Android's chooser shows.
  await Share.share({ message: text, title }, { dialogTitle: title })
}

export async function shareFile(path: string, { mimeType, title }: ShareFileOptions = {}): Promise<void> {
  await shareAsync(path, { mimeType, dialogTitle: title })
}
