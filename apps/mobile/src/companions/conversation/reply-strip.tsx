/*
 * Shows the pending quote above the text being written, with a button that takes it back. The
 * quote lives in a store outside the component, under a key made of device and session, so the
 * strip follows whatever sets or clears it there. It draws nothing while no quote is pending.
 */
import { X } from 'lucide-react-native'
import { View } from 'react-native'
import { BotGroupQuote } from '@/chat/cards/bot-group-quote'
import { useTranslation } from '@/i18n/use-translation'
import {
  replyQuoteKey,
  setPendingCompanionReplyQuote,
  usePendingCompanionReplyQuote,
} from '@/sessions/composer/quotes/pending-reply-quotes'
import { useSessionScreen } from '@/sessions/session-screen/session-screen-context'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { companionReplyQuoteDisplay } from './reply-quotes'
import { useCompanion } from './use-companion'

/** In the composer: the message that the next one will answer. */
export function ReplyStrip() {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const screen = useSessionScreen()
  const { name } = useCompanion(screen)
  // The key carries the device as well as the session, and the cancel button below has to use the
  // same one to reach this quote.
  const key = replyQuoteKey(screen.place.deviceId, screen.place.sessionId)
  const quote = usePendingCompanionReplyQuote(key)
  // This return has to stay below all the hooks, since their number and order may not change
  // between renders.
  if (!quote) return null
  // No message is passed for display, so the strip shows the excerpt kept at the moment of
  // choosing, even if the message changes meanwhile. Cancelling calls the setter with the key and
  // no quote.
  return (
    <View style={{ flexDirection: 'row', alignItems: 'center', paddingLeft: spacing.xs }} testID="companion.replyStrip">
      <View style={{ flex: 1, minWidth: 0 }}>
        <BotGroupQuote
          display={companionReplyQuoteDisplay(quote, null, {
            companion: name,
            owner: t('groupChat.groupSettings.you'),
          })}
        />
      </View>
      <Touchable
        accessibilityLabel={t('devices.common.cancel')}
        onPress={() => setPendingCompanionReplyQuote(key)}
        style={{ width: 44, height: 44, alignItems: 'center', justifyContent: 'center' }}
        testID="companion.replyStrip.remove"
      >
        <X size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
      </Touchable>
    </View>
  )
}
