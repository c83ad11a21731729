/*
 * Draws a request that can't be answered here: a heading with the message and, below it, a short
 * preview of what is asked. It holds no button and sends nothing.
 */
import { View } from 'react-native'
import { messageContentToPreview } from 'tamber-shared/conversation/message-text'
import type { InteractionRequest } from 'tamber-shared/records'
import { useTranslation } from '@/i18n/use-translation'
import { Text } from '@/ui/text/text'
import { CardHeading } from './card-heading'
import { useRequestStyles } from './request-styles'
import type { InteractionTouchLayout } from './touch-layout'

interface UnsupportedCardProps {
  message: string
  request: InteractionRequest
  touchLayout: InteractionTouchLayout
}

/** A request that only its computer can settle. */
export function UnsupportedCard({ message, request, touchLayout }: UnsupportedCardProps) {
  const styles = useRequestStyles()
  const { t } = useTranslation()
  // An empty preview draws no text at all, so the card's gap is not spent on a blank row. A longer
  // one is cut after six lines.
  const preview = messageContentToPreview(request)
  return (
    <View style={[styles.card, { gap: touchLayout.cardGap }]} testID="interaction.unsupported.card">
      <CardHeading title={message} kind={t('interaction.panel.unsupportedKind')} />
      {preview ? (
        <Text numberOfLines={6} style={styles.detail}>
          {preview}
        </Text>
      ) : null}
    </View>
  )
}
