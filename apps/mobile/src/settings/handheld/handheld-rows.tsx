/*
 * Draws the two kinds of row on the handheld page: one that toggles a setting and one that picks a
 * key. Neither keeps state; a press reports to the parent, and the row changes when new props
 * arrive.
 */
import { View } from 'react-native'
import { useTheme } from '@/theme/theme-provider'
import { ChosenMark } from '@/ui/buttons/chosen-mark'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { MenuTriggerFace, Touchable } from '@/ui/buttons/touchable'
import { useSettingsRowStyles } from '@/ui/settings-rows/settings-row-styles'
import { Text } from '@/ui/text/text'

interface ToggleRowProps {
  disabled?: boolean
  label: string
  onValueChange(value: boolean): void
  testID: string
  value: boolean
}

/** The whole row is the switch: a controller's focus has no use for a target within a target. */
export function ToggleRow({ disabled = false, label, onValueChange, testID, value }: ToggleRowProps) {
  // The switch inside gets no change handler, so only the row's press calls `onValueChange`, with
  // the opposite of `value`. The row's test ID is the switch's plus `Row`, as in
  // `settings.handheld.toggleRow`.
  const { colors } = useTheme()
  const styles = useSettingsRowStyles()
  return (
    <Touchable
      accessibilityLabel={label}
      accessibilityRole="switch"
      accessibilityState={{ checked: value }}
      disabled={disabled}
      onPress={() => onValueChange(!value)}
      style={styles.switchRow}
      testID={`${testID}Row`}
    >
      <Text style={styles.rowLabel}>{label}</Text>
      <MenuTriggerFace value>
        <NativeSwitch disabled={disabled} seedColor={colors.inputCaret} testID={testID} value={value} />
      </MenuTriggerFace>
    </Touchable>
  )
}

interface KeyOptionRowProps {
  label: string
  onPress(): void
  selected: boolean
}

/**
 * Announced as a radio button, since one key is chosen among several. The label ends the test ID,
 * as in `settings.handheld.voiceKey.L2`, so labels must differ within the list.
 */
export function KeyOptionRow({ label, onPress, selected }: KeyOptionRowProps) {
  const styles = useSettingsRowStyles()
  return (
    <Touchable
      accessibilityLabel={label}
      accessibilityRole="radio"
      accessibilityState={{ checked: selected }}
      onPress={onPress}
      style={styles.row}
      testID={`settings.handheld.voiceKey.${label}`}
    >
      <View style={styles.rowLine}>
        <Text style={styles.rowLabel}>{label}</Text>
        {selected ? <ChosenMark /> : null}
      </View>
    </Touchable>
  )
}
