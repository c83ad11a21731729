/*
 * Draws one setup step with its phase, description, a hint on how to go on, and its error. The
 * texts are worked out first and then used twice, once on screen and once joined into a single
 * label for screen readers.
 */
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import type { PluginSetupStep } from '../conversation/requests/plugin-setup-presentation'
import { useRequestStyles } from './request-styles'

/**
 * A phase other than `satisfied` or `running` gets the quiet colour. For `null` the colour doesn't
 * matter, as no label is drawn then.
 */
function phaseColor(phase: string | null, colors: Palette): string {
  if (phase === 'satisfied') return colors.statusReady
  return phase === 'running' ? colors.statusAccent : colors.textTertiary
}

interface PluginSetupStepRowProps {
  step: PluginSetupStep
  terminal: boolean
  /** The card has a button for it. */
  isDoneHere: boolean
}

/** One thing that a plugin needs before it can work. */
export function PluginSetupStepRow({ step, terminal, isDoneHere }: PluginSetupStepRowProps) {
  const { colors } = useTheme()
  const styles = useRequestStyles()
  const { t } = useTranslation()
  const { title, phase, errorCode, actionKind, inlineFieldLabel } = step
  const text = (key: string, values?: object) => t(`interaction.pluginSetup.${key}`, { ...values })
  // Tells the user how to go on, or nothing if the step has no action, is satisfied, has its
  // button on the phone, or the setup is over. An inline form names its field if that is known;
  // any other action gets the desktop hint with the action's name in it.
  const actionHint = () => {
    if (!actionKind || terminal || isDoneHere || phase === 'satisfied') return null
    if (actionKind !== 'inline_form') return text('desktopActionHint', { action: text(`action.${actionKind}`) })
    return inlineFieldLabel ? text('inlineFormAction', { label: inlineFieldLabel }) : text('inlineFormActionGeneric')
  }
  const phaseLabel = phase && text(`phase.${phase}`)
  // Dropped once the setup is over, as the hint is. The error stays, so a failed setup still shows
  // which step it failed at.
  const description = terminal ? null : step.description
  const hint = actionHint()
  const error = errorCode && text(`error.${errorCode}`)
  // `accessible` makes the row one element, read by its label and not by the texts inside. A text
  // added to the row must therefore be added to the list too. Missing parts are filtered out, so a
  // step with only a title and a phase gives two parts and one separator.
  return (
    <View
      accessible
      accessibilityLabel={[title, phaseLabel, description, hint, error].filter(Boolean).join(text('a11ySeparator'))}
      style={styles.step}
      testID="interaction.pluginSetup.step"
    >
      <View style={{ flexDirection: 'row', gap: spacing.sm }}>
        <Text numberOfLines={2} style={[styles.optionText, { flex: 1 }]}>
          {title}
        </Text>
        {phaseLabel ? <Text style={[styles.kind, { color: phaseColor(phase, colors) }]}>{phaseLabel}</Text> : null}
      </View>
      {description ? (
        <Text numberOfLines={2} style={styles.detail}>
          {description}
        </Text>
      ) : null}
      {hint ? <Text style={styles.detail}>{hint}</Text> : null}
      {error ? (
        <Text style={styles.error} testID="interaction.pluginSetup.stepError">
          {error}
        </Text>
      ) : null}
    </View>
  )
}
