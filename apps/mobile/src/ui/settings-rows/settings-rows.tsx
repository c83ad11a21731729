/*
 * Provides the kinds of row that go into a settings group: one to read, one to press, one that
 * opens a choice and one with a switch. They take their look from the shared row styles and hold
 * no state, so values come from the parent and changes go back through its callbacks. The two
 * pressable rows share the same label and value pair.
 */
import type { ReactNode } from 'react'
import { type AccessibilityRole, View } from 'react-native'
import { useTheme } from '@/theme/theme-provider'
import { Chevron } from '../buttons/chevron'
import { ChosenMark } from '../buttons/chosen-mark'
import { NativeSwitch } from '../buttons/native-switch'
import { Touchable } from '../buttons/touchable'
import { Text } from '../text/text'
import { useSettingsRowStyles } from './settings-row-styles'

/**
 * Returns a fragment, so both texts become direct children of the caller's line and share its
 * width. An empty value is left out like a missing one, and only the label takes the destructive
 * colour.
 */
function LabelAndValue({ label, value, destructive }: { label: string; value?: string; destructive?: boolean }) {
  const { colors } = useTheme()
  const styles = useSettingsRowStyles()
  return (
    <>
      <Text style={[styles.rowLabel, destructive && { color: colors.destructive }]}>{label}</Text>
      {value ? (
        <Text numberOfLines={1} style={styles.rowValue}>
          {value}
        </Text>
      ) : null}
    </>
  )
}

/** Stands there to be read, such as a number to pass on: what does not fit beside its label goes on below. */
export function InfoRow({ label, value, testID }: { label: string; value: string; testID?: string }) {
  const styles = useSettingsRowStyles()
  return (
    <View style={styles.row} testID={testID}>
      <View style={styles.rowLine}>
        <Text style={styles.infoLabel}>{label}</Text>
        <Text numberOfLines={3} style={styles.infoValue}>
          {value}
        </Text>
      </View>
    </View>
  )
}

interface ActionInfoRowProps {
  label: string
  value?: string
  /**
   * Comes before the label and switches the row to the media style.
   */
  lead?: ReactNode
  onPress: () => void
  /**
   * A disabled row borrows the pressed look.
   */
  disabled?: boolean
  destructive?: boolean
  /**
   * Shown by default only when chosen is undefined; a value given here overrides that.
   */
  chevron?: boolean
  /** Of a row among others to choose from: whether it is the present choice. */
  chosen?: boolean
  /** Of a row that shows and hides others. */
  expanded?: boolean
  accessibilityLabel?: string
  accessibilityRole?: AccessibilityRole
  testID?: string
}

export function ActionInfoRow(props: ActionInfoRowProps) {
  // The default for chevron reads chosen, which must therefore be destructured before it. With
  // chosen false the row has neither arrow nor mark, which keeps the unselected options of a list
  // plain.
  const { disabled = false, chosen, chevron = chosen === undefined, lead } = props
  const styles = useSettingsRowStyles()
  return (
    <Touchable
      accessibilityRole={props.accessibilityRole}
      accessibilityLabel={props.accessibilityLabel}
      accessibilityState={{ expanded: props.expanded, selected: chosen }}
      disabled={disabled}
      onPress={props.onPress}
      testID={props.testID}
      disabledStyle={styles.pressed}
      style={lead ? styles.mediaRow : styles.row}
    >
      <View style={styles.rowLine}>
        {lead}
        <LabelAndValue label={props.label} value={props.value} destructive={props.destructive} />
        {chevron ? <Chevron direction="right" /> : null}
        {chosen ? <ChosenMark /> : null}
      </View>
    </Touchable>
  )
}

interface ChoicePickerRowProps {
  label: string
  value: string
  expanded: boolean
  onPress: () => void
  testID?: string
}

/**
 * Label and value are joined for screen readers, as in "Theme: Dark", while the open state is
 * reported separately. The arrow points down whether or not the choices are open.
 */
export function ChoicePickerRow({ label, value, expanded, onPress, testID }: ChoicePickerRowProps) {
  const styles = useSettingsRowStyles()
  return (
    <Touchable
      accessibilityLabel={`${label}: ${value}`}
      accessibilityState={{ expanded }}
      onPress={onPress}
      testID={testID}
      style={styles.row}
    >
      <View style={styles.rowLine}>
        <LabelAndValue label={label} value={value} />
        <Chevron direction="down" />
      </View>
    </Touchable>
  )
}

interface SwitchRowProps {
  label: string
  /**
   * The parent owns this value and has to pass the new one back after a change.
   */
  value: boolean
  onValueChange: (value: boolean) => void
  disabled?: boolean
  /**
   * Falls back to the visible label, since the switch is a separate element from the text beside
   * it.
   */
  accessibilityLabel?: string
  /**
   * Goes to the switch itself, while testID marks the whole row.
   */
  switchTestID?: string
  testID?: string
}

/**
 * Only the switch reacts to touch; the row around it is a plain view.
 */
export function SettingsSwitchRow(props: SwitchRowProps) {
  const { colors } = useTheme()
  const styles = useSettingsRowStyles()
  return (
    <View style={styles.switchRow} testID={props.testID}>
      <Text style={styles.rowLabel}>{props.label}</Text>
      <NativeSwitch
        value={props.value}
        onValueChange={props.onValueChange}
        disabled={props.disabled}
        accessibilityLabel={props.accessibilityLabel ?? props.label}
        seedColor={colors.inputCaret}
        testID={props.switchTestID}
      />
    </View>
  )
}
