/*
 * Shows a setting as a row with its present choice, and its options in a menu anchored to that
 * row. The owner holds the value; a pick only calls `onChange`.
 */
import { AnchoredPullDownMenu } from '@/ui/menus/pull-down-menu'
import { ChoicePickerRow } from '@/ui/settings-rows/settings-rows'

interface ChoiceRowProps<Id extends string> {
  label: string
  options: readonly { id: Id; label: string }[]
  value: Id
  onChange(id: Id): void
  testID: string
}

/** Shows the present choice and opens the others as a menu. */
export function SettingsChoiceRow<Id extends string>({ label, options, value, onChange, testID }: ChoiceRowProps<Id>) {
  // Empty when the value is not among the options.
  const chosen = options.find(({ id }) => id === value)?.label ?? ''
  return (
    <AnchoredPullDownMenu
      accessibilityLabel={`${label}: ${chosen}`}
      actions={options.map((option) => ({
        id: option.id,
        title: option.label,
        state: option.id === value ? 'on' : 'off',
      }))}
      onAction={(id) => {
        // Looking the id up among the options gives it back as an `Id`, and an id that isn't
        // offered changes nothing.
        const option = options.find((candidate) => candidate.id === id)
        if (option) onChange(option.id)
      }}
      testID={testID}
    >
      <ChoicePickerRow label={label} value={chosen} expanded={false} onPress={() => undefined} />
    </AnchoredPullDownMenu>
  )
}
