/*
 * Offers the options of a group in sections, at a control that the caller draws. Where the native
 * pull-down menu is used and at least one option can be chosen, the sections become native
 * actions; otherwise the control opens a sheet with the same options as rows. Both ways end in
 * `select`, which lets through only options that are not disabled. In the sheet a press merely
 * notes the id and closes it, and the choice is carried out once the sheet is gone.
 */
import { type ReactElement, useRef, useState } from 'react'
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { ChosenMark } from '@/ui/buttons/chosen-mark'
import { Touchable } from '@/ui/buttons/touchable'
import { NativePullDownMenu, usesNativePullDownMenu } from '@/ui/menus/pull-down-menu'
import type { PullDownMenuAction } from '@/ui/menus/pull-down-menu-action'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import { Text } from '@/ui/text/text'

/**
 * Ids have to differ across all sections, not just within one, because onSelect is given nothing
 * but the id.
 */
export interface BotGroupMenuOption {
  id: string
  title: string
  subtitle?: string
  disabled?: boolean
  destructive?: boolean
  selected?: boolean
}
export interface BotGroupMenuSection {
  id: string
  title?: string
  options: readonly BotGroupMenuOption[]
}

/**
 * Flags are passed on only when set, so an option with just an id and a title becomes an action
 * with just those two.
 */
const toAction = ({
  id,
  title,
  subtitle,
  disabled,
  destructive,
  selected,
}: BotGroupMenuOption): PullDownMenuAction => ({
  ...{ id, title },
  ...(subtitle && { subtitle }),
  ...(disabled && { disabled: true }),
  ...(destructive && { destructive: true }),
  ...(selected && { state: 'on' }),
})

/** A titled section stands together under its title, the options of others stand for themselves. */
export const botGroupMenuActions = (sections: readonly BotGroupMenuSection[]): PullDownMenuAction[] =>
  sections.flatMap(({ id, title, options }) => {
    // Two options under the title 'Mode' in section 'a' give one action 'section:a' with two
    // subactions; without the title they give two actions at the top level. The prefix keeps a
    // section apart from an option with the same id.
    const subactions = options.map(toAction)
    return title ? [{ id: `section:${id}`, title, displayInline: true, subactions }] : subactions
  })

interface MenuProps {
  /** Of the sheet that explains why there is nothing to choose. */
  title: string
  sections: readonly BotGroupMenuSection[]
  onSelect: (id: string) => void
  accessibilityLabel?: string
  disabled?: boolean
  testID?: string
  /** Draws the control that opens the menu; without a handler the menu opens by itself. */
  children: (open?: () => void) => ReactElement
}

/** The menu of everything in a group: at its control, or a sheet while no option can be chosen. */
export function BotGroupMenu(props: MenuProps) {
  const { title, sections, onSelect, accessibilityLabel, disabled = false, testID, children } = props
  const selectable = new Set(
    sections.flatMap(({ options }) => options.filter((one) => !one.disabled).map(({ id }) => id)),
  )
  const select = (id: string) => {
    // A section's own id, or that of a disabled option, is not in the set and is ignored.
    if (selectable.has(id)) onSelect(id)
  }
  const [isOpen, setOpen] = useState(false)
  // A ref, because the id has to outlast the render that closes the sheet and changing it needs no
  // new one. Null means that nothing was chosen.
  const chosen = useRef<string | null>(null)
  // This return has to stay below the hooks: the set can become empty or filled between renders,
  // and both branches must run the same hooks.
  if (usesNativePullDownMenu() && selectable.size > 0)
    return (
      <NativePullDownMenu
        actions={botGroupMenuActions(sections)}
        onAction={select}
        {...{ accessibilityLabel, disabled, testID }}
      >
        {children()}
      </NativePullDownMenu>
    )
  return (
    <>
      {children(disabled ? undefined : () => setOpen(true))}
      <CompanionSheet
        visible={isOpen}
        title={title}
        onClose={() => {
          // Forgetting the id here makes a dismissal end without a choice when onClosed runs.
          chosen.current = null
          setOpen(false)
        }}
        onClosed={() => {
          const id = chosen.current
          // Cleared before the choice is carried out, so that a further onClosed can't repeat it.
          chosen.current = null
          if (id !== null) select(id)
        }}
        testID={testID && `${testID}.sheet`}
      >
        {sections.map((section) => (
          <MenuSection
            key={section.id}
            section={section}
            testID={testID}
            onPress={(id) => {
              // Noted before closing starts, since onClosed reads it. Waiting until then keeps
              // whatever onSelect opens from meeting a sheet that is still on screen.
              chosen.current = id
              setOpen(false)
            }}
          />
        ))}
      </CompanionSheet>
    </>
  )
}

interface SectionProps {
  section: BotGroupMenuSection
  testID: string | undefined
  onPress: (id: string) => void
}

/**
 * Disabled options are drawn as well and only refuse the press, so a sheet with nothing to choose
 * still shows what there is. Without a title the rows stand alone.
 */
function MenuSection({ section, testID, onPress }: SectionProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  return (
    <View>
      {section.title ? <Text style={styles.heading}>{section.title}</Text> : null}
      {section.options.map(({ id, title, subtitle, disabled, destructive, selected }) => (
        <Touchable
          key={id}
          accessibilityState={{ checked: selected }}
          disabled={disabled}
          onPress={() => onPress(id)}
          style={styles.row}
          testID={testID && `${testID}.option.${id}`}
        >
          <View style={{ flex: 1 }}>
            <Text numberOfLines={1} style={[styles.title, destructive && { color: colors.destructive }]}>
              {title}
            </Text>
            {subtitle ? <Text style={styles.subtitle}>{subtitle}</Text> : null}
          </View>
          {selected ? <ChosenMark /> : null}
        </Touchable>
      ))}
    </View>
  )
}

/**
 * The row's height is a minimum, so a subtitle can make it grow.
 */
const createStyles = (colors: Palette) =>
  ({
    heading: {
      ...textStyles.footnote,
      fontWeight: fontWeight.semibold,
      color: colors.textTertiary,
      paddingTop: spacing.md,
    },
    row: { minHeight: 48, flexDirection: 'row', alignItems: 'center', gap: spacing.md, paddingVertical: spacing.sm },
    title: { ...textStyles.body, color: colors.textPrimary },
    subtitle: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
