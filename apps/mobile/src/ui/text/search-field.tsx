/*
 * Draws a search field with a leading icon and, while there is text, a button that empties it. It
 * holds no text itself: typing and clearing both go through `onChange`, and the new text shows
 * once the caller passes it back as `value`.
 */
import { Search, X } from 'lucide-react-native'
import type { ComponentProps } from 'react'
import { type StyleProp, View, type ViewStyle } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, navigationChrome, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '../buttons/touchable'
import { TextInput } from './text-input'

/**
 * Of the text input's own props only `autoFocus` is open to callers; capitals, correction and the
 * return key are fixed, as suits search terms.
 */
interface SearchFieldProps extends Pick<ComponentProps<typeof TextInput>, 'autoFocus'> {
  /** Says aloud what is searched; also stands in the empty field, unless there is a `placeholder`. */
  label: string
  /**
   * An empty string counts as none, so the label stands in the field instead.
   */
  placeholder?: string
  /**
   * Falls back to a translated text only when left out; an empty string would be kept.
   */
  clearLabel?: string
  value: string
  onChange: (value: string) => void
  style?: StyleProp<ViewStyle>
  testID: string
  /**
   * Left out, it is derived from `testID`: "hosts" gives "hosts.clear".
   */
  clearTestID?: string
}

/** Where people type what they look for. */
export function SearchField({ label, placeholder, clearLabel, value, onChange, style, ...field }: SearchFieldProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // Shared by the magnifier and the cross, so both keep one size and colour.
  const icon = { size: iconSize.md, strokeWidth: iconStroke.regular, color: colors.textSecondary }
  return (
    <View style={[styles.field, style]}>
      <Search {...icon} />
      <TextInput
        accessibilityLabel={label}
        autoCapitalize="none"
        autoCorrect={false}
        autoFocus={field.autoFocus}
        onChangeText={onChange}
        placeholder={placeholder || label}
        placeholderTextColor={colors.textPlaceholder}
        returnKeyType="search"
        style={styles.input}
        testID={field.testID}
        value={value}
      />
      {value ? (
        <Touchable
          accessibilityLabel={clearLabel ?? t('devices.detail.search.clearA11y')}
          onPress={() => onChange('')}
          style={styles.clear}
          testID={field.clearTestID ?? `${field.testID}.clear`}
        >
          <X {...icon} />
        </Touchable>
      ) : null}
    </View>
  )
}

/**
 * Field, input and clear button share one target height, and the input has no vertical padding, so
 * the row does not jump when the button appears with the first letter.
 */
const createStyles = (colors: Palette) =>
  ({
    field: {
      minHeight: navigationChrome.target,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.sm,
      paddingLeft: spacing.md,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    input: {
      flex: 1,
      minWidth: 0,
      minHeight: navigationChrome.target,
      paddingVertical: 0,
      fontSize: textStyles.body.fontSize,
      color: colors.textPrimary,
    },
    clear: {
      width: navigationChrome.target,
      height: navigationChrome.target,
      alignItems: 'center',
      justifyContent: 'center',
    },
  }) as const
