import type { AccountFeature } from '@/auth/account-features'
import { clearAccountMediaCache } from './transfers/account-media-cache'
import { clearSharedCopies } from './transfers/share-copy'

export const filesOfAccount: AccountFeature = {
  clear: [clearAccountMediaCache, () => clearSharedCopies()],
}
