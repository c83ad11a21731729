/*
 * Draws a small card for a tool's diff: a title, the insertion and deletion totals, and the old
 * and new text of the first segment. The diff is built into a payload once; the summary texts are
 * read from that payload and a press hands the same object to `onOpen`, so the card and what it
 * opens agree.
 */
import { useMemo } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, monoFont, radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import type { MessageContentLayout } from '../../message-content-layout'
import { summarizeMessagePayloadPreview } from '../../presentation/media/payload-summary'
import { buildDiffPayload, type MessagePayload } from '../../presentation/messages/message-payload'
import type { ToolDiff } from '../../presentation/tools/tool-diff'
import { MessageContentOpenButton } from './content-open-button'
import { createDiffColors } from './diff-colors'

interface DiffPreviewProps {
  diff: ToolDiff
  layout: MessageContentLayout
  onOpen?: (payload: MessagePayload) => void
}

/** The first change that was made to a file. */
export function DiffPreview({ diff, layout, onOpen }: DiffPreviewProps) {
  const styles = useThemedStyles(createStyles)
  const tints = useThemedStyles(createDiffColors)
  const { t, language } = useTranslation()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the texts follow the language
  const { payload, summary } = useMemo(() => {
    // Neither call takes the language as an argument, so a change of language reaches these texts
    // only because it is in the dependency list. A new `diff` object rebuilds both as well.
    const built = buildDiffPayload(diff)
    return { payload: built, summary: summarizeMessagePayloadPreview(built) }
  }, [diff, language])
  // With no segments `first` is undefined, both sides lack a text, and only the header is drawn.
  const [first] = diff.segments
  // A side with an empty or missing text gets no line: an old text of '' and a new text of 'a'
  // give just '+ a'. The mark stands once before the whole text, not before each of its lines, and
  // doubles as the React key, so the two marks must differ.
  const sides = [
    { mark: '- ', text: first?.oldString, tint: tints.deleted },
    { mark: '+ ', text: first?.newString, tint: tints.added },
  ]
  // Without `onOpen` the button gets no press handler at all. The edit count covers the segment
  // already shown: three segments give n = 3, one segment gives no count.
  return (
    <MessageContentOpenButton
      accessibilityLabel={summary ? `${summary.actionLabel} ${summary.title}` : undefined}
      onPress={onOpen && (() => onOpen(payload))}
      style={[styles.card, { gap: layout.diffCardGap, paddingVertical: layout.diffCardPadding }]}
      testID="message.diffPreviewButton"
    >
      <View style={[styles.header, { paddingHorizontal: layout.diffCardPadding }]}>
        <Text numberOfLines={1} style={styles.title}>
          {summary?.title}
        </Text>
        <Text style={styles.meta}>{`+${diff.insertions} −${diff.deletions}`}</Text>
      </View>
      <View>
        {sides.map(({ mark, text, tint }) =>
          text ? (
            <Text
              key={mark}
              numberOfLines={2}
              style={[styles.code, tint, { paddingHorizontal: layout.diffCardPadding }]}
            >{`${mark}${text}`}</Text>
          ) : null,
        )}
      </View>
      {diff.segments.length > 1 ? (
        <Text style={[styles.meta, { paddingHorizontal: layout.diffCardPadding }]}>
          {t('message.renderer.diffEditCount', { n: diff.segments.length })}
        </Text>
      ) : null}
    </MessageContentOpenButton>
  )
}

const createStyles = (colors: Palette) =>
  ({
    card: {
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.chatCodeBorder,
      borderRadius: radius.control,
      backgroundColor: colors.chatCodeSurface,
      overflow: 'hidden',
    },
    header: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    title: { ...textStyles.footnote, flex: 1, fontWeight: fontWeight.medium, color: colors.textPrimary },
    meta: { ...textStyles.footnote, color: colors.textSecondary, fontVariant: ['tabular-nums'] },
    code: { ...textStyles.footnote, fontFamily: monoFont, color: colors.textPrimary },
  }) as const
