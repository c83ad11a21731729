import type { Translate } from '@/i18n/translator'
import { showConfirm } from './confirm'

/** Whether what was written may be lost. */
export const confirmDiscard = (t: Translate): Promise<boolean> =>
  showConfirm({
    title: t('devices.companions.automation.unsavedTitle'),
    message: t('devices.companions.automation.unsavedBody'),
    cancelLabel: t('devices.common.cancel'),
    confirmLabel: t('devices.companions.automation.discard'),
    destructive: true,
    cancelable: true,
  })
