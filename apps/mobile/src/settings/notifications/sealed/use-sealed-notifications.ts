import { useEffect } from 'react'
import { mutateMobileSkeinPush } from '@/device-link/skein/skein-push'
import { mobileSkeinDirectory } from '@/device-link/skein/skein-runtime'
import { readPushEnabled, subscribePushPreferences } from '../push/push-preferences'
import { clearMobileSkeinNotifications, updateMobileSkeinNotificationTrust } from './sealed-delivery'

/** Lets the computers of the user's own network tell this device what is new there. */
export function useSealedNotifications(): void {
  useEffect(() => {
    const follow = () => {
      const directory = mobileSkeinDirectory.get()
      // What goes wrong is tried again with the next directory.
      if (directory) updateMobileSkeinNotificationTrust(directory).catch(() => undefined)
      else clearMobileSkeinNotifications()
    }
    const choose = async (isSignedOut?: true) => {
      if (isSignedOut) return
      if (await readPushEnabled()) follow()
      else await mutateMobileSkeinPush('DELETE').catch(() => undefined)
    }
    follow()
    const ends = [mobileSkeinDirectory.subscribe(follow), subscribePushPreferences((out) => void choose(out))]
    return () => {
      for (const end of ends) end()
    }
  }, [])
}
