/*
 * Draws the composer's voice button and turns touches, and a voice key while the screen has focus,
 * into calls that start or finish one dictation. The dictation's state decides what is shown: a
 * spinner while it starts or processes, a pill with the timer's label while there is one,
 * otherwise a microphone. Touch handlers use the dictation of the current render, whereas the key
 * reads it through a ref.
 */
import { Mic } from 'lucide-react-native'
import { useCallback, useRef } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { MOBILE_COMPOSER_CONTROL_SIZE } from '@/ui/keyboard/composer-metrics'
import { holdVoiceKey } from '@/ui/keyboard/voice-key'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { Spinner } from '@/ui/notices/spinner'
import type { DictationControl } from '@/voice/use-dictation'
import { buildSessionComposerLayout } from './session-composer-layout'
import { useMobileVoiceProcessingIndicator, useMobileVoiceRecordingTimer } from './use-voice-timing'
import { VoicePillWidthFrame, VoiceRecordingPillContent } from './voice-pill'

/**
 * Where a tap turns into a hold: let go after 200 ms it is a tap, after 400 ms a hold.
 */
const HOLD_MS = 320

interface ComposerVoiceButtonProps {
  dictation: DictationControl
  disabled?: boolean
}

/** A tap begins and ends a dictation; held, it listens until it is let go. */
export function ComposerVoiceButton({ dictation, disabled }: ComposerVoiceButtonProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { state, isActive, isStarting } = dictation
  // Active only while listening; the other busy states disable the button, and their label becomes
  // the accessibility hint.
  const { voice } = buildSessionComposerLayout({ voiceState: state })
  const isListening = voice.active
  const { label, pillWidth } = useMobileVoiceRecordingTimer({ expanded: isListening, counting: isListening })
  const { showProcessing } = useMobileVoiceProcessingIndicator(state)
  // Set by a long press and read on release, since onPressOut runs after taps as well.
  const isHeld = useRef(false)
  const pressed = useRef({ dictation, isOff: false })
  // Renewed on every render, because the key's handlers below are created once and would otherwise
  // keep the dictation of the first render.
  pressed.current = { dictation, isOff: voice.disabled || disabled === true }
  useFocusEffect(
    useCallback(
      () =>
        holdVoiceKey({
          start() {
            const { isOff, dictation: control } = pressed.current
            // An active dictation is left running, so the key cannot start a second one over it.
            if (!isOff && !control.isActive) void control.start()
          },
          end: () => void pressed.current.dictation.finish(),
        }),
      [],
    ),
  )
  return (
    <VoicePillWidthFrame width={pillWidth}>
      <Touchable
        accessibilityLabel={t(isListening ? 'session.common.voiceStopRecording' : 'session.screen.voiceStartInput')}
        accessibilityHint={voice.disabledReason ?? undefined}
        accessibilityState={{ busy: isStarting || voice.disabled }}
        // What has begun can always be ended.
        disabled={voice.disabled || (disabled && !isActive)}
        delayLongPress={HOLD_MS}
        hitSlop={5}
        onPressIn={dictation.prepare}
        onLongPress={() => {
          // Set even when a dictation is already running, so letting go of a long press finishes
          // that one too.
          isHeld.current = true
          if (!isActive) void dictation.start()
        }}
        onPress={() => void (isActive ? dictation.finish() : dictation.start())}
        onPressOut={() => {
          // Without this check a tap would call finish as well as start.
          if (!isHeld.current) return
          isHeld.current = false
          void dictation.finish()
        }}
        style={[styles.button, label !== null && styles.listening]}
        testID="session.voiceButton"
      >
        {showProcessing || isStarting ? (
          <Spinner size={iconSize.md} />
        ) : label !== null ? (
          <VoiceRecordingPillContent label={label} testID="session.voiceRecordingPill" />
        ) : (
          <Mic size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
        )}
      </Touchable>
    </VoicePillWidthFrame>
  )
}

/**
 * The button has a height but no width of its own; pillWidth goes to the frame around it.
 */
const createStyles = (colors: Palette) =>
  ({
    button: {
      height: MOBILE_COMPOSER_CONTROL_SIZE,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
    },
    listening: { backgroundColor: colors.surfaceChip },
  }) as const
