/*
 * Draws a form from the fields that a panel describes, choosing a control by the kind and, for
 * pictures, the ID of a field. It holds no values: each control reports its new value to `Field`,
 * which has `changeField` work out the whole next set, including fields that change along with it,
 * and passes that to `onChange`. The rules in `form-changes` also decide which fields and options
 * are off.
 */
import { useTranslation } from '@/i18n/use-translation'
import { withKeys } from '@/lib/with-keys'
import { resolveRemoteText } from '@/resources/remote-text'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { ContextSheetGroup, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { ContextSheetTextField } from '@/ui/context-sheet/context-sheet-text-field'
import { RowBoundary } from '@/ui/notices/row-boundary'
import type { CompanionProfileField, CompanionProfilePanel, FormValues } from '../profile/profile-data'
import { CompanionChoice } from './companion-choice'
import { CompanionPortraitPicker } from './companion-portrait-picker'
import { changeField, isFieldOff, isOptionTaken, maxLengthOf } from './form-changes'
import { PortraitTile, PortraitTiles } from './portrait-tile'

interface FormProps {
  panel: CompanionProfilePanel
  values: FormValues
  /** Receives all values after each change. */
  onChange(values: FormValues): void
  disabled: boolean
}

/** Any form that a computer describes. Whoever shows it keeps the values and decides when to save. */
export function CompanionProfileForm({ panel, ...form }: FormProps) {
  // A panel without an action has no fields and gives an empty form.
  const fields = panel.action?.fields ?? []
  // Rows share a box with their lines; a text stands below its heading.
  const groups: CompanionProfileField[][] = []
  // Gathers neighbouring rows without changing the order. For example, toggle, select, text,
  // toggle becomes [toggle, select], [text], [toggle]. Looking at the first field of the last
  // group is enough, because a group that starts with a row takes in nothing but rows.
  for (const field of fields) {
    const last = groups.at(-1)
    if (last?.[0] && isRow(last[0]) && isRow(field)) last.push(field)
    else groups.push([field])
  }
  return groups.map((group) => (
    <RowBoundary key={group[0]?.id} of={group}>
      {group[0] && isRow(group[0]) ? (
        <ContextSheetGroup>
          {group.map((field) => (
            <Field key={field.id} {...{ panel, field }} {...form} />
          ))}
        </ContextSheetGroup>
      ) : (
        group.map((field) => <Field key={field.id} {...{ panel, field }} {...form} />)
      )}
    </RowBoundary>
  ))
}

/**
 * The kinds that `Field` draws as a single line with the label beside the control. The rest bring
 * a group and heading of their own, so they must not be put inside a shared one.
 */
const isRow = ({ kind }: CompanionProfileField) => kind === 'toggle' || kind === 'select'

/**
 * Draws one field. The order of the checks matters: toggles and selects go by their kind, and only
 * what is left is looked at by its ID.
 */
function Field({ panel, field, values, onChange, disabled }: FormProps & { field: CompanionProfileField }) {
  const { language } = useTranslation()
  const { id, kind } = field
  const label = resolveRemoteText(field.label, language)
  const isOff = disabled || isFieldOff(panel.id, id, values)
  const change = (value: string | boolean) => {
    // Holds back a change even if a control lets one through while its field is off.
    if (!isOff) onChange(changeField(panel, id, value, values))
  }
  // The computer may have sent no value or one of another type; a text control then starts empty,
  // and a toggle is on only for exactly `true`.
  const value = values[id]
  const text = typeof value === 'string' ? value : ''
  const testID = `companion.field.${id}`
  if (kind === 'toggle')
    return (
      <ContextSheetRow
        label={label}
        trailing={
          <NativeSwitch
            accessibilityLabel={label}
            value={value === true}
            onValueChange={change}
            disabled={isOff}
            testID={testID}
          />
        }
      />
    )
  // An option is off if the whole field is, or if another slot of the model chain already holds
  // it.
  if (kind === 'select')
    return (
      <CompanionChoice
        label={label}
        value={text}
        options={(field.options ?? []).map((option) => ({
          value: option.value,
          label: resolveRemoteText(option.label, language),
          disabled: isOff || isOptionTaken(panel.id, id, option.value, values),
        }))}
        onChange={change}
        disabled={isOff}
        testID={testID}
      />
    )
  // Two IDs bring pictures instead of text: an avatar carried as Base64, and a portrait chosen
  // from the panel's list. Without such a list, "portrait" falls through to the text field.
  // Portrait values count from zero, so "0" is read out as number 1.
  return (
    <ContextSheetGroup label={label}>
      {id === 'avatarImageBase64' ? (
        <CompanionPortraitPicker label={label} value={text} onChange={change} disabled={disabled} />
      ) : id === 'portrait' && panel.portraits ? (
        <PortraitTiles label={label}>
          {withKeys(panel.portraits, (portrait) => portrait.value).map(({ key, item: portrait }) => (
            <PortraitTile
              key={key}
              label={`${label} ${Number(portrait.value) + 1}`}
              uri={portrait.uri}
              isChosen={text === portrait.value}
              disabled={disabled}
              onPress={() => change(portrait.value)}
            />
          ))}
        </PortraitTiles>
      ) : (
        <ContextSheetTextField
          accessibilityLabel={label}
          value={text}
          onChange={change}
          multiline={kind === 'multiline'}
          maxLength={maxLengthOf(field)}
          disabled={disabled}
          testID={testID}
        />
      )}
    </ContextSheetGroup>
  )
}
