/*
 * Shows a shortened text of a tool's result on a card that opens the whole payload. The label and
 * the processed body are built into a payload and summarised for the card. A result that reports a
 * failed image delivery takes another path and becomes a retry notice, and a result without
 * payload or summary shows nothing.
 */
import { useMemo } from 'react'
import { StyleSheet } from 'react-native'
import { readFailedImageDelivery } from 'tamber-shared/tool-calls/tool-result-payload'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { monoFont, radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import type { NormalizedMessage } from '../../conversation/messages/normalized-message'
import type { MessageContentLayout } from '../../message-content-layout'
import { summarizeMessagePayloadPreview } from '../../presentation/media/payload-summary'
import { readToolProcessText } from '../../presentation/media/process-media'
import { buildToolResultPayload, type MessagePayload } from '../../presentation/messages/message-payload'
import type { MessageRowActions } from '../row-actions'
import { MessageContentOpenButton } from './content-open-button'
import { GeneratedImageRetry } from './generated-image-retry'

/**
 * Serves as the limit given to the summary and as the test for a cut text further down, so both go
 * by the same number.
 */
const MAX_PREVIEW_CHARS = 600

interface ToolResultPreviewProps {
  layout: MessageContentLayout
  tool: NormalizedMessage
  onOpen?: (payload: MessagePayload) => void
  onRetryImageDelivery?: MessageRowActions['onRetryImageDelivery']
}

/** The first lines of what a tool gave back. */
export function ToolResultPreview({ layout, tool, onOpen, onRetryImageDelivery }: ToolResultPreviewProps) {
  const styles = useThemedStyles(createStyles)
  const { language } = useTranslation()
  const { label, secondaryBody } = tool
  // biome-ignore lint/correctness/useExhaustiveDependencies: the texts follow the language
  const shown = useMemo(() => {
    // The memo depends on the two strings, not on `tool`, so a new message object with equal texts
    // reuses the result. The language is listed because the summary texts depend on it without
    // taking it as an argument.
    const payload = buildToolResultPayload({ label, secondaryBody: readToolProcessText(secondaryBody ?? '') })
    const summary = payload && summarizeMessagePayloadPreview(payload, { maxPreviewChars: MAX_PREVIEW_CHARS })
    return payload && summary && { payload, summary }
  }, [label, secondaryBody, language])
  // Read from the raw body, not the processed text, and checked before `shown`, so the retry
  // notice appears even when no preview could be built.
  const undeliveredImageId = readFailedImageDelivery(secondaryBody ?? '')
  if (undeliveredImageId) return <GeneratedImageRetry imageId={undeliveredImageId} onRetry={onRetryImageDelivery} />
  if (!shown) return null
  const { payload, summary } = shown
  // Decides whether the hint to open the rest is shown. Kinds other than 'text' have it regardless
  // of length. A text of 700 characters has it for exceeding 600; with a limit of 6 lines, 7 short
  // lines have it and 6 do not. Lines are counted by their breaks.
  const isCut =
    payload.kind !== 'text' ||
    payload.body.trim().length > MAX_PREVIEW_CHARS ||
    summary.previewText.split('\n').length > layout.toolResultMaxLines
  return (
    <MessageContentOpenButton
      accessibilityLabel={`${summary.actionLabel} ${summary.title}`}
      onPress={onOpen && (() => onOpen(payload))}
      style={styles.card}
      testID="message.toolPayloadButton"
    >
      <Text numberOfLines={layout.toolResultMaxLines} style={styles.text}>
        {summary.previewText}
      </Text>
      {isCut ? <Text style={styles.hint}>{summary.actionLabel}</Text> : null}
    </MessageContentOpenButton>
  )
}

const createStyles = (colors: Palette) =>
  ({
    card: {
      gap: spacing.xs,
      padding: spacing.md,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.chatCodeBorder,
      borderRadius: radius.control,
      backgroundColor: colors.chatCodeSurface,
    },
    text: { ...textStyles.footnote, fontFamily: monoFont, color: colors.textPrimary },
    hint: { ...textStyles.footnote, color: colors.cta },
  }) as const
