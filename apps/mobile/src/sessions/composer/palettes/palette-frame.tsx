import type { ReactNode } from 'react'
import { ScrollView, StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'

interface FrameProps {
  /** Rows, or nothing. */
  children: ReactNode[]
  emptyText: string
  errorText?: string | null
  loading?: boolean
  maxHeight?: number
  testID?: string
}

const MAX_HEIGHT = 260

/** The list that opens above the composer and finishes what is being written. */
export function ComposerPaletteFrame({ children, emptyText, errorText, loading, maxHeight, testID }: FrameProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const status = loading
    ? t('session.common.paletteLoading')
    : (errorText ?? (children.length === 0 ? emptyText : null))
  return (
    <View style={[styles.frame, { maxHeight: maxHeight ?? MAX_HEIGHT }]} testID={testID}>
      {status ? (
        <View style={styles.status}>
          {loading ? <Spinner /> : null}
          <Text accessibilityLiveRegion="polite" style={styles.statusText}>
            {status}
          </Text>
        </View>
      ) : (
        <ScrollView keyboardShouldPersistTaps="handled" nestedScrollEnabled>
          {children}
        </ScrollView>
      )}
    </View>
  )
}

interface RowProps {
  accessibilityLabel: string
  onPress: () => void
  primary: string
  secondary: string
  leading?: ReactNode
  testID?: string
}

export function ComposerPaletteRow({ accessibilityLabel, onPress, primary, secondary, leading, testID }: RowProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable accessibilityLabel={accessibilityLabel} onPress={onPress} style={styles.row} testID={testID}>
      {leading}
      <Text numberOfLines={1} style={styles.primary}>
        {primary}
      </Text>
      <Text numberOfLines={1} style={styles.secondary}>
        {secondary}
      </Text>
    </Touchable>
  )
}

const createStyles = (colors: Palette) =>
  ({
    frame: {
      marginHorizontal: spacing.lg,
      marginBottom: spacing.sm,
      paddingVertical: spacing.xs,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      borderRadius: radius.container,
      backgroundColor: colors.surfaceElevated,
      overflow: 'hidden',
    },
    status: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.sm,
      minHeight: 44,
      paddingHorizontal: spacing.lg,
    },
    statusText: { ...textStyles.footnote, color: colors.textSecondary, flexShrink: 1 },
    row: { minHeight: 44, flexDirection: 'row', alignItems: 'center', gap: spacing.md, paddingHorizontal: spacing.lg },
    primary: {
      ...textStyles.bodySmall,
      fontWeight: fontWeight.medium,
      color: colors.textPrimary,
      flexShrink: 0,
      maxWidth: '60%',
    },
    secondary: { ...textStyles.footnote, color: colors.textSecondary, flex: 1, minWidth: 0, textAlign: 'right' },
  }) as const
