import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { ScreenBackButton } from '@/ui/screen-header'
import { Text } from '@/ui/text'

interface SessionHeaderProps {
  title: string
  subtitle: string
  onBack: () => void
}

export function SessionHeader({ title, subtitle, onBack }: SessionHeaderProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.header}>
      <ScreenBackButton onPress={onBack} testID="session.backButton" />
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
      <View style={styles.slot} />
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
  }) as const
