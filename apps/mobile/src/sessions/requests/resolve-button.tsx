/*
 * Draws the button that sends the answer to a request. The props go whole into
 * `buildInteractionResolveActionPresentation`, which gives back the label to show, whether the
 * button is shut and the reason; the caller's own `disabled` is added to that. Two contexts set
 * the look: the companion one widens the area that takes a touch, the stacked one changes the
 * style and is told when a label needs a second line.
 */
import { useContext } from 'react'
import type { StyleProp, ViewStyle } from 'react-native'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, textStyles } from '@/theme/tokens'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { PaperPlaneIcon } from '../composer/controls/paper-plane-icon'
import { buildInteractionResolveActionPresentation } from '../conversation/requests/interaction-queue'
import { CompanionLookContext } from './companion-look'
import { StackedActionsContext } from './interaction-actions'
import { InteractionTouchButton } from './interaction-touch-button'
import { useRequestStyles } from './request-styles'

interface ResolveButtonProps {
  label: string
  confirmLabel?: string
  /** The first press of a risky decision was made. */
  armed?: boolean
  busy: boolean
  disabled?: boolean
  invalidReason?: string | null
  /**
   * With null the touch button is not told that it is `busy`, whatever that flag says.
   */
  requestId: string | null
  accessibilityLabel?: string
  onPress: () => void
  touchStyle?: StyleProp<ViewStyle>
  testID?: string
  variant?: 'primary' | 'secondary' | 'inline'
  /**
   * Draws the plane, or a spinner while busy, in place of the words; the label is then only heard.
   */
  iconOnly?: boolean
}

const COMPANION_SLOP = 4

/** Sends a decision, and says why it can't. */
export function ResolveButton(props: ResolveButtonProps) {
  const { label, busy, requestId, variant = 'inline', iconOnly = false, touchStyle } = props
  const { colors } = useTheme()
  const styles = useRequestStyles()
  const { companion } = useContext(CompanionLookContext)
  const { stacked, onWrap } = useContext(StackedActionsContext)
  const state = buildInteractionResolveActionPresentation(props)
  // Either side can shut the button, and neither can open what the other has shut.
  const disabled = state.disabled || props.disabled === true
  const isPrimary = variant === 'primary'
  return (
    <InteractionTouchButton
      // What the next press does is what must be heard: "tap again", not "allow once".
      accessibilityLabel={state.label === label ? (props.accessibilityLabel ?? label) : state.label}
      accessibilityHint={state.disabledReason ?? undefined}
      busy={busy && requestId !== null}
      disabled={disabled}
      hitSlop={companion ? COMPANION_SLOP : undefined}
      onPress={props.onPress}
      style={[styles.button, styles[variant], stacked && styles.stackedButton, iconOnly && styles.send, touchStyle]}
      testID={props.testID}
    >
      {!iconOnly ? (
        <Text
          onLayout={({ nativeEvent }) => {
            // More than one and a half lines means that the label has wrapped: at a line height of
            // 20 the limit is 30, so one line passes and two, at 40, are reported. A button that
            // is already stacked reports nothing.
            if (!stacked && nativeEvent.layout.height > 1.5 * textStyles.bodySmall.lineHeight) onWrap?.()
          }}
          style={[styles.buttonText, isPrimary && styles.primaryText]}
        >
          {state.label}
        </Text>
      ) : busy ? (
        <Spinner size={iconSize.lg} color={colors.ctaText} />
      ) : (
        <PaperPlaneIcon size={iconSize.lg} color={disabled ? colors.textSecondary : colors.ctaText} />
      )}
    </InteractionTouchButton>
  )
}
