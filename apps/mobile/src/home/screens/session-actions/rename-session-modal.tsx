/*
 * Fills the general name dialog with the texts and the length limit for renaming a task. The draft
 * and the saving flag belong to the caller.
 */
import { useTranslation } from '@/i18n/use-translation'
import { NameDialog } from '@/ui/sheets/name-dialog'

const MAX_TITLE = 128

interface RenameProps {
  visible: boolean
  draft: string
  saving: boolean
  onChangeDraft(draft: string): void
  onConfirm(): void
  onCancel(): void
}

export function RenameSessionModal(props: RenameProps) {
  const { t } = useTranslation()
  // The props are spread first, so the fixed texts below win over them. saving only changes the
  // spoken label of the save button here.
  return (
    <NameDialog
      {...props}
      title={t('devices.list.renameSession.title')}
      placeholder={t('devices.list.renameSession.placeholder')}
      maxLength={MAX_TITLE}
      save={{
        label: t('devices.common.save'),
        accessibilityLabel: t(`devices.list.renameSession.${props.saving ? 'savingA11y' : 'saveA11y'}`),
      }}
      cancel={{ label: t('devices.common.cancel'), accessibilityLabel: t('devices.list.a11y.cancelRename') }}
      testID="home.renameSession"
    />
  )
}
