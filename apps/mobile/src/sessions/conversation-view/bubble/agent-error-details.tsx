/*
 * Draws a toggle that unfolds the raw text of an error below a row of actions. The toggle, the
 * diagnose button and the text all follow one value, the message that was opened, compared with
 * the message now given. The text passes through redaction on its way to the screen, while the
 * comparison uses it as it came.
 */
import { Stethoscope } from 'lucide-react-native'
import { type ReactNode, useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { redactSensitiveText } from '@/lib/redaction'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, lineHeight, radius, spacing, typeScale } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import { Touchable } from '@/ui/buttons/touchable'
import { ErrorNoticeAction } from '@/ui/notices/error-notice'
import { Text } from '@/ui/text/text'

interface AgentErrorDetailsProps {
  /**
   * Both the text to show and the mark of what is open, so a changed text counts as another error.
   */
  message: string
  /**
   * Drawn before the toggle whether the details are open or not; without them the toggle takes the
   * margins of loneToggle.
   */
  actions?: ReactNode
  /**
   * Its button appears once the details are open; without a handler there is none.
   */
  onDiagnose?: () => void
}

/** The words of the error itself, without its secrets, for those who ask. */
export function AgentErrorDetails({ message, actions, onDiagnose }: AgentErrorDetailsProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Holds the opened message instead of a yes or no, so that a new error in the same place starts
  // folded. If A is open and B arrives, B is folded without any effect to reset it; should A
  // return before B is touched, it is open again.
  const [openFor, setOpenFor] = useState<string | null>(null)
  const expanded = openFor === message
  return (
    <View>
      <View style={styles.row}>
        {actions}
        <Touchable
          accessibilityState={{ expanded }}
          onPress={() => setOpenFor(expanded ? null : message)}
          style={[styles.toggle, !actions && styles.loneToggle]}
        >
          <Chevron direction={expanded ? 'down' : 'right'} size={iconSize.sm} color={colors.textSecondary} />
          <Text style={styles.label}>{t(`session.tail.${expanded ? 'hide' : 'show'}ErrorDetails`)}</Text>
        </Touchable>
        {expanded && onDiagnose ? (
          <ErrorNoticeAction
            hint={t('session.tail.diagnoseHint')}
            icon={<Stethoscope size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textPrimary} />}
            label={t('session.tail.diagnose')}
            onPress={onDiagnose}
            testID="agentError.diagnose"
          />
        ) : null}
      </View>
      {expanded ? (
        <Text selectable style={styles.details}>
          {redactSensitiveText(message)}
        </Text>
      ) : null}
    </View>
  )
}

/**
 * The negative left margin of loneToggle equals the padding of toggle, so the two cancel out and
 * the chevron lines up with the text above, while the touch area keeps its height of 44.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', columnGap: spacing.md, rowGap: spacing.sm },
    toggle: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.xs,
      minHeight: 44,
      paddingHorizontal: spacing.sm,
      borderRadius: radius.pill,
    },
    /** Its face, not its target, stands in the line of the message. */
    loneToggle: { marginLeft: -spacing.sm, marginVertical: -spacing.md },
    label: {
      flexShrink: 1,
      fontSize: typeScale.footnote,
      lineHeight: lineHeight.footnote,
      color: colors.textSecondary,
    },
    details: {
      marginTop: spacing.sm,
      padding: spacing.sm,
      borderRadius: radius.control,
      fontSize: typeScale.footnote,
      lineHeight: lineHeight.footnote,
      color: colors.textSecondary,
      backgroundColor: colors.surface,
    },
  }) as const
