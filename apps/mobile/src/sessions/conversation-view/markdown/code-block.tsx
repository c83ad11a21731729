/*
 * Draws a block of code in a bordered frame, with a button that copies it. The highlighted text
 * lies in a horizontal scroll view, while the button is laid over the frame's corner as a sibling
 * of that view and so stays put when the code moves. Both get the same text, so what is copied is
 * the whole code and not just the part in sight.
 */
import { ScrollView, StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { iconSize, monoFont, radius, spacing, textStyles } from '@/theme/tokens'
import { CopyButton } from '../bubble/message-control-button'
import { useCopyText } from '../bubble/message-copy'
import { HighlightedCodeText } from './highlighted-code'
import { SelectionMenuText } from './selection-menu-text'

interface CodeBlockProps {
  text: string
  language?: string
  /**
   * The horizontal value applies on the left only; the right side is measured by the copy button.
   */
  padding: { horizontal: number; vertical: number }
  selectable: boolean
}

/** Code keeps its lines: long ones are reached by scrolling. */
export function CodeBlock({ text, language, padding, selectable }: CodeBlockProps) {
  const styles = useThemedStyles(createStyles)
  // The right padding is the button's width plus its gap to the edge on either side, so the end of
  // a long line can be scrolled clear of the button. Code of nothing but white space gets no
  // button.
  return (
    <View style={styles.frame}>
      <ScrollView
        horizontal
        contentContainerStyle={{
          paddingLeft: padding.horizontal,
          paddingRight: spacing.xxl + 2 * spacing.sm,
          paddingVertical: padding.vertical,
        }}
      >
        <SelectionMenuText selectable={selectable} style={styles.code}>
          <HighlightedCodeText text={text} language={language} />
        </SelectionMenuText>
      </ScrollView>
      {text.trim() ? <MarkdownCodeCopyButton text={text} /> : null}
    </View>
  )
}

/** Stands in the corner of the code's frame, which leaves room for it. */
function MarkdownCodeCopyButton({ text }: { text: string }) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // The hook's state goes straight into the button, which shows the outcome of the last touch.
  const [copyState, copy] = useCopyText(text)
  // One line leaves less room above and below.
  const top = text.includes('\n') ? spacing.sm : spacing.xs
  return (
    <View style={[styles.copy, { top }]}>
      <CopyButton
        buttonSize={spacing.xxl}
        iconSize={iconSize.md}
        idleLabel={t('message.renderer.copyCode')}
        onPress={copy}
        state={copyState}
        testID="message.markdownCodeCopyButton"
      />
    </View>
  )
}

/**
 * The const assertion keeps values such as 'absolute' and 'hidden' as literals, which the style
 * types ask for.
 */
const createStyles = (colors: Palette) =>
  ({
    frame: {
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.chatCodeBorder,
      backgroundColor: colors.chatCodeSurface,
      overflow: 'hidden',
    },
    code: { ...textStyles.footnote, fontFamily: monoFont, color: colors.textPrimary },
    copy: {
      position: 'absolute',
      right: spacing.sm,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
  }) as const
