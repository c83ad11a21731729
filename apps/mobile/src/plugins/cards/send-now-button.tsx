/*
 * Lays a translucent bar over a button and widens it as the time to take the mail back runs out.
 * The bar ignores touches, so presses reach the button underneath.
 */
import { useEffect, useReducer } from 'react'
import { StyleSheet, View } from 'react-native'
import { type MailCard, mailCardStatus, mailSendRemainingFraction } from 'tamber-shared/mail/mail-card'
import { every } from '@/lib/clock'
import { useTheme } from '@/theme/theme-provider'
import { radius } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'

const TICK_MS = 250

/** Fills while the mail can still be taken back: when it is full, the mail has gone. */
export function SendNowButton(props: { mail: MailCard; label: string; disabled: boolean; onPress: () => void }) {
  const { mail, label, disabled, onPress } = props
  const { colors } = useTheme()
  const [, tick] = useReducer((count: number) => count + 1, 0)
  // Redraws four times a second for as long as the button is mounted; the count itself is not
  // used. What `every` returns stops the timer on unmount.
  useEffect(() => every(TICK_MS, tick), [])
  // With a quarter of the time remaining, 1 - 0.25 gives 0.75 and a bar 75% wide.
  const fill = 1 - mailSendRemainingFraction(mail)
  return (
    <View style={{ overflow: 'hidden', borderRadius: radius.control }}>
      <MainWindowActionButton
        action={{ label, disabled, onPress, accessibilityLabel: `${label}, ${mailCardStatus(mail)}` }}
      />
      <View
        style={[
          StyleSheet.absoluteFill,
          { width: `${fill * 100}%`, backgroundColor: colors.cta, opacity: 0.18, pointerEvents: 'none' },
        ]}
        testID="plugins.mail.countdown"
      />
    </View>
  )
}
