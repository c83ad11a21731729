/*
 * Draws a sent message from a list of tokens, in which quotes, pasted texts and slash commands
 * become small chips and the rest is drawn by the caller's renderText. The chips share
 * InlineReferenceChip, which is pressable only when it is given an onPress. Pressing a quote shows
 * it whole in an alert, while pressing a pasted text hands a payload to the caller. Folding the
 * message takes those handlers away and leaves the chips looking the same.
 */
import { FileText, Quote } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { StyleSheet, View } from 'react-native'
import { slashCommandDisplayLabel } from 'tamber-shared/composer'
import { useTranslation } from '@/i18n/use-translation'
import { withKeys } from '@/lib/with-keys'
import { showAlert } from '@/platform/device/alerts'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, lineHeight, radius, spacing, textStyles, typeScale } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import type { SentInlineToken } from '../../composer/document/sent-inline-tokens'
import { quoteSourceDisplayLabel } from '../../composer/quotes/chat-quote-format'
import type { ChatQuote } from '../../composer/quotes/chat-quotes'
import { buildTextPayload, type MessagePayload } from '../../presentation/messages/message-payload'

/** A quote on one line. */
export const compactQuoteLabel = (text: string): string => text.replace(/\s+/g, ' ').trim()

interface SentInlineAtomBodyProps {
  tokens: readonly SentInlineToken[]
  /** False while the message is folded: its pieces are only to be seen. */
  interactiveAtoms?: boolean
  /**
   * Without it a pasted text is shown as a chip that cannot be pressed, even when the atoms are
   * interactive.
   */
  onOpenPayload?: (payload: MessagePayload) => void
  renderText: (text: string) => ReactNode
  testID?: string
}

/** What the user sent, with its quotes, pastes and commands as the single pieces that they were written as. */
export function SentInlineAtomBody(props: SentInlineAtomBodyProps) {
  const { tokens, interactiveAtoms = true, onOpenPayload, renderText } = props
  const { colors } = useTheme()
  const look = { size: iconSize.sm, strokeWidth: iconStroke.regular, color: colors.textSecondary }
  return (
    <View style={styles.body} testID={props.testID ?? 'message.sentInlineAtoms'}>
      {withKeys(tokens, ({ kind }) => kind).map(({ key, item }) => {
        switch (item.kind) {
          case 'quote':
            return <InlineQuoteChip key={key} interactive={interactiveAtoms} quote={item.quote} />
          case 'pasted':
            return (
              <InlineReferenceChip
                key={key}
                icon={<FileText {...look} />}
                label={item.display}
                onPress={
                  interactiveAtoms && onOpenPayload
                    ? () => onOpenPayload(buildTextPayload('Pasted text', item.text))
                    : undefined
                }
                testID="message.pastedTextChip"
              />
            )
          // Gets no onPress, so a command stays a plain view whether the message is folded or not.
          case 'slash':
            return (
              <InlineReferenceChip
                key={key}
                label={slashCommandDisplayLabel(item.text)}
                testID="message.slashCommandChip"
              />
            )
          // Text takes the full width, so it starts a row of its own in the wrapping body and
          // chips gather on the rows between. An empty text is left out, as even an empty
          // full-width view would take a row and the gap that goes with it.
          default:
            return item.text ? (
              <View key={key} style={styles.line}>
                {renderText(item.text)}
              </View>
            ) : null
        }
      })}
    </View>
  )
}

/**
 * The chip shows the quote with its white space collapsed, so "one", a line break and "two" read
 * as "one two". The accessibility label and the alert keep the text as it is.
 */
export function InlineQuoteChip({ quote, interactive = true }: { quote: ChatQuote; interactive?: boolean }) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  // The source is added below the quote, after an empty line, only when the quote has a path.
  // Nothing waits for the alert, hence the void.
  const show = () =>
    void showAlert({
      title: t('message.quote.previewTitle'),
      message: `“${quote.text}”${quote.sourcePath ? `\n\n${quoteSourceDisplayLabel(quote)}` : ''}`,
      buttons: [{ label: t('message.renderer.closePayload') }],
    })
  return (
    <InlineReferenceChip
      accessibilityLabel={quote.text}
      icon={<Quote size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textSecondary} />}
      label={compactQuoteLabel(quote.text)}
      onPress={interactive ? show : undefined}
      testID="message.quoteChip"
    />
  )
}

interface InlineReferenceChipProps {
  accessibilityLabel?: string
  icon?: ReactNode
  label: string
  onPress?: () => void
  testID?: string
}

/**
 * The handler decides the element: with one it is a Touchable whose accessibility label falls back
 * to the visible label, without one a View that gets an accessibility label only if the caller
 * gave it.
 */
export function InlineReferenceChip({ accessibilityLabel, icon, label, onPress, testID }: InlineReferenceChipProps) {
  const themed = useThemedStyles(createStyles)
  const face = (
    <>
      {icon}
      <Text numberOfLines={1} style={themed.label}>
        {label}
      </Text>
    </>
  )
  return onPress ? (
    <Touchable
      accessibilityLabel={accessibilityLabel ?? label}
      hitSlop={8}
      onPress={onPress}
      style={themed.chip}
      testID={testID}
    >
      {face}
    </Touchable>
  ) : (
    <View accessibilityLabel={accessibilityLabel} style={themed.chip} testID={testID}>
      {face}
    </View>
  )
}

/**
 * These need no colours and are made once; those that depend on the palette are in createStyles.
 */
const styles = StyleSheet.create({
  body: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    alignItems: 'center',
    gap: spacing.xs,
    maxWidth: '100%',
    overflow: 'hidden',
  },
  line: { width: '100%' },
})
/**
 * The label may shrink inside the chip's 240 point limit, so a long one is cut off on its single
 * line instead of pushing past the edge. The const assertion keeps values such as 'row' as
 * literals, which the style types ask for.
 */
const createStyles = (colors: Palette) =>
  ({
    chip: {
      flexDirection: 'row',
      alignItems: 'center',
      alignSelf: 'flex-start',
      gap: 6,
      maxWidth: 240,
      paddingHorizontal: spacing.sm,
      paddingVertical: 2,
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceChip,
    },
    label: {
      ...textStyles.caption,
      flexShrink: 1,
      fontSize: typeScale.caption,
      lineHeight: lineHeight.bodySmall,
      color: colors.textPrimary,
    },
  }) as const
