/*
 * Renders the delivery state of an unsent group message. Without a failure it is one line, worded
 * by whether the chat is online; with one it is the reason and two buttons. Both buttons go
 * through one helper that calls the chat's pending action with the message's id and hands a
 * rejection to the screen's report.
 */
import { View } from 'react-native'
import type { BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { botGroupActionErrorText } from '../records/group-errors'
import type { PendingBotGroupMessage } from '../server-group/bot-group-chat'
import { useGroupChat, useGroupScreen } from './group-screen-context'

/** A message that the service does not have yet, and what can be done when it was refused. */
export function PendingState({ message }: { message: BotGroupMessage | PendingBotGroupMessage }) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { chat, report } = useGroupScreen()
  const online = useGroupChat((state) => state.online)
  // The cast lets both message types through: one that carries no failure reads as undefined here
  // and takes the waiting branch.
  const { failure } = message as PendingBotGroupMessage
  // The chat is read when the button is pressed, not when the row was drawn. Where it has no
  // pendingAction, the optional chain ends before the catch too, and the press does nothing.
  const act = (action: 'retry' | 'remove') =>
    void chat
      .get()
      .pendingAction?.[action](message.id)
      .catch((error) => report(error, 'groupChat.composer.sendFailed'))
  // Failure is asked before the network, so a refused message keeps its reason and buttons while
  // offline. The spinner turns only online; offline the note says that the message waits.
  if (!failure)
    return (
      <View style={styles.line} testID="botGroup.pending">
        {online ? <Spinner size={iconSize.xs} /> : null}
        <Text style={styles.note}>{t(`groupChat.composer.${online ? 'sending' : 'waitsForNetwork'}`)}</Text>
      </View>
    )
  return (
    <View style={styles.failed} testID="botGroup.pending.failed">
      <Text style={styles.failure}>{botGroupActionErrorText(t, failure, 'groupChat.composer.sendFailed')}</Text>
      <View style={styles.line}>
        <Touchable hitSlop={10} onPress={() => act('retry')} testID="botGroup.pending.retry">
          <Text style={styles.action}>{t('groupChat.settings.retry')}</Text>
        </Touchable>
        <Touchable hitSlop={10} onPress={() => act('remove')} testID="botGroup.pending.remove">
          <Text style={styles.action}>{t('devices.common.delete')}</Text>
        </Touchable>
      </View>
    </View>
  )
}

/**
 * The line style carries both the waiting note and the two buttons, so a change to it moves both.
 */
const createStyles = (colors: Palette) =>
  ({
    line: { flexDirection: 'row', alignItems: 'center', justifyContent: 'flex-end', gap: spacing.sm },
    failed: { alignItems: 'flex-end', maxWidth: '86%', gap: spacing.xs },
    note: { ...textStyles.caption, color: colors.textTertiary },
    failure: { ...textStyles.footnote, textAlign: 'right', color: colors.errorText },
    action: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: colors.cta, paddingHorizontal: spacing.xs },
  }) as const
