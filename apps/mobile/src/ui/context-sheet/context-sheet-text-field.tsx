/*
 * Draws a text input for a context sheet, alone or in one box with a toolbar beneath it. The input
 * reports focus into local state, and whichever element carries the frame shows it: the input
 * itself when alone, the surrounding box when there is a toolbar. The toolbar row holds an
 * optional menu on the left and an action on the right, and is exported so that it can stand
 * without a field. Its action can wait for the sheet to close by way of the dismiss context.
 */
import { type ReactNode, useContext, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, radius, spacing, textStyles } from '@/theme/tokens'
import { Chevron } from '../buttons/chevron'
import { mobileInteractionStyles } from '../buttons/interaction-styles'
import { Touchable } from '../buttons/touchable'
import { MOBILE_COMPOSER_CONTROL_SIZE } from '../keyboard/composer-metrics'
import { AnchoredPullDownMenu } from '../menus/pull-down-menu'
import { Text } from '../text/text'
import { TextInput } from '../text/text-input'
import { ContextSheetDismissContext } from './dismiss-context'

interface ToolbarRowProps {
  menu?: {
    icon: ReactNode
    options: { id: string; label: string }[]
    /**
     * The id of the option marked as on; without a match none is marked.
     */
    value?: string
    onChange: (id: string) => void
    accessibilityLabel: string
    testID?: string
  }
  action: {
    label: string
    onPress: () => void
    accessibilityLabel?: string
    testID?: string
    /**
     * Hands `onPress` to the sheet, which runs it after closing; otherwise it runs during the
     * press.
     */
    dismissBeforePress?: boolean
  }
  /**
   * Inside a text field, leaving this out takes over the field's own state, while an explicit
   * false keeps the toolbar usable under a disabled field.
   */
  disabled?: boolean
}

interface TextFieldProps {
  value: string
  onChange: (text: string) => void
  placeholder?: string
  accessibilityLabel?: string
  multiline?: boolean
  /** Of a field for long texts. */
  minHeight?: number
  disabled?: boolean
  maxLength?: number
  autoFocus?: boolean
  testID?: string
  toolbar?: ToolbarRowProps
}

/**
 * The text is controlled: the field keeps only its focus, and what is typed shows up for good once
 * the caller passes it back as `value`.
 */
export function ContextSheetTextField(props: TextFieldProps) {
  const { disabled = false, multiline = false, toolbar } = props
  const [focused, setFocused] = useState(false)
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // Later styles override earlier ones, so their order matters. A multiline field with a
  // `minHeight` of 200 goes from 44 to 96 to 200. The multiline frame must follow the pill frame
  // to replace its radius, and the focus colour must follow both to replace the border colour.
  // With a toolbar all frame styles are left off, as the box draws them.
  const input = (
    <TextInput
      value={props.value}
      onChangeText={props.onChange}
      placeholder={props.placeholder}
      placeholderTextColor={colors.textTertiary}
      accessibilityLabel={props.accessibilityLabel}
      maxLength={props.maxLength}
      autoFocus={props.autoFocus}
      multiline={multiline}
      editable={!disabled}
      onFocus={() => setFocused(true)}
      onBlur={() => setFocused(false)}
      testID={props.testID}
      style={[
        styles.input,
        multiline && styles.multiline,
        props.minHeight ? { minHeight: props.minHeight } : null,
        toolbar ? null : styles.framed,
        !toolbar && multiline && styles.framedMultiline,
        !toolbar && focused && styles.focused,
      ]}
    />
  )
  // Without a toolbar the input carries its own frame and needs no box.
  if (!toolbar) return input
  return (
    <View style={[styles.box, focused && styles.focused]}>
      {input}
      <ContextSheetToolbarRow {...toolbar} disabled={toolbar.disabled ?? disabled} />
    </View>
  )
}

/**
 * The flexible space between the two sides keeps the action at the right edge, even without a
 * menu.
 */
export function ContextSheetToolbarRow({ menu, action, disabled = false }: ToolbarRowProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const closeThen = useContext(ContextSheetDismissContext)
  // Shared by both states: the trigger inside the menu, or the dimmed icon alone when disabled.
  const menuFace = menu ? (
    <View style={[styles.menuButton, disabled && mobileInteractionStyles.disabled]}>{menu.icon}</View>
  ) : null
  // When disabled, the icon is drawn without the menu around it, so it keeps its place but opens
  // nothing.
  return (
    <View style={styles.toolbar}>
      {menu && !disabled ? (
        <AnchoredPullDownMenu
          accessibilityLabel={menu.accessibilityLabel}
          testID={menu.testID}
          actions={menu.options.map(({ id, label }) => ({ id, title: label, state: id === menu.value ? 'on' : 'off' }))}
          onAction={(id) => {
            // Ignores an id that is not among the present options.
            if (menu.options.some((option) => option.id === id)) menu.onChange(id)
          }}
        >
          {menuFace}
        </AnchoredPullDownMenu>
      ) : (
        menuFace
      )}
      <View style={styles.space} />
      <Touchable
        accessibilityLabel={action.accessibilityLabel}
        disabled={disabled}
        hitSlop={8}
        onPress={() => (action.dismissBeforePress ? closeThen(action.onPress) : action.onPress())}
        testID={action.testID}
        style={styles.action}
      >
        <Text numberOfLines={1} style={styles.actionLabel}>
          {action.label}
        </Text>
        <Chevron direction="down" size={iconSize.sm} color={colors.textPrimary} />
      </Touchable>
    </View>
  )
}

/**
 * `framed` and `box` differ in radius: a pill suits one line, while the box holds two rows and
 * needs flatter corners.
 */
const createStyles = (colors: Palette) => {
  // Common surface of the menu button and the action, spread into both so that they look alike.
  const chip = {
    backgroundColor: colors.sheetActionSurface,
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: colors.sheetActionBorder,
  }
  return {
    input: {
      minHeight: 44,
      fontSize: textStyles.body.fontSize,
      color: colors.textPrimary,
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.sm + 2,
    },
    multiline: { minHeight: 96, lineHeight: textStyles.body.lineHeight, textAlignVertical: 'top' },
    framed: {
      marginVertical: spacing.sm,
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surface,
    },
    framedMultiline: { borderRadius: radius.control },
    box: {
      marginVertical: spacing.sm,
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surface,
    },
    focused: { borderColor: colors.inputCaret },
    toolbar: {
      minHeight: 44,
      flexDirection: 'row',
      alignItems: 'center',
      paddingHorizontal: spacing.sm,
      paddingBottom: spacing.sm,
    },
    space: { flex: 1 },
    menuButton: {
      ...chip,
      width: MOBILE_COMPOSER_CONTROL_SIZE,
      height: MOBILE_COMPOSER_CONTROL_SIZE,
      borderRadius: radius.pill,
      alignItems: 'center',
      justifyContent: 'center',
    },
    action: {
      ...chip,
      minHeight: MOBILE_COMPOSER_CONTROL_SIZE,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.xs,
      paddingHorizontal: spacing.md,
      borderRadius: radius.pill,
    },
    actionLabel: { ...textStyles.caption, fontWeight: fontWeight.medium, color: colors.textPrimary },
  } as const
}
