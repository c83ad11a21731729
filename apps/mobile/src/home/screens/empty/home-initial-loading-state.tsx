import { useEffect, useState } from 'react'
import { type StyleProp, View, type ViewStyle } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { iconSize, spacing, textStyles } from '@/theme/tokens'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'

/** A list that answers within this time never says that it is loading. */
const DELAY_MS = 400

export function HomeInitialLoadingState({ style }: { style?: StyleProp<ViewStyle> }) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const [shown, setShown] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setShown(true), DELAY_MS)
    return () => clearTimeout(timer)
  }, [])
  if (!shown) return null
  return (
    <View style={[styles.loading, style]} testID="home.loading">
      <Text style={styles.text}>{t('devices.list.loading')}</Text>
      <Spinner size={iconSize.glyph} />
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    loading: {
      flex: 1,
      flexDirection: 'row',
      alignItems: 'center',
      justifyContent: 'center',
      gap: spacing.sm,
      paddingVertical: 3 * spacing.xxl,
    },
    text: { ...textStyles.body, color: colors.textSecondary },
  }) as const
