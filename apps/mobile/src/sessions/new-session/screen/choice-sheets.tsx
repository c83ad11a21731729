import { Check } from 'lucide-react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { Spinner } from '@/ui/notices/spinner'
import type { Computer } from '../runtime/use-computers'

const ChosenMark = ({ isChosen }: { isChosen: boolean }) => {
  const { colors } = useTheme()
  return isChosen ? <Check size={iconSize.lg} strokeWidth={iconStroke.medium} color={colors.cta} /> : null
}

interface ComputerSheetProps {
  visible: boolean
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
      {computers === null ? <Spinner /> : null}
      {computers?.length === 0 ? <ContextSheetNote text={t('session.new.noComputers')} /> : null}
      <ContextSheetGroup>
        {computers?.map(({ deviceId, name, statusLabel }) => (
          <ContextSheetRow
            key={deviceId}
            label={name}
            detail={statusLabel}
            trailing={<ChosenMark isChosen={deviceId === chosenId} />}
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
  branches: readonly string[] | null
  chosen: string | undefined
  onClose: () => void
  onChoose: (branch: string) => void
}

export function BranchSheet({ visible, branches, chosen, onClose, onChoose }: BranchSheetProps) {
  const { t } = useTranslation()
  return (
    <ContextSheet
      visible={visible}
      title={t('session.new.chooseBranch')}
      onClose={onClose}
      testID="newSession.branchSheet"
    >
      {branches === null ? <Spinner /> : null}
      <ContextSheetGroup>
        {branches?.map((branch) => (
          <ContextSheetRow
            key={branch}
            label={branch}
            trailing={<ChosenMark isChosen={branch === chosen} />}
            onPress={() => onChoose(branch)}
            testID="newSession.branchSheet.row"
          />
        ))}
      </ContextSheetGroup>
    </ContextSheet>
  )
}
