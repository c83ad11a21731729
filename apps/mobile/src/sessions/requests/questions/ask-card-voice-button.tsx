/*
 * Draws the button for spoken input from three flags and a press callback, and keeps no state of
 * its own. Label and picture are chosen separately from the same flags, so a new phase has to be
 * added to both. Whether a press starts or ends a recording is up to the caller.
 */
import { Mic, Square } from 'lucide-react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'

interface AskCardVoiceButtonProps {
  listening: boolean
  starting: boolean
  stopping: boolean
  disabled: boolean
  onPress: () => void
}

/** Lets the user say the answer instead of writing it. */
export function AskCardVoiceButton({ listening, starting, stopping, disabled, onPress }: AskCardVoiceButtonProps) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  // Stopping is asked first and so wins over the other two. While starting, the label already
  // offers to stop although the picture is still the spinner.
  const label = stopping
    ? 'session.presentation.composer.stop.processing'
    : listening || starting
      ? 'session.common.voiceStopRecording'
      : 'session.screen.voiceStartInput'
  return (
    <Touchable
      accessibilityLabel={t(label)}
      accessibilityState={{ busy: starting || stopping }}
      disabled={disabled}
      hitSlop={8}
      onPress={onPress}
      style={styles.button}
      testID="interaction.ask.voice"
    >
      {starting || stopping ? (
        <Spinner size={iconSize.sm} color={colors.textSecondary} />
      ) : listening ? (
        <Square size={iconSize.sm} fill={colors.textPrimary} color={colors.textPrimary} />
      ) : (
        <Mic size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
      )}
    </Touchable>
  )
}

const styles = {
  button: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center', borderRadius: radius.pill },
} as const
