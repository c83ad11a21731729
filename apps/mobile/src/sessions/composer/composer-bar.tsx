/*
 * A self-contained text field with one button beside it, which either sends the text or stops the
 * running agent. The words live in local state: sending takes them out of the field at once, hands
 * them to `onSend`, and puts them back if that resolves to false. Whether the field holds text,
 * together with `running`, decides which button is drawn.
 */
import { ArrowUp, Square } from 'lucide-react-native'
import { useState } from 'react'
import { Pressable, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { MOBILE_COMPOSER_CONTROL_SIZE } from '@/ui/composer-metrics'
import { mobileInteractionStyles } from '@/ui/interaction-styles'
import { playHaptic } from '@/ui/play-haptic'
import { TextInput } from '@/ui/text-input'

interface ComposerBarProps {
  placeholder: string
  /**
   * Bars typing and sending, while the stop button stays pressable.
   */
  disabled: boolean
  /**
   * Shows the stop button only while the field is empty; as soon as text is typed, the send button
   * returns, so a message can be sent during a run.
   */
  running: boolean
  /** True when the text was handed over; else it comes back into the field. */
  onSend: (text: string) => Promise<boolean>
  onStop: () => void
}

/** Where the user writes to the agent. */
export function ComposerBar({ placeholder, disabled, running, onSend, onStop }: ComposerBarProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const [draft, setDraft] = useState('')
  // Spaces and line breaks alone do not count as text, but what is sent keeps them untrimmed.
  const hasText = draft.trim() !== ''
  const send = async () => {
    if (!hasText || disabled) return
    // Kept before the field is cleared, as the text may be needed again after the wait.
    const taken = draft
    setDraft('')
    playHaptic('commit')
    // The updater reads what was typed during the wait, which the `draft` of this render cannot
    // show. With "fix login" refused and "add tests" typed since, the field becomes "fix login", a
    // line break, then "add tests".
    if (!(await onSend(taken))) setDraft((typed) => (typed ? `${taken}\n${typed}` : taken))
  }
  return (
    <View style={styles.bar}>
      <TextInput
        multiline
        value={draft}
        onChangeText={setDraft}
        placeholder={placeholder}
        placeholderTextColor={colors.textPlaceholder}
        editable={!disabled}
        accessibilityLabel={placeholder}
        testID="composer.input"
        style={styles.input}
      />
      {hasText || !running ? (
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={t('composer.send')}
          accessibilityState={{ disabled: !hasText || disabled }}
          disabled={!hasText || disabled}
          hitSlop={5}
          onPress={send}
          testID="composer.send"
          style={({ pressed }) => [styles.button, hasText && styles.ready, pressed && mobileInteractionStyles.pressed]}
        >
          <ArrowUp
            size={iconSize.md}
            strokeWidth={iconStroke.medium}
            color={hasText ? colors.ctaText : colors.textSecondary}
          />
        </Pressable>
      ) : (
        <Pressable
          accessibilityRole="button"
          accessibilityLabel={t('composer.stop')}
          hitSlop={5}
          onPress={onStop}
          testID="composer.stop"
          style={({ pressed }) => [styles.button, pressed && mobileInteractionStyles.pressed]}
        >
          <Square size={iconSize.sm} fill={colors.textPrimary} color={colors.textPrimary} />
        </Pressable>
      )}
    </View>
  )
}

/**
 * The field grows from one control's height up to 160, and `flex-end` keeps the button at the
 * bottom beside the last line.
 */
const createStyles = (colors: Palette) =>
  ({
    bar: {
      flexDirection: 'row',
      alignItems: 'flex-end',
      gap: spacing.sm,
      marginHorizontal: spacing.lg,
      paddingLeft: spacing.xl,
      paddingRight: 10,
      paddingVertical: 10,
      borderRadius: 27,
      borderWidth: 1,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
      boxShadow: '0 8px 24px rgba(0,0,0,0.08)',
    },
    input: {
      flex: 1,
      minWidth: 0,
      minHeight: MOBILE_COMPOSER_CONTROL_SIZE,
      maxHeight: 160,
      paddingVertical: 5,
      fontSize: textStyles.body.fontSize,
      lineHeight: 24,
      color: colors.textPrimary,
    },
    button: {
      width: MOBILE_COMPOSER_CONTROL_SIZE,
      height: MOBILE_COMPOSER_CONTROL_SIZE,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    ready: { backgroundColor: colors.cta },
  }) as const
