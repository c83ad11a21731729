/*
 * Picks the title, subtitle and picture for a saved account, with fallbacks for what is missing.
 */
import { DISPLAY_BRAND_NAME } from '@/theme/brand'
import type { MobileSavedAccount } from './vault/account-vault-record'

export interface SavedAccountPresentation {
  isOrg: boolean
  imageUrl: string | null
  title: string
  subtitle: string | null
}

type Presented = Pick<MobileSavedAccount, 'kind' | 'displayName' | 'email' | 'avatarUrl' | 'orgName' | 'orgLogoUrl'>

/** An account of an organisation shows the organisation first, a personal one its person. */
export function presentSavedAccount(account: Presented): SavedAccountPresentation {
  const { displayName, email, avatarUrl, orgName, orgLogoUrl } = account
  // `||` and not `??`, because an empty string counts as missing too: `orgName` '' with the person
  // Ada gives the title "Ada".
  if (account.kind === 'org')
    return { isOrg: true, imageUrl: orgLogoUrl || null, title: orgName || displayName, subtitle: displayName || null }
  // With no name, the address serves as both title and subtitle.
  return {
    isOrg: false,
    imageUrl: avatarUrl || null,
    title: displayName || email || DISPLAY_BRAND_NAME,
    subtitle: email || null,
  }
}
