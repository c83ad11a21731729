import { mobileSkeinRequiresEncryption, waitForMobileSkeinPreferences } from '@/device-link/skein/skein-preferences'
import { CodedError } from '@/lib/coded-error'

/** A file picked right after the start must not fail because nobody has looked yet what the user wants. */
export const whenEncryptionIsChosen = () => waitForMobileSkeinPreferences().catch(() => undefined)

export async function assertMobileLegacyMediaAllowed(): Promise<void> {
  await whenEncryptionIsChosen()
  if (mobileSkeinRequiresEncryption()) throw new CodedError('SKEIN_ENCRYPTED_MEDIA_REQUIRED')
}
