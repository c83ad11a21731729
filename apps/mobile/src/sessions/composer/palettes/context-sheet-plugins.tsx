import { Plug } from 'lucide-react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { ContextSheetGroup, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'

interface ContextSheetPluginsProps {
  disabled?: boolean
  onOpen: () => void
  testID: string
}

/** Leads from the composer's plus button to the plugins that a message can be handed to. */
export function ContextSheetPlugins({ disabled, onOpen, testID }: ContextSheetPluginsProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  return (
    <ContextSheetGroup>
      <ContextSheetRow
        label={t('session.common.plugins')}
        icon={<Plug size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />}
        trailing="chevron"
        disabled={disabled}
        // The list stands above the composer.
        dismissBeforePress
        onPress={onOpen}
        testID={`${testID}.entry`}
      />
    </ContextSheetGroup>
  )
}
