import type { Translate } from '@/i18n/translator'
import { showConfirm } from '@/ui/sheets/confirm'

/** Tasks go on without the phone; whoever leaves while some run is told so. */
export async function confirmLogout(t: Translate, hasRunningTasks: boolean, logOut: () => void): Promise<void> {
  const confirmed = await showConfirm({
    title: t('settings.account.logoutConfirmTitle'),
    message: t(hasRunningTasks ? 'settings.account.logoutConfirmRunning' : 'settings.account.logoutHint'),
    cancelLabel: t('devices.common.cancel'),
    confirmLabel: t('settings.account.logout'),
    destructive: true,
    cancelable: true,
  })
  if (confirmed) logOut()
}
