/*
 * Turns the rename and removal state of a device manager into questions for the user. Renaming is
 * a modal rendered straight from that state, while removal is an alert that an effect raises once
 * a target is set. Confirming calls the manager, whose new state then closes the question or asks
 * it again.
 */
import { useEffect, useRef } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import { RenameDeviceModal } from './rename-device-modal'
import type { DeviceManager } from './use-device-management'

interface DialogsProps {
  manager: DeviceManager
  onDeleted?: () => void
}

/** Asks for a computer's new name, and before one is removed; a removal that failed is asked about again, with its reason. */
export function DeviceManagementDialogs({ manager, onDeleted }: DialogsProps) {
  const { t } = useTranslation()
  const { deleteTarget, deleteError, deleteSaving } = manager
  // The alert's buttons can be pressed long after the render that raised it. They go through this
  // ref so that they call the functions of the latest render.
  const latest = useRef({ manager, onDeleted })
  latest.current = { manager, onDeleted }
  useEffect(() => {
    // A failed removal keeps its target, so when deleteSaving turns false again the effect raises
    // the alert anew, even if the reason is the same as last time.
    if (!deleteTarget || deleteSaving) return
    const close = () => latest.current.manager.closeDelete()
    const remove = async () => {
      const isDeleted = await latest.current.manager.confirmDelete()
      if (isDeleted) latest.current.onDeleted?.()
    }
    showAlert({
      title: t('devices.management.deleteTitle', { name: deleteTarget.name }),
      message: deleteError ?? t('devices.management.deleteMessage'),
      buttons: [
        { label: t('devices.common.cancel'), style: 'cancel', onPress: close },
        { label: t('devices.management.deleteDevice'), style: 'destructive', onPress: () => void remove() },
      ],
      onDismiss: close,
    })
  }, [deleteTarget, deleteError, deleteSaving, t])
  return (
    <RenameDeviceModal
      visible={manager.renameTarget !== null}
      draft={manager.renameDraft}
      error={manager.renameError}
      saving={manager.renameSaving}
      onChangeDraft={manager.setRenameDraft}
      onConfirm={() => void manager.confirmRename()}
      onCancel={manager.closeRename}
    />
  )
}
