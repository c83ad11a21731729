/*
 * Lists the permission modes in a sheet that is visible while the shared store holds its kind.
 * Closing sets the store to null, and the busy store disables the list while another change is
 * unconfirmed.
 */
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { MobilePermissionPickerList } from '@/models/pickers/permission-picker-list'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetDismissContext } from '@/ui/context-sheet/dismiss-context'
import { useSessionScreen } from '../session-screen-context'
import { usePermissionMode } from './use-permission-mode'

/** Chooses how freely the agent acts. What was chosen is asked about and applied once the sheet has gone. */
export function NativePermissionSheet() {
  const { t } = useTranslation()
  const { sheet, busy } = useSessionScreen()
  const visible = useStore(sheet, (open) => open?.kind === 'permission')
  const isBusy = useStore(busy)
  const { active, options, select } = usePermissionMode()
  // The consumer has to stand inside the sheet, because a context is read from the nearest
  // provider above. Its function receives the choice as a callback; calling select directly would
  // start the question while the sheet is still up.
  return (
    <ContextSheet
      visible={visible}
      title={t('models.picker.permissionTitle')}
      onClose={() => sheet.set(null)}
      testID="session.permissionSheet"
    >
      <ContextSheetDismissContext.Consumer>
        {(closeThen) => (
          <MobilePermissionPickerList
            options={options}
            activeMode={active}
            disabled={isBusy}
            onSelect={(mode) => closeThen(() => void select(mode))}
            testID="session.permissionSheet.option"
          />
        )}
      </ContextSheetDismissContext.Consumer>
    </ContextSheet>
  )
}
