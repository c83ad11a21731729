/*
 * Draws a pill-shaped search row whose text belongs to the caller: an edit goes out through
 * onChange and comes back as query. The clear button takes the same path with an empty string, so
 * the caller needs no separate reset. Nothing is trimmed or matched here.
 */
import { Search, X } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, navigationChrome, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { TextInput } from '@/ui/text/text-input'

export function ShareSearchField({ query, onChange }: { query: string; onChange: (query: string) => void }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // Both icons take these props, so the magnifier and the cross keep one size, stroke and colour
  // when the theme changes.
  const face = { size: iconSize.md, strokeWidth: iconStroke.regular, color: colors.textSecondary }
  return (
    <View style={styles.field}>
      <Search {...face} />
      <TextInput
        accessibilityLabel={t('composer.incomingShare.search')}
        placeholder={t('composer.incomingShare.search')}
        placeholderTextColor={colors.textPlaceholder}
        autoCorrect={false}
        returnKeyType="search"
        value={query}
        onChangeText={onChange}
        style={styles.input}
        testID="incomingShare.search"
      />
      {query ? (
        <Touchable
          accessibilityLabel={t('devices.detail.search.clearA11y')}
          onPress={() => onChange('')}
          style={styles.clear}
          testID="incomingShare.clearSearch"
        >
          <X {...face} />
        </Touchable>
      ) : null}
    </View>
  )
}

/**
 * The row's minimum height equals the clear button's, so it does not jump when the button appears
 * with the first character. There is no right padding, because the button brings its own space. In
 * the input, minWidth 0 lets a long text shrink instead of pushing the button out.
 */
const createStyles = (colors: Palette) =>
  ({
    field: {
      minHeight: navigationChrome.target,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.sm,
      marginTop: spacing.lg,
      paddingLeft: spacing.md,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    input: { ...textStyles.bodySmall, flex: 1, minWidth: 0, paddingVertical: 0, color: colors.textPrimary },
    clear: {
      width: navigationChrome.target,
      height: navigationChrome.target,
      alignItems: 'center',
      justifyContent: 'center',
    },
  }) as const
