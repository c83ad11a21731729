/*
 * Draws a quoted message as two single lines, its author and a summary. The summary is worked out
 * once from the quote's state and contents, then used both on screen and in the accessibility
 * label. With a press handler the quote is a button, without one a plain view.
 */
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import type { ResolvedBotGroupQuote } from './quotes'

interface QuoteProps {
  display: ResolvedBotGroupQuote
  align?: 'left' | 'right'
  onPress?: () => void
}

/** The earlier message that one answers. */
export function BotGroupQuote({ display, align = 'left', onPress }: QuoteProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const isDeleted = display.state === 'deleted'
  const summary = summaryOf(display, t)
  const texts = (
    <>
      <Text numberOfLines={1} style={styles.author}>
        {display.authorName}
      </Text>
      <Text numberOfLines={1} style={[styles.summary, isDeleted && styles.deleted]}>
        {summary}
      </Text>
    </>
  )
  // Shared by both forms, so that a quote is announced and found by tests in the same way whether
  // or not it can be pressed.
  const face = {
    accessibilityLabel: t('groupChat.quote.label', { name: display.authorName, summary }),
    testID: 'botGroup.quote',
  }
  // Later styles win: the full width replaces the 86% of the base style here, and right alignment
  // replaces its `flex-start`.
  if (onPress)
    return (
      <Touchable
        {...face}
        onPress={onPress}
        style={[styles.quote, { maxWidth: '100%' }, align === 'right' && { alignSelf: 'flex-end' }]}
      >
        {texts}
      </Touchable>
    )
  return (
    <View accessible {...face} style={[styles.quote, align === 'right' && { alignSelf: 'flex-end' }]}>
      {texts}
    </View>
  )
}

/**
 * The order matters: a deleted message is settled before its contents are looked at, and an
 * excerpt goes before attachments. Without an excerpt, "a.png" with a count of 3 gives the text
 * with name and total, and with a count of 1 just "a.png". With no name either, the summary is
 * empty.
 */
function summaryOf(display: ResolvedBotGroupQuote, t: ReturnType<typeof useTranslation>['t']): string {
  if (display.state === 'deleted') return t('groupChat.quote.deleted')
  const { excerpt, attachmentName, attachmentCount } = display
  if (excerpt) return excerpt
  return attachmentName && attachmentCount > 1
    ? t('groupChat.quote.attachments', { name: attachmentName, total: attachmentCount })
    : (attachmentName ?? '')
}

const createStyles = (colors: Palette) =>
  ({
    quote: {
      gap: 2,
      paddingLeft: spacing.md,
      borderLeftWidth: 2,
      borderLeftColor: colors.border,
      alignSelf: 'flex-start',
      maxWidth: '86%',
    },
    author: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: colors.textSecondary },
    summary: { ...textStyles.bodySmall, color: colors.textSecondary },
    deleted: { ...textStyles.footnote, color: colors.textTertiary },
  }) as const
