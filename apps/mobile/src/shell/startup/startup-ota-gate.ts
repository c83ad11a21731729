import { useEffect, useState } from 'react'
import { IS_OTA_SELFHOST } from '@/auth/build-config'
import { REVIEW_MODE } from '@/auth/session-realm'
import { scriptUpdates } from '@/platform/updates/script-updates'

/** Holds the signed-in app back while newer scripts get their short chance. Open at once where there are none to get. */
export function useStartupOtaGate(): boolean {
  const [isEnabled] = useState(() => IS_OTA_SELFHOST && !REVIEW_MODE && scriptUpdates.isEnabled)
  const [isOpen, setOpen] = useState(!isEnabled)
  useEffect(() => {
    if (!isEnabled) return
    let isMounted = true
    const open = (mayGoOn: boolean) => {
      if (mayGoOn && isMounted) setOpen(true)
    }
    import('@/settings/updates/bundles/run-at-startup')
      .then(({ updateScriptsAtStartup }) => updateScriptsAtStartup())
      .then(open, () => open(true))
    return () => {
      isMounted = false
    }
  }, [isEnabled])
  return isOpen
}
