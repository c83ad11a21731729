import type { AccountFeature } from '@/auth/account-features'
import { forgetKeptRequests } from './kept-request'

/** Who signs in again after a session has ended by itself still learns what became of a request. */
export const companionsOfAccount: AccountFeature = { clearDrafts: forgetKeptRequests }
