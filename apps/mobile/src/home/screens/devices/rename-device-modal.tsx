/*
 * Fills the general name dialog with the texts and the length limit for renaming a computer;
 * draft, error and saving state stay with the caller.
 */
import { useTranslation } from '@/i18n/use-translation'
import { MAX_DEVICE_NAME_LENGTH } from '@/labels/computers/device-display-name'
import { NameDialog } from '@/ui/sheets/name-dialog'

interface RenameProps {
  visible: boolean
  draft: string
  /**
   * Null when there is nothing to report.
   */
  error: string | null
  saving: boolean
  onChangeDraft(draft: string): void
  onConfirm(): void
  onCancel(): void
}

/**
 * The caller's props pass through unchanged, and saving also picks which accessibility label the
 * save button carries.
 */
export function RenameDeviceModal(props: RenameProps) {
  const { t } = useTranslation()
  return (
    <NameDialog
      {...props}
      title={t('devices.list.renameDevice.title')}
      placeholder={t('devices.list.renameDevice.placeholder')}
      maxLength={MAX_DEVICE_NAME_LENGTH}
      save={{
        label: t('devices.common.save'),
        accessibilityLabel: t(`devices.list.renameDevice.${props.saving ? 'savingA11y' : 'saveA11y'}`),
      }}
      cancel={{ label: t('devices.common.cancel'), accessibilityLabel: t('devices.list.a11y.cancelRename') }}
      testID="home.renameDevice"
    />
  )
}
