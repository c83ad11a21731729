/*
 * Collects an objective and optional limits, and hands them to onSetGoal as one request. The text,
 * the limits and whether the limits were chosen are local state, while busy, disabled and error
 * come from the parent. The limit rows are hidden until the advanced settings are expanded, and
 * each of them reports a number, or null for no limit. Nothing is sent while the trimmed objective
 * is empty or the form is busy or disabled.
 */
import { useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { spacing } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import {
  ContextSheetError,
  ContextSheetFooterButton,
  ContextSheetGroup,
  ContextSheetNote,
  ContextSheetRow,
  ContextSheetSelectRow,
} from '@/ui/context-sheet/context-sheet-rows'
import { ContextSheetTextField } from '@/ui/context-sheet/context-sheet-text-field'
import {
  DEFAULT_GOAL_LIMITS,
  formatTokenPreset,
  GOAL_LIMIT_PRESETS,
  type GoalLimits,
  type GoalRequest,
} from './goal-limits'

interface CreateFormProps {
  busy: boolean
  disabled?: boolean
  /**
   * Shown only while the form is disabled and there is no error, which takes its place.
   */
  disabledHint?: string
  error?: string | null
  /**
   * Read on the first render only: a later change does not reach the fields unless the form is
   * mounted anew.
   */
  initial?: { objective?: string; limits?: GoalLimits }
  onSetGoal: (request: GoalRequest) => void
  testID?: string
}

/**
 * `limit` indexes both the chosen limits and their presets, which is why the literal types are
 * kept with `as const`; `label` is the end of a translation key.
 */
const ROWS = [
  { limit: 'maxTurns', label: 'maxTurns', testID: 'contextSheet.goalMaxTurnsOptions' },
  { limit: 'budgetTokens', label: 'tokenBudget', testID: 'contextSheet.goalBudgetOptions' },
  { limit: 'noProgressLimit', label: 'noProgressLimit', testID: 'contextSheet.goalNoProgressOptions' },
] as const

/** Gives the agent something to work towards over many turns. */
export function ContextSheetGoalCreateForm(props: CreateFormProps) {
  const { busy, disabled = false, disabledHint, error, initial, onSetGoal } = props
  const { t } = useTranslation()
  const text = (key: string) => t(`interaction.contextSheet.${key}`)
  const [objective, setObjective] = useState(initial?.objective ?? '')
  const [limits, setLimits] = useState(initial?.limits ?? DEFAULT_GOAL_LIMITS)
  // Tells chosen limits from the defaults that are merely displayed. Until it is true the request
  // leaves `limits` out altogether, although the form already shows DEFAULT_GOAL_LIMITS.
  const [touched, setTouched] = useState(initial?.limits !== undefined)
  const [expanded, setExpanded] = useState(false)
  const start = () => {
    const trimmed = objective.trim()
    // Checks the same conditions as the button, so a press that still gets through sends nothing.
    if (trimmed && !busy && !disabled) onSetGoal({ objective: trimmed, ...(touched && { limits }) })
  }
  return (
    <View style={{ gap: spacing.md, paddingTop: spacing.lg }} testID={props.testID}>
      <ContextSheetTextField
        multiline
        accessibilityLabel={text('goalObjectiveAccessibility')}
        placeholder={text('goalPlaceholder')}
        value={objective}
        onChange={setObjective}
        disabled={busy}
        testID="contextSheet.goalObjectiveInput"
      />
      <View>
        <ContextSheetRow
          label={text('advancedSettings')}
          trailing={<Chevron direction={expanded ? 'down' : 'right'} />}
          onPress={() => setExpanded(!expanded)}
          testID="contextSheet.goalAdvancedToggle"
        />
        {expanded ? (
          <ContextSheetGroup footer={text('limitsHint')}>
            {ROWS.map(({ limit, label, testID }) => (
              <LimitRow
                key={limit}
                label={text(label)}
                unlimited={text('unlimited')}
                presets={GOAL_LIMIT_PRESETS[limit]}
                value={limits[limit]}
                disabled={busy}
                onChange={(value) => {
                  // The other limits go along with the changed one: choosing 20 turns on an
                  // untouched form sends maxTurns 20, budgetTokens null and noProgressLimit 3.
                  setLimits({ ...limits, [limit]: value })
                  setTouched(true)
                }}
                testID={testID}
              />
            ))}
          </ContextSheetGroup>
        ) : null}
      </View>
      {error ? <ContextSheetError text={error} /> : null}
      {!error && disabled && disabledHint ? (
        <ContextSheetNote text={disabledHint} testID="contextSheet.goalDisabledHint" />
      ) : null}
      <ContextSheetFooterButton
        label={text('startGoal')}
        busy={busy}
        disabled={busy || disabled || !objective.trim()}
        onPress={start}
        testID="contextSheet.goalStartButton"
      />
    </View>
  )
}

interface LimitRowProps {
  label: string
  unlimited: string
  presets: readonly number[]
  value: number | null
  disabled: boolean
  onChange: (value: number | null) => void
  testID: string
}

/**
 * Option ids are strings, so null needs a word of its own; it cannot collide with a number turned
 * into text.
 */
const UNLIMITED = 'unlimited'

function LimitRow({ label, unlimited, presets, value, disabled, onChange, testID }: LimitRowProps) {
  // A value outside the presets needs an option as well, or the select would have none that
  // matches it. With presets 10, 20, 50 and 100, a value of 7 gives 7, 10, 20, 50, 100. Null is
  // covered by the unlimited option that follows.
  const numbers = value === null || presets.includes(value) ? presets : [value, ...presets]
  const options = [
    ...numbers.map((number) => ({ id: String(number), label: `${label}: ${formatTokenPreset(number)}` })),
    { id: UNLIMITED, label: `${label}: ${unlimited}` },
  ]
  return (
    <ContextSheetSelectRow
      label={label}
      options={options}
      value={value === null ? UNLIMITED : String(value)}
      onChange={(id) => onChange(id === UNLIMITED ? null : Number(id))}
      disabled={disabled}
      testID={`${testID}.trigger`}
    />
  )
}
