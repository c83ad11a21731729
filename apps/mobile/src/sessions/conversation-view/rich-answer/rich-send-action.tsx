/*
 * Draws the button of a button or form node. If the node yields a text to send, that text is shown
 * and a press submits it; otherwise a press sets the node's assigned values. Progress is not held
 * here but read from `richSubmissions` under a key for this node, and its changes come in through
 * the subscription.
 */
import { useCallback, useSyncExternalStore } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { richAction, richSendText, richString } from '../../rich-text/rich-answers/rich-answer-values'
import { richSubmissions, useSessionQuickSend } from './interactions'
import { type RichNodeProps, useRichDocument } from './rich-document-context'

/** Writes the next message for the user, or sets other values of the answer. */
export function RichSendAction({ node }: RichNodeProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { values, complete, stateKey, choose } = useRichDocument()
  const send = useSessionQuickSend()
  const text = richSendText(node, values)
  // The node's id keeps several buttons in one answer apart: state key 'a:b' and node 'ok' give
  // 'a:b:send:ok'.
  const receiptKey = `${stateKey}:send:${node.id}`
  // Made anew on each render, so it asks about the text now on screen, which can change with the
  // values.
  const read = () => richSubmissions.status(receiptKey, text)
  const status = useSyncExternalStore(
    useCallback((listener: () => void) => richSubmissions.subscribe(listener), []),
    read,
    read,
  )
  const ownLabel = richString(node, 'label') || richString(node, 'text')
  const assigned = richAction(node, values)
  if (text === null) {
    // A form without a text draws no button, even if it assigns values; a button needs at least
    // one value to set.
    if (node.kind === 'form' || assigned.size === 0) return null
    return (
      <Touchable accessibilityLabel={ownLabel} onPress={() => choose(assigned)} style={styles.button}>
        <Text style={styles.label}>{ownLabel}</Text>
      </Touchable>
    )
  }
  const isBusy = status === 'sending'
  // While sending and once sent, the label tells the state. After a failure the own label returns
  // and the button can be pressed again.
  const label =
    isBusy || status === 'sent' ? t(`message.richAnswer.${status}`) : ownLabel || t('message.richAnswer.send')
  // The text stands above the button so that people see what will go out in their name. The button
  // waits until the answer is complete and sending is possible.
  return (
    <View style={styles.action}>
      <Text style={styles.caption}>{text}</Text>
      <Touchable
        accessibilityLabel={label}
        accessibilityState={{ busy: isBusy }}
        disabled={!complete || !send || isBusy || status === 'sent'}
        onPress={() => {
          if (!send) return
          // `text` was worked out before these values are set, so the message sent is the one that
          // was shown, not one changed by this press.
          if (assigned.size > 0) choose(assigned)
          void richSubmissions.submit(receiptKey, text, send)
        }}
        style={styles.button}
        testID="message.richAnswer.send"
      >
        <Text style={styles.label}>{label}</Text>
      </Touchable>
      {status === 'failed' ? (
        <Text accessibilityRole="alert" style={styles.caption}>
          {t('message.richAnswer.sendFailed')}
        </Text>
      ) : null}
    </View>
  )
}

/**
 * `alignSelf` keeps the button as wide as its label where a container would stretch it.
 */
const createStyles = (colors: Palette) =>
  ({
    action: { gap: spacing.xs, alignItems: 'flex-start' },
    caption: { ...textStyles.footnote, color: colors.textSecondary },
    button: {
      alignSelf: 'flex-start',
      minHeight: 44,
      justifyContent: 'center',
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.sm,
      borderRadius: radius.pill,
      borderWidth: 1,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    label: { ...textStyles.body, fontWeight: fontWeight.medium, color: colors.textPrimary },
  }) as const
