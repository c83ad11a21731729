/*
 * Draws one answer as a pressable row with an indicator, a label and, if there is one, a
 * description. The row keeps no choice itself: chosen comes in and a press only calls onPress, so
 * nothing changes here until the parent passes a new value. Spacing and height come from
 * touchLayout, the other shapes and colours from the shared request styles.
 */
import { Check } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconStroke, radius } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { InteractionTouchButton } from '../interaction-touch-button'
import { useRequestStyles } from '../request-styles'
import type { InteractionTouchLayout } from '../touch-layout'
import type { AskOption } from './ask-answer'

interface AskOptionRowProps {
  option: AskOption
  chosen: boolean
  /**
   * While true, the row takes no press and its accessibility hint says that an answer is being
   * submitted.
   */
  busy: boolean
  /**
   * Changes only the shape of the indicator and its test id. That a single choice replaces the
   * former one is the work of toggleOption.
   */
  multiSelect: boolean
  /** Stands for an answer that the user writes. */
  custom?: boolean
  onPress: () => void
  testID: string
  touchLayout: InteractionTouchLayout
}

export function AskOptionRow(props: AskOptionRowProps) {
  const { option, chosen, busy, multiSelect, custom = false, touchLayout } = props
  const { colors } = useTheme()
  const styles = useRequestStyles()
  const { t } = useTranslation()
  return (
    <InteractionTouchButton
      accessibilityLabel={t('interaction.panel.selectAnswer', { label: option.label })}
      accessibilityHint={busy ? t('interaction.panel.submittingHint') : undefined}
      disabled={busy}
      onPress={props.onPress}
      selected={chosen}
      style={[
        styles.option,
        {
          gap: touchLayout.actionGap,
          minHeight: touchLayout.optionRowMinHeight,
          paddingHorizontal: touchLayout.cardPadding,
        },
        chosen && styles.chosenOption,
      ]}
      testID={props.testID}
    >
      <View
        style={[
          styles.indicator,
          { borderRadius: multiSelect ? radius.micro : radius.pill },
          chosen && styles.chosenIndicator,
        ]}
        testID={`interaction.ask.${multiSelect ? 'checkbox' : 'radio'}${chosen ? '.checked' : ''}`}
      >
        {chosen ? <Check size={14} strokeWidth={iconStroke.bold} color={colors.ctaText} /> : null}
      </View>
      <View style={styles.optionTexts}>
        <Text style={[styles.optionText, custom && styles.customOptionText]}>{option.label}</Text>
        {option.description ? <Text style={styles.detail}>{option.description}</Text> : null}
      </View>
    </InteractionTouchButton>
  )
}
