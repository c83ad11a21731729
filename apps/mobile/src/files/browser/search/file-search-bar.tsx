/*
 * Draws the controls of a file search: the text field with its cancel button, the choice between
 * names and contents, and a line that says where is searched. It holds no state: query and mode
 * come in as props, and each change goes out through a callback for the owner to pass back in.
 */
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { MainWindowOptionButton, SegmentTrack } from '@/ui/buttons/choice-buttons'
import { playHaptic } from '@/ui/play-haptic'
import { SearchField } from '@/ui/text/search-field'
import { Text } from '@/ui/text/text'

export type FileSearchMode = 'name' | 'content'
/**
 * The order here is the order of the segments. The const assertion keeps each mode a literal, so
 * that it fits FileSearchMode when handed to onMode.
 */
const MODES = [
  { mode: 'name', label: 'files.browser.searchModeName' },
  { mode: 'content', label: 'files.browser.searchModeContent' },
] as const

interface FileSearchBarProps {
  query: string
  onQuery: (query: string) => void
  mode: FileSearchMode
  onMode: (mode: FileSearchMode) => void
  /**
   * Only adds a word to the hint; the field and both modes stay usable while results are loading.
   */
  isLoading: boolean
  /** Where is searched, for people. */
  scope: string
  onCancel: () => void
}

/** What to look for, and whether in names or in files. */
export function FileSearchBar({ query, onQuery, mode, onMode, isLoading, scope, onCancel }: FileSearchBarProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  return (
    <View style={styles.bar}>
      <View style={styles.line}>
        <SearchField
          autoFocus
          label={t('files.browser.searchPlaceholder')}
          clearLabel={t('files.browser.a11yClear')}
          value={query}
          onChange={onQuery}
          style={{ flex: 1 }}
          testID="files.searchInput"
          clearTestID="files.searchClear"
        />
        <MainWindowActionButton
          action={{
            ...{ label: t('files.browser.cancel'), accessibilityLabel: t('files.browser.a11yCancelSearch') },
            ...{ onPress: onCancel, testID: 'files.searchCancel' },
          }}
        />
      </View>
      <SegmentTrack label={t('files.browser.searchPlaceholder')}>
        {MODES.map(({ mode: option, label }) => (
          <MainWindowOptionButton
            key={option}
            accessibilityLabel={t('files.browser.searchModeA11y', { mode: t(label) })}
            accessibilityRole="tab"
            density="default"
            label={t(label)}
            onPress={() => {
              // Pressing the mode already chosen gives no haptic, though onMode is still called
              // with the same value. The loop variable is named option because mode is the prop it
              // is compared with.
              if (option !== mode) playHaptic('selection')
              onMode(option)
            }}
            selected={option === mode}
            testID={`files.searchMode.${option}`}
            variant="segmented"
          />
        ))}
      </SegmentTrack>
      <Text numberOfLines={1} style={styles.hint}>
        {t('files.browser.searchScope', { workdir: scope }) + (isLoading ? t('files.browser.searching') : '')}
      </Text>
    </View>
  )
}

/**
 * The field takes the free width of the line, and the cancel button keeps its own size beside it.
 */
const createStyles = (colors: Palette) =>
  ({
    bar: { gap: spacing.sm, paddingHorizontal: spacing.lg, paddingBottom: spacing.sm },
    line: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    hint: { ...textStyles.caption, color: colors.textSecondary },
  }) as const
