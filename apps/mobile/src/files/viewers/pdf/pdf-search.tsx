/*
 * Shows the search bar: a text field, the state of the search, and buttons for the previous and
 * next passage and for closing. What is typed goes out through `onQuery` after a short rest, and
 * the results come back later as `news`, so the two can be out of step for a while. The bar shows
 * a count only when the news belongs to the text now in the field.
 */
import { ChevronDown, ChevronUp, X } from 'lucide-react-native'
import { useEffect, useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import type { PdfNews } from './page/pdf-messages'

/**
 * Each keystroke starts this wait anew, so a word typed quickly is searched for once and not
 * letter by letter.
 */
const TYPING_MS = 300

interface PdfSearchProps {
  /**
   * Null until the first result arrives; afterwards it may still describe an earlier query.
   */
  news: Extract<PdfNews, { type: 'search' }> | null
  onQuery: (query: string) => void
  onStep: (by: 1 | -1) => void
  onClose: () => void
}

/** Finds words in a document, one after the other. */
export function PdfSearch({ news, onQuery, onStep, onClose }: PdfSearchProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const [query, setQuery] = useState('')
  // biome-ignore lint/correctness/useExhaustiveDependencies: only what was typed asks anew
  useEffect(() => {
    // The cleanup also runs on unmount, so a query still waiting when the bar closes is not sent
    // after the caller has ended the search. On opening, the empty text is sent once as well,
    // which finds nothing and marks nothing.
    const timer = setTimeout(() => onQuery(query.trim()), TYPING_MS)
    return () => clearTimeout(timer)
  }, [query])
  // Compared in trimmed form because that is what was sent: "tax " in the field matches news for
  // "tax".
  const isCurrent = news?.query === query.trim() && query.trim() !== ''
  const icon = { size: iconSize.lg, strokeWidth: iconStroke.regular, color: colors.textPrimary }
  const state = () => {
    if (!isCurrent || !news) return ''
    // While pages are still being read the total may grow, which the trailing dots tell: "1 / 12…"
    // becomes "1 / 15" at the end.
    if (news.found > 0) return `${news.at} / ${news.found}${news.isDone ? '' : '…'}`
    // Nothing found is said only once all pages are through; until then the dots stand alone.
    return news.isDone ? t('files.preview.pdfNothingFound') : '…'
  }
  return (
    <View style={styles.bar}>
      <TextInput
        accessibilityLabel={t('files.preview.pdfSearch')}
        autoCapitalize="none"
        autoCorrect={false}
        autoFocus
        onChangeText={setQuery}
        onSubmitEditing={() => onStep(1)}
        placeholder={t('files.preview.pdfSearch')}
        placeholderTextColor={colors.textPlaceholder}
        style={styles.input}
        submitBehavior="submit"
        testID="filePreview.pdfSearchInput"
        value={query}
      />
      <Text numberOfLines={1} style={styles.state} testID="filePreview.pdfSearchState">
        {state()}
      </Text>
      <HomeHeaderGlassButton accessibilityLabel={t('files.preview.pdfPrevious')} onPress={() => onStep(-1)} size={36}>
        <ChevronUp {...icon} />
      </HomeHeaderGlassButton>
      <HomeHeaderGlassButton accessibilityLabel={t('files.preview.pdfNext')} onPress={() => onStep(1)} size={36}>
        <ChevronDown {...icon} />
      </HomeHeaderGlassButton>
      <HomeHeaderGlassButton
        accessibilityLabel={t('files.browser.a11yCancelSearch')}
        onPress={onClose}
        size={36}
        testID="filePreview.pdfSearchClose"
      >
        <X {...icon} />
      </HomeHeaderGlassButton>
    </View>
  )
}

/**
 * The input takes the width that the count and buttons leave; `minWidth: 0` lets it shrink below
 * its content on a narrow screen.
 */
const createStyles = (colors: Palette) =>
  ({
    bar: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs, minHeight: 60, paddingHorizontal: spacing.md },
    input: {
      ...textStyles.body,
      ...{ lineHeight: undefined, flex: 1, minWidth: 0, height: 48, paddingHorizontal: spacing.lg },
      ...{ borderRadius: radius.pill, backgroundColor: colors.surfaceChip, color: colors.textPrimary },
    },
    state: { ...textStyles.caption, color: colors.textSecondary },
  }) as const
