import { Search, X } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { MainWindowOptionButton } from '@/ui/buttons/choice-buttons'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { playHaptic } from '@/ui/play-haptic'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'

export type FileSearchMode = 'name' | 'content'
const MODES = [
  { mode: 'name', label: 'files.browser.searchModeName' },
  { mode: 'content', label: 'files.browser.searchModeContent' },
] as const

interface FileSearchBarProps {
  query: string
  onQuery: (query: string) => void
  mode: FileSearchMode
  onMode: (mode: FileSearchMode) => void
  isLoading: boolean
  /** Where is searched, for people. */
  scope: string
  onCancel: () => void
}

/** What to look for, and whether in names or in files. */
export function FileSearchBar({ query, onQuery, mode, onMode, isLoading, scope, onCancel }: FileSearchBarProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const icon = { size: iconSize.md, strokeWidth: iconStroke.regular, color: colors.textSecondary }
  return (
    <View style={styles.bar}>
      <View style={styles.line}>
        <View style={styles.field}>
          <Search {...icon} />
          <TextInput
            accessibilityLabel={t('files.browser.searchPlaceholder')}
            autoCapitalize="none"
            autoCorrect={false}
            autoFocus
            onChangeText={onQuery}
            placeholder={t('files.browser.searchPlaceholder')}
            placeholderTextColor={colors.textPlaceholder}
            style={styles.input}
            testID="files.searchInput"
            value={query}
          />
          {query ? (
            <HomeHeaderGlassButton
              accessibilityLabel={t('files.browser.a11yClear')}
              onPress={() => onQuery('')}
              size={36}
              testID="files.searchClear"
            >
              <X {...icon} />
            </HomeHeaderGlassButton>
          ) : null}
        </View>
        <MainWindowActionButton
          action={{
            ...{ label: t('files.browser.cancel'), accessibilityLabel: t('files.browser.a11yCancelSearch') },
            ...{ onPress: onCancel, testID: 'files.searchCancel' },
          }}
        />
      </View>
      <View accessibilityLabel={t('files.browser.searchPlaceholder')} accessibilityRole="tablist" style={styles.modes}>
        {MODES.map(({ mode: option, label }) => (
          <MainWindowOptionButton
            key={option}
            accessibilityLabel={t('files.browser.searchModeA11y', { mode: t(label) })}
            accessibilityRole="tab"
            density="default"
            label={t(label)}
            onPress={() => {
              if (option !== mode) playHaptic('selection')
              onMode(option)
            }}
            selected={option === mode}
            testID={`files.searchMode.${option}`}
            variant="segmented"
          />
        ))}
      </View>
      <Text numberOfLines={1} style={styles.hint}>
        {t('files.browser.searchScope', { workdir: scope }) + (isLoading ? t('files.browser.searching') : '')}
      </Text>
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    bar: { gap: spacing.sm, paddingHorizontal: spacing.lg, paddingBottom: spacing.sm },
    line: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    field: {
      flex: 1,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.sm,
      minHeight: 44,
      paddingLeft: spacing.md,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    input: { ...textStyles.body, lineHeight: undefined, flex: 1, minWidth: 0, height: 44, color: colors.textPrimary },
    modes: {
      flexDirection: 'row',
      padding: spacing.xs,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    hint: { ...textStyles.caption, color: colors.textSecondary },
  }) as const
