/*
 * Lays out what a permission request is about: notes first, then the code, then the risk warning.
 * It has no state and decides nothing; the card above passes in the presentation, the warning text
 * and whether the decision is armed. A part without content is left out, so a request with nothing
 * to tell gives an empty box.
 */
import { TriangleAlert } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { readName, type UnknownRecord } from '@/lib/read-record'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import type { PermissionReviewPresentation } from '../conversation/requests/permission-presentation'
import { useRequestStyles } from './request-styles'
import type { InteractionTouchLayout } from './touch-layout'

interface PermissionEvidenceProps {
  input: UnknownRecord
  /**
   * True after the first press on a high-risk request; here it only changes the border of the code
   * box.
   */
  armed: boolean
  presentation: PermissionReviewPresentation
  riskWarningText: string | null
  touchLayout: InteractionTouchLayout
}

/** What the tool would do, all of it, and what may go wrong. */
export function PermissionEvidence(props: PermissionEvidenceProps) {
  const { input, armed, presentation, riskWarningText, touchLayout } = props
  const { colors } = useTheme()
  const styles = useRequestStyles()
  const { t } = useTranslation()
  const { sourceDescription, autoReviewUnavailable, autoReviewReason, code } = presentation
  // The presentation's own description wins. The one in the tool input is read only when the first
  // is null or undefined; an empty string doesn't fall through.
  const description = presentation.description ?? readName(input.description)
  // The order here is the order on screen. When the automatic review was unavailable, that message
  // stands in the place of its reason, so the two are not shown together. Empty entries are
  // skipped when drawn.
  const notes = [
    sourceDescription,
    description,
    autoReviewUnavailable ? t('interaction.permission.autoReviewUnavailable') : autoReviewReason,
  ]
  return (
    <View style={{ gap: touchLayout.cardGap }}>
      {notes.map((note) =>
        note ? (
          <Text key={note} style={styles.detail}>
            {note}
          </Text>
        ) : null,
      )}
      {code ? (
        <View style={[styles.code, armed && { borderColor: colors.warningFg }]} testID="interaction.permission.code">
          <Text selectable style={styles.codeText}>
            {code}
          </Text>
        </View>
      ) : null}
      {riskWarningText ? (
        <View aria-live="polite" style={styles.risk} testID="interaction.permission.risk">
          <TriangleAlert
            aria-hidden
            size={iconSize.md}
            strokeWidth={iconStroke.regular}
            color={colors.warningFg}
            style={{ flexShrink: 0 }}
          />
          <Text style={styles.riskText}>{riskWarningText}</Text>
        </View>
      ) : null}
    </View>
  )
}
