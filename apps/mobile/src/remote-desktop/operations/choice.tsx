/*
 * Wraps a settings row in a pull-down menu, with the chosen option marked as on. The row's own
 * press handler does nothing; a choice arrives through the menu's `onAction`.
 */
import { AnchoredPullDownMenu } from '@/ui/menus/pull-down-menu'
import { ChoicePickerRow } from '@/ui/settings-rows/settings-rows'

interface ChoiceProps<Id extends string> {
  label: string
  value: Id
  options: { id: Id; label: string }[]
  onChange: (id: Id) => void
  testID: string
}

/** Shows the present choice and opens the others as a menu. */
export function Choice<Id extends string>({ label, value, options, onChange, testID }: ChoiceProps<Id>) {
  const chosen = options.find(({ id }) => id === value)?.label ?? ''
  return (
    <AnchoredPullDownMenu
      accessibilityLabel={`${label}: ${chosen}`}
      actions={options.map(({ id, label: title }) => ({ id, title, state: id === value ? 'on' : 'off' }))}
      onAction={(id) => {
        // Looking the id up again gives it back its narrow type `Id` and drops one that is not
        // among the options.
        const option = options.find((candidate) => candidate.id === id)
        if (option) onChange(option.id)
      }}
      testID={testID}
    >
      <ChoicePickerRow label={label} value={chosen} expanded={false} onPress={() => undefined} />
    </AnchoredPullDownMenu>
  )
}
