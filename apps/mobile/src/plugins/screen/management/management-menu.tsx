/*
 * Draws a gear that opens a native pull-down menu with the actions it is given, and hands the id
 * of the chosen one back to the caller.
 */
import { Settings2 } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { NativePullDownMenu } from '@/ui/menus/pull-down-menu'

export interface ManagementAction {
  id: string
  title: string
  destructive?: boolean
  /**
   * Left out, it counts as enabled.
   */
  disabled?: boolean
}

/** What can be done with the whole plugin. */
export function PluginManagementMenu(props: { actions: readonly ManagementAction[]; onAction: (id: string) => void }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  // An empty list disables the menu as well, because some() is false for it; the gear then fades
  // to 0.4.
  const isEnabled = props.actions.some(({ disabled }) => !disabled)
  // The gear handles no press itself; it is the child that the menu wraps.
  const gear = (
    <View
      accessibilityLabel={t('plugins.management.manage')}
      style={{ width: 44, height: 44, alignItems: 'center', justifyContent: 'center', opacity: isEnabled ? 1 : 0.4 }}
      testID="plugins.manage"
    >
      <Settings2 size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
    </View>
  )
  return (
    <NativePullDownMenu
      disabled={!isEnabled}
      accessibilityLabel={t('plugins.management.manage')}
      actions={[...props.actions]}
      onAction={props.onAction}
      testID="plugins.managementMenu"
    >
      {gear}
    </NativePullDownMenu>
  )
}
