import { PanelLeft } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/header-glass-button'
import { ScreenBackButton } from '@/ui/screen-header'
import { Text } from '@/ui/text'

interface SessionHeaderProps {
  title: string
  subtitle: string
  onBack: () => void
  /** Where the list of tasks can come over the conversation. */
  onOpenTaskList?: () => void
}

export function SessionHeader({ title, subtitle, onBack, onOpenTaskList }: SessionHeaderProps) {
  const styles = useThemedStyles(createStyles)
  const { colors } = useTheme()
  const { t } = useTranslation()
  return (
    <View style={styles.header}>
      <ScreenBackButton onPress={onBack} testID="session.backButton" />
      {onOpenTaskList ? (
        <HomeHeaderGlassButton
          accessibilityLabel={t('home.drawer.openA11y')}
          onPress={onOpenTaskList}
          testID="session.openTaskList"
        >
          <PanelLeft size={iconSize.action} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
        </HomeHeaderGlassButton>
      ) : null}
      <View style={styles.texts}>
        <Text accessibilityRole="header" numberOfLines={1} style={styles.title} testID="session.title">
          {title}
        </Text>
        {subtitle ? (
          <Text numberOfLines={1} style={styles.subtitle}>
            {subtitle}
          </Text>
        ) : null}
      </View>
      <View style={onOpenTaskList ? styles.wideSlot : styles.slot} />
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    header: {
      minHeight: 56,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.xs,
      paddingHorizontal: spacing.xs,
      borderBottomWidth: 1,
      borderBottomColor: colors.chatHeaderDivider,
    },
    texts: { flex: 1, minWidth: 0, alignItems: 'center' },
    title: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    subtitle: { ...textStyles.caption, color: colors.textSecondary },
    slot: { width: 44 },
    wideSlot: { width: 88 + spacing.xs },
  }) as const
