/*
 * Draws a user's message and folds it once it proves too tall. The text is first drawn whole, its
 * layout height is stored, and that height is compared with a threshold counted in lines to decide
 * on folding and on the toggle. Plain bodies go straight to the markdown renderer, while bodies
 * with other inline tokens go through the atom renderer, which uses the same `draw` for its text.
 */
import { useMemo, useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTextScale } from '@/platform/screen/text-size'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import type { SentInlineToken } from '../../composer/document/sent-inline-tokens'
import { buildMessageContentLayout } from '../../message-content-layout'
import { MarkdownBody } from '../markdown/markdown-body'
import type { MessageRowActions } from '../row-actions'
import {
  AUTOMATION_USER_MESSAGE_COLLAPSED_LINES,
  AUTOMATION_USER_MESSAGE_VISUAL_LINE_THRESHOLD,
  LONG_USER_MESSAGE_COLLAPSED_LINES,
  LONG_USER_MESSAGE_VISUAL_LINE_THRESHOLD,
} from './folded-lines'
import { SentInlineAtomBody } from './sent-inline-atoms'

interface UserTextProps {
  body: string
  tokens: readonly SentInlineToken[]
  /** Of the row, and of the message in it. */
  itemKey: string
  clientId: string
  isAutomatic: boolean
  actions: MessageRowActions
}

/** What the user wrote, on its way and once it is there. Long texts are folded: the answer is what people come back for. */
export function UserText({ body, tokens, itemKey, clientId, isAutomatic, actions }: UserTextProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { screenWidth, onOpenPayload, onOpenSessionLink } = actions
  const layout = useMemo(() => buildMessageContentLayout({ screenWidth }), [screenWidth])
  // Both limits are counts of lines: above the first a text folds, and the second is how many stay
  // visible. They are picked as a pair so that automatic messages can have their own.
  const [threshold, collapsedLines] = isAutomatic
    ? [AUTOMATION_USER_MESSAGE_VISUAL_LINE_THRESHOLD, AUTOMATION_USER_MESSAGE_COLLAPSED_LINES]
    : [LONG_USER_MESSAGE_VISUAL_LINE_THRESHOLD, LONG_USER_MESSAGE_COLLAPSED_LINES]
  const [expanded, setExpanded] = useState(false)
  // The height is kept with the body it was measured for, so that after a change of text the old
  // height cannot fold the new one.
  const [measured, setMeasured] = useState<{ body: string; height: number } | null>(null)
  // Follows the system's text size; an unscaled height would cut through lines when text is
  // enlarged.
  const lineHeight = textStyles.bodyRelaxed.lineHeight * useTextScale()
  // The extra point absorbs rounding in the layout. In the test, 12 lines stay whole and 13 are
  // folded to 8.
  const isLong = measured?.body === body && measured.height > threshold * lineHeight + 1
  const isFolded = isLong && !expanded
  const draw = (text: string) => (
    <MarkdownBody
      layout={layout}
      markdownImageCacheKey={itemKey}
      onOpenPayload={onOpenPayload}
      onOpenSessionLink={onOpenSessionLink}
      renderRichAnswers={false}
      richStateKey={clientId}
      streaming={false}
      text={text}
    />
  )
  // Only the outer view is clipped. The inner one keeps its full height and reports it, so folding
  // does not change the measurement that caused it. Differences of up to one point are ignored,
  // which spares needless renders.
  return (
    <>
      <View style={isFolded && { maxHeight: collapsedLines * lineHeight, overflow: 'hidden' }}>
        <View
          onLayout={({ nativeEvent }) => {
            const { height } = nativeEvent.layout
            if (measured?.body !== body || Math.abs(measured.height - height) > 1) setMeasured({ body, height })
          }}
        >
          {tokens.some(({ kind }) => kind !== 'text') ? (
            <SentInlineAtomBody
              interactiveAtoms={!isFolded}
              onOpenPayload={onOpenPayload}
              renderText={draw}
              testID={isFolded ? 'message.collapsedSentInlineAtoms' : undefined}
              tokens={tokens}
            />
          ) : (
            draw(body)
          )}
        </View>
      </View>
      {isLong ? (
        <Touchable
          accessibilityLabel={t(`message.renderer.${expanded ? 'collapse' : 'expand'}Message`)}
          hitSlop={12}
          onPress={() => setExpanded(!expanded)}
          style={styles.toggle}
          testID="message.collapseToggle"
        >
          <Text style={styles.toggleText}>{t(`message.renderer.${expanded ? 'collapse' : 'expand'}`)}</Text>
        </Touchable>
      ) : null}
    </>
  )
}

const createStyles = (colors: Palette) =>
  ({
    toggle: { alignSelf: 'flex-start' },
    toggleText: { ...textStyles.footnote, color: colors.cta },
  }) as const
