/*
 * Draws the controls of a step in their given order, notes between fields, and leads the user
 * through them by the return key. Text isn't kept here: each change goes to `onChange` and comes
 * back through `draft`. What is kept is a map of the mounted inputs, filled by their refs, so that
 * one field can hand the focus to the next. From the last field the return key submits the step.
 */
import { type ComponentRef, useRef } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { ActionPill } from '@/ui/buttons/choice-buttons'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import { usePluginFormStyles } from '../plugin-form-styles'
import {
  type InputHandoffSnapshot,
  type InputHandoffTextControl,
  inputHandoffFieldLabel,
  inputHandoffTextFields,
  nativeTextInputProps,
} from './snapshot'

interface InputHandoffStepFieldsProps {
  snapshot: InputHandoffSnapshot
  /**
   * A field without an entry is shown empty. That holds for a `filled` one too, where a hint below
   * tells that the computer has a value.
   */
  draft: Readonly<Record<string, string>>
  disabled: boolean
  onChange: (id: string, text: string) => void
  onSubmit: () => void
}

/** The fields of one step, with what the computer says between them. */
export function InputHandoffStepFields({ snapshot, draft, disabled, onChange, onSubmit }: InputHandoffStepFieldsProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = usePluginFormStyles()
  // Mounted inputs by control id. A ref is enough, as the map is read when a key is pressed and
  // doesn't affect what is drawn.
  const inputs = useRef(new Map<string, ComponentRef<typeof TextInput>>())
  const fields = inputHandoffTextFields(snapshot)
  // Moves on from a field when its return key is pressed. With fields user and pass, user focuses
  // pass, and pass has no next one and submits.
  const goOnFrom = (control: InputHandoffTextControl) => {
    // Searches the text fields alone, so a note between two fields is skipped. After the last one
    // the index is past the end and gives undefined.
    const next = fields[fields.indexOf(control) + 1]
    if (next) inputs.current.get(next.id)?.focus()
    else if (!disabled) onSubmit()
  }
  return snapshot.controls.map((control) => {
    if (control.kind === 'note')
      return (
        <Text key={control.id} style={styles.error}>
          {control.text}
        </Text>
      )
    const label = inputHandoffFieldLabel(control, t)
    // Compared by identity, which works because the list of fields holds the same objects as
    // `controls`. The last field closes the keyboard on return; the others keep it open, so it
    // doesn't flicker as the focus moves.
    const isLast = control === fields.at(-1)
    return (
      <View key={control.id} style={{ gap: spacing.xs }}>
        <Text style={styles.hint}>{label}</Text>
        <TextInput
          {...nativeTextInputProps(control.contentType)}
          ref={(input: ComponentRef<typeof TextInput> | null) => {
            // Called with null on unmount; deleting the entry then keeps the map from holding an
            // input that is gone.
            if (input) inputs.current.set(control.id, input)
            else inputs.current.delete(control.id)
          }}
          accessibilityLabel={label}
          autoCapitalize="none"
          autoCorrect={false}
          editable={!disabled}
          multiline={control.multiline}
          onChangeText={(text) => onChange(control.id, text)}
          onSubmitEditing={() => goOnFrom(control)}
          placeholder={control.placeholder}
          placeholderTextColor={colors.textPlaceholder}
          returnKeyType={isLast ? 'go' : 'next'}
          spellCheck={false}
          style={styles.input}
          submitBehavior={isLast ? 'blurAndSubmit' : 'submit'}
          testID={`interaction.inputHandoff.field.${control.id}`}
          value={draft[control.id] ?? ''}
        />
        {control.filled ? <Text style={styles.hint}>{t('interaction.inputHandoff.filledHint')}</Text> : null}
        {control.suggestions?.length ? (
          <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm }}>
            {control.suggestions.map((suggestion) => (
              <ActionPill
                key={suggestion.id}
                disabled={disabled}
                label={suggestion.label}
                onPress={() => onChange(control.id, suggestion.label)}
              />
            ))}
          </View>
        ) : null}
      </View>
    )
  })
}
