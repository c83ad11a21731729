import { type LucideIcon, Plus } from 'lucide-react-native'
import { View } from 'react-native'
import { TEAMMATE_AVATAR } from '@/chat/teammate-status'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { AnchoredPullDownMenu } from '@/ui/menus/pull-down-menu'
import { computerActions } from './teammates-menu'

interface MoreProps {
  label: string
  icon?: LucideIcon
  onPress?: () => void
  testID: string
}

/** Leads to somebody who is not in the list yet; its sign stands where the others have their pictures. */
export function MoreTeammatesRow({ icon: Icon = Plus, ...row }: MoreProps) {
  const { colors } = useTheme()
  return (
    <ContextSheetRow
      {...row}
      icon={
        <View style={{ width: TEAMMATE_AVATAR.row, alignItems: 'center' }}>
          <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
        </View>
      }
    />
  )
}

interface NewProps extends Omit<MoreProps, 'onPress'> {
  /** The computers on which it can be made. */
  targets: readonly RemoteResourceTarget[]
  onChoose(host: RemoteResourceTarget): void
}

/** The way to a new teammate or group; where several computers make them, the user says which one. */
export function NewTeammateRow({ targets, onChoose, ...row }: NewProps) {
  const [first] = targets
  if (!first) return null
  if (targets.length === 1) return <MoreTeammatesRow {...row} onPress={() => onChoose(first)} />
  return (
    <AnchoredPullDownMenu
      accessibilityLabel={row.label}
      actions={computerActions(targets, (deviceId) => deviceId)}
      onAction={(id) => {
        const host = targets.find(({ deviceId }) => deviceId === id)
        if (host) onChoose(host)
      }}
    >
      <MoreTeammatesRow {...row} />
    </AnchoredPullDownMenu>
  )
}
