/*
 * Draws the tool buttons as a bar or, in landscape, as a rail. RemoteDesktopToolbar first turns
 * its props into one list of entries and then draws them all in the same way. It keeps no state:
 * presses go to the handlers it was given, and what is selected comes back as props.
 */
import { Keyboard, type LucideIcon, SlidersHorizontal } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import {
  AllWindowsIcon,
  OmarchyMenuIcon,
  ShowDesktopIcon,
  WorkspaceLeftIcon,
  WorkspaceRightIcon,
} from '../keyboard/glyphs'

interface ToolbarProps {
  /** A rail at the right edge instead of a bar below. */
  landscape: boolean
  /** A single window: what concerns the whole desktop is left out. */
  windowOnly: boolean
  /**
   * When false, all buttons are disabled except the one for operations, which must stay within
   * reach without control.
   */
  canControl: boolean
  /** What is open. */
  keyboard: boolean
  operations: boolean
  onWindows: () => void
  onDesktop: () => void
  /** On desktops with several work spaces these take the place of the two before. */
  onWorkspaceLeft?: () => void
  /**
   * Decides its place apart from onWorkspaceLeft, so pass both or neither; with only one, a
   * workspace button would stand beside a windows or desktop button.
   */
  onWorkspaceRight?: () => void
  /**
   * Adds a button and replaces none; without it the place is left out.
   */
  onOmarchyMenu?: () => void
  onKeyboard: () => void
  onOperations: () => void
}
interface Entry {
  /**
   * Serves as React key, as the end of the label's translation key and as the end of the testID,
   * so a new entry needs a text under the same name.
   */
  key: string
  Icon: LucideIcon
  press: () => void
  /**
   * Left undefined for entries that open nothing on the phone to be marked.
   */
  selected?: boolean
  disabled: boolean
}

/**
 * Shared by the rail and its buttons, so that each button fills the rail's width.
 */
const RAIL_WIDTH = 64

export function RemoteDesktopToolbar(props: ToolbarProps) {
  const { landscape, canControl, windowOnly, onWorkspaceLeft, onWorkspaceRight, onOmarchyMenu } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const disabled = !canControl
  const desktop: Entry[] = [
    onWorkspaceLeft
      ? { key: 'workspaceLeft', Icon: WorkspaceLeftIcon, press: onWorkspaceLeft, disabled }
      : { key: 'allWindows', Icon: AllWindowsIcon, press: props.onWindows, disabled },
    onWorkspaceRight
      ? { key: 'workspaceRight', Icon: WorkspaceRightIcon, press: onWorkspaceRight, disabled }
      : { key: 'showDesktop', Icon: ShowDesktopIcon, press: props.onDesktop, disabled },
    ...(onOmarchyMenu ? [{ key: 'omarchyMenu', Icon: OmarchyMenuIcon, press: onOmarchyMenu, disabled }] : []),
  ]
  // A single window leaves two entries, keyboard and operations. A whole desktop has four, or five
  // with the menu.
  const entries: Entry[] = [
    ...(windowOnly ? [] : desktop),
    { key: 'keyboard', Icon: Keyboard, press: props.onKeyboard, selected: props.keyboard, disabled },
    {
      ...{ key: 'operations', Icon: SlidersHorizontal, press: props.onOperations },
      ...{ selected: props.operations, disabled: false },
    },
  ]
  // The rail runs the other way round: allWindows, showDesktop, keyboard, operations in the bar
  // becomes operations at the top and allWindows at the bottom. toReversed gives a new array and
  // leaves entries as it is.
  return (
    <View style={landscape ? styles.rail : styles.bar} testID="remoteDesktop.toolbar">
      {(landscape ? entries.toReversed() : entries).map(({ key, Icon, press, selected, disabled: isOff }) => (
        <Touchable
          key={key}
          accessibilityLabel={t(`remoteDesktop.${key}`)}
          accessibilityState={{ selected }}
          disabled={isOff}
          disabledStyle={styles.disabled}
          onPress={press}
          style={[styles.button, landscape && styles.railButton, selected && styles.selected]}
          testID={`remoteDesktop.${key}`}
        >
          <Icon size={iconSize.action} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
          <Text numberOfLines={2} style={styles.label}>
            {t(`remoteDesktop.${key}`)}
          </Text>
        </Touchable>
      ))}
    </View>
  )
}

/**
 * In the bar, flex 1 shares the width evenly: four buttons on 360 get 90 each, five get 72. In the
 * rail, flex 0 keeps each at its own height, and space-evenly spreads them.
 */
const createStyles = (colors: Palette) =>
  ({
    bar: { flexDirection: 'row', backgroundColor: colors.surface },
    rail: { width: RAIL_WIDTH, justifyContent: 'space-evenly', backgroundColor: colors.surface },
    button: { flex: 1, minWidth: 44, minHeight: 64, alignItems: 'center', justifyContent: 'center', gap: 2 },
    railButton: { flex: 0, width: RAIL_WIDTH },
    selected: { backgroundColor: colors.surfaceChip },
    disabled: { opacity: 0.4 },
    label: { ...textStyles.caption, lineHeight: 16, textAlign: 'center', color: colors.textPrimary },
  }) as const
