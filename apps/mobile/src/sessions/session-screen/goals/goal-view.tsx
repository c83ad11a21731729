/*
 * Draws the goal part of the sheet: a form when there is no goal, else the goal with its status,
 * its use of turns and tokens, and the actions that fit the status. It keeps no state of its own.
 * Presses go up through the callbacks, and the new goal, busy flag or error comes back down as
 * props.
 */
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import {
  ContextSheetError,
  ContextSheetGroup,
  ContextSheetNote,
  ContextSheetRow,
} from '@/ui/context-sheet/context-sheet-rows'
import { Text } from '@/ui/text/text'
import { ContextSheetGoalCreateForm } from './goal-create-form'
import { formatUsedTokens, type GoalLimits, type GoalRequest, type SessionGoal } from './goal-limits'
import { goalReasonText, goalStatusLabel } from './goal-texts'

interface GoalViewProps {
  goal: SessionGoal | null
  busy: boolean
  error?: string | null
  onSetGoal: (request: GoalRequest) => void
  onPauseGoal: () => void
  onResumeGoal: () => void
  onClearGoal: () => void
  /**
   * A short form of initial that carries just the objective; it is ignored when initial is given.
   */
  initialObjective?: string
  initial?: { objective?: string; limits?: GoalLimits }
  testID?: string
}

/** The goal of a task and how far it got, or the way to set one. */
export function ContextSheetGoalView(props: GoalViewProps) {
  // What is left in rest, such as busy, error and the callbacks, is handed on to the create form,
  // while the status view gets all props.
  const { goal, initialObjective, initial, ...rest } = props
  if (goal) return <GoalStatusView {...props} goal={goal} />
  // Only undefined counts as missing here: an initialObjective of '' still gives { objective: ''
  // }, while leaving out both props gives the form no initial value.
  const start = initial ?? (initialObjective === undefined ? undefined : { objective: initialObjective })
  return <ContextSheetGoalCreateForm {...rest} initial={start} />
}

/**
 * Used '3' with limit '10' gives '3 / 10'; without a limit it gives just '3'.
 */
const amount = (used: string, limit: string | null) => (limit ? `${used} / ${limit}` : used)

/**
 * The added type narrows goal to non-null, so the caller must have checked it first.
 */
function GoalStatusView({ goal, busy, error, ...actions }: GoalViewProps & { goal: SessionGoal }) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { status, objective, turnsUsed, maxTurns, tokensUsed, budgetTokens, lastReason } = goal
  const reason = goalReasonText(lastReason)
  const text = (key: string) => t(`interaction.contextSheet.${key}`)
  // Pause is offered for 'active' and resume for these three. 'complete' and 'budgetLimited' get
  // neither, so clearing is the one action left for them.
  const mayResume = ['paused', 'blocked', 'usageLimited'].includes(status)
  return (
    <View style={styles.view} testID={actions.testID}>
      <Text style={styles.status} testID="contextSheet.goalStatusLabel">
        {goalStatusLabel(status, lastReason)}
      </Text>
      <Text selectable style={styles.objective} testID="contextSheet.goalObjectiveText">
        {objective}
      </Text>
      <Text style={styles.meta}>
        {t('interaction.contextSheet.goalMeta', {
          turns: amount(String(turnsUsed), maxTurns === null ? null : String(maxTurns)),
          tokens: amount(formatUsedTokens(tokensUsed), budgetTokens === null ? null : formatUsedTokens(budgetTokens)),
        })}
      </Text>
      {reason ? <ContextSheetNote text={reason} /> : null}
      {error ? <ContextSheetError text={error} /> : null}
      <ContextSheetGroup>
        {status === 'active' ? (
          <ContextSheetRow
            label={text('pause')}
            disabled={busy}
            onPress={actions.onPauseGoal}
            testID="contextSheet.goalPauseButton"
          />
        ) : null}
        {mayResume ? (
          <ContextSheetRow
            label={text('resume')}
            disabled={busy}
            onPress={actions.onResumeGoal}
            testID="contextSheet.goalResumeButton"
          />
        ) : null}
        <ContextSheetRow
          destructive
          label={text('clearGoal')}
          disabled={busy}
          onPress={actions.onClearGoal}
          testID="contextSheet.goalClearButton"
        />
      </ContextSheetGroup>
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    view: { gap: spacing.sm, paddingTop: spacing.lg },
    status: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.statusAccent },
    objective: { ...textStyles.body, color: colors.textPrimary },
    meta: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
