/*
 * Shows that a picture could not be delivered and, when `onRetry` is given, a button to ask for it
 * again. The text and the button label follow two local flags, one for a running attempt and one
 * for a failed retry.
 */
import { useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { ActionPill } from '@/ui/buttons/choice-buttons'
import { Text } from '@/ui/text/text'
import type { MessageRowActions } from '../row-actions'

interface GeneratedImageRetryProps {
  imageId: string
  onRetry?: MessageRowActions['onRetryImageDelivery']
}

/** Stands where a generated picture would be that the computer could not send. */
export function GeneratedImageRetry({ imageId, onRetry }: GeneratedImageRetryProps) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const [busy, setBusy] = useState(false)
  const [failedAgain, setFailedAgain] = useState(false)
  // The earlier failure is cleared first, so the text returns to the plain one during a new
  // attempt. A rejection only sets the flag, so `busy` is reset either way. Success changes
  // nothing else here: taking this notice away is up to the parent.
  const retry = async () => {
    setBusy(true)
    setFailedAgain(false)
    await onRetry?.(imageId).catch(() => setFailedAgain(true))
    setBusy(false)
  }
  return (
    <View style={{ gap: spacing.sm, alignItems: 'flex-start' }} testID="message.imageDelivery">
      <Text style={{ ...textStyles.footnote, color: colors.textSecondary }}>
        {t(`chat.imageDelivery.${failedAgain ? 'retryFailed' : 'failed'}`)}
      </Text>
      {onRetry ? (
        <ActionPill
          disabled={busy}
          label={t(`chat.imageDelivery.${busy ? 'retrying' : 'retry'}`)}
          onPress={() => void retry()}
        />
      ) : null}
    </View>
  )
}
