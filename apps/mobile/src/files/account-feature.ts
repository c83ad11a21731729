/*
 * Gathers what the file features hold for an account into two lists of callbacks. The file index
 * and the thumbnails under forget live in memory alone, while clearing the snippets empties both
 * their memory and their kept texts.
 */
import type { AccountFeature } from '@/auth/account-features'
import { clearAllFilesIndexes } from './browser/all-files-index'
import { clearDocumentSnippets } from './browser/document-snippets'
import { fileThumbnails } from './browser/file-thumbnails'
import { clearCachedListings } from './browser/listing-cache'
import { clearAccountMediaCache } from './transfers/account-media-cache'
import { clearSharedCopies } from './transfers/share-copy'
import { forgetFileTexts } from './viewers/text/use-file-text'

export const filesOfAccount: AccountFeature = {
  forget: [clearAllFilesIndexes, forgetFileTexts, fileThumbnails.clear],
  clear: [
    clearAccountMediaCache,
    () => clearSharedCopies(),
    () => clearCachedListings(),
    () => clearDocumentSnippets(),
  ],
}
