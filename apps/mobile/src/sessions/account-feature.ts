/*
 * Gathers the cleaners of the session features for the account code. Loading the module registers
 * one group with the session store as a side effect, and the exported object offers the others in
 * three sets: what to forget, what to clear, and the drafts.
 */
import type { AccountFeature } from '@/auth/account-features'
import { discardComposerUploads } from './composer/attachments/open-intakes'
import { clearComposerDrafts } from './composer/drafts/mobile-composer-drafts'
import { resetComposerPaletteCache } from './composer/palettes/palette-cache'
import { clearAllInteractionDrafts } from './conversation/requests/interaction-drafts'
import { clearHistoryDisk } from './history-view/disk/history-disk-authority'
import { clearCachedSessionMessages } from './history-view/disk/session-message-cache'
import { clearRemoteHistoryViews, resetRemoteHistoryViews } from './history-view/reads/remote-history-views'
import { clearRateHistoryCache } from './presentation/figures/token-rate-cache'
import { clearHomeSessionPrCache } from './pull-requests/home-session-pr-cache'
import { clearAllPendingInteractionCollapse } from './requests/collapsed-requests'
import { clearConversationSharePngs } from './share-image/png-files'
import { clearMessageReadingPositions } from './store/messages/reading-positions'
import { provideSessionBelongings } from './store/session-belongings'
import { clearPhoneRoles } from './team/roles/phone-roles-storage'

provideSessionBelongings({
  clearHistoryDisk,
  clearRemoteHistoryViews,
  resetRemoteHistoryViews,
  // One call empties both the drafts and the pending collapsed requests. In the body the name
  // means the imported function, as a method's own name is not in its scope, so this does not call
  // itself.
  clearAllInteractionDrafts() {
    clearAllInteractionDrafts()
    clearAllPendingInteractionCollapse()
  },
})

/**
 * Drafts stay out of the clear list, so a caller can empty the stores and leave unsent text alone.
 */
export const sessionsOfAccount: AccountFeature = {
  forget: [resetComposerPaletteCache, discardComposerUploads, clearRateHistoryCache, () => clearRemoteHistoryViews()],
  clear: [
    () => clearCachedSessionMessages(),
    () => clearMessageReadingPositions(),
    () => clearHistoryDisk(),
    () => clearHomeSessionPrCache(),
    () => clearPhoneRoles(),
    () => clearConversationSharePngs(),
  ],
  clearDrafts: clearComposerDrafts,
}
