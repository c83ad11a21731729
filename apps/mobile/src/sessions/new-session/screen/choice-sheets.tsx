/*
 * Two sheets for picking one entry from a list, a computer or a branch. Both hold no state: the
 * caller owns the list, the mark and the visibility, and a press on a row only reports the choice,
 * so the caller also has to hide the sheet. In both, a null list means that it is still being
 * read.
 */
import { useTranslation } from '@/i18n/use-translation'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { ErrorNotice, ErrorNoticeAction } from '@/ui/notices/error-notice'
import type { Computer } from '../runtime/use-computers'

interface ComputerSheetProps {
  visible: boolean
  /**
   * Null shows the syncing placeholder, an empty list the note that there are no computers.
   */
  computers: readonly Computer[] | null
  chosenId: string | undefined
  onClose: () => void
  onChoose: (computer: { deviceId: string; name: string }) => void
}

export function ComputerSheet({ visible, computers, chosenId, onClose, onChoose }: ComputerSheetProps) {
  const { t } = useTranslation()
  return (
    <ContextSheet
      visible={visible}
      title={t('session.new.chooseComputer')}
      onClose={onClose}
      testID="newSession.computerSheet"
    >
      {computers === null ? <RemoteListSyncingPlaceholder /> : null}
      {computers?.length === 0 ? <ContextSheetNote text={t('session.new.noComputers')} /> : null}
      <ContextSheetGroup>
        {computers?.map(({ deviceId, name, statusLabel }) => (
          <ContextSheetRow
            key={deviceId}
            label={name}
            detail={statusLabel}
            chosen={deviceId === chosenId}
            onPress={() => onChoose({ deviceId, name })}
            testID="newSession.computerSheet.row"
          />
        ))}
      </ContextSheetGroup>
    </ContextSheet>
  )
}

interface BranchSheetProps {
  visible: boolean
  /**
   * Null shows the placeholder only while there is no error; an empty list shows no rows and no
   * note.
   */
  branches: readonly string[] | null
  /**
   * Shown above the branches and not instead of them: a list that is already there can still be
   * chosen from.
   */
  error: string | null
  onRetry: () => void
  chosen: string | undefined
  onClose: () => void
  onChoose: (branch: string) => void
}

export function BranchSheet({ visible, branches, error, onRetry, chosen, onClose, onChoose }: BranchSheetProps) {
  const { t } = useTranslation()
  return (
    <ContextSheet
      visible={visible}
      title={t('session.new.chooseBranch')}
      onClose={onClose}
      testID="newSession.branchSheet"
    >
      {error ? (
        <ErrorNotice
          message={error}
          actions={<ErrorNoticeAction primary label={t('session.screen.retry')} onPress={onRetry} />}
        />
      ) : null}
      {branches === null && !error ? <RemoteListSyncingPlaceholder /> : null}
      <ContextSheetGroup>
        {branches?.map((branch) => (
          <ContextSheetRow
            key={branch}
            label={branch}
            chosen={branch === chosen}
            onPress={() => onChoose(branch)}
            testID="newSession.branchSheet.row"
          />
        ))}
      </ContextSheetGroup>
    </ContextSheet>
  )
}
