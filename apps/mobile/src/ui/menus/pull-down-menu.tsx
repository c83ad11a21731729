/*
 * Wraps a control so that pressing it opens a list of choices anchored to it. When disabled or
 * without a usable choice, the control comes back without a menu; otherwise a press measures its
 * place in the window, and that rectangle both opens the menu and positions it. The open menu
 * first lays out its list unseen, uses the measured size to pick a side and a position, and then
 * appears. Choosing a submenu replaces the list in the same panel, while a final choice reports
 * its id to the owner.
 */
import { cloneElement, isValidElement, type ReactElement, type ReactNode, useRef, useState } from 'react'
import { type Insets, Pressable, ScrollView, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native'
import Animated from 'react-native-reanimated'
import { useTranslation } from '@/i18n/use-translation'
import { Modal } from '@/platform/views/modal'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, motionDuration, radius, spacing, textStyles } from '@/theme/tokens'
import { touchSlop } from '../buttons/interaction-styles'
import { MenuTriggerFace, Touchable } from '../buttons/touchable'
import { useMotionDuration } from '../motion/motion'
import { Text } from '../text/text'
import type { ViewRef } from '../view-ref'
import { useAdaptiveWindow } from '../window/adaptive-window'
import { controlRegion, type WindowRect } from '../window/window-geometry'
import { CheckedMenuItem } from './checked-menu-item'
import { type MenuSide, menuSide, placeMenu } from './menu-placement'
import { hasActionablePullDownChoice, openMenuLevel, type PullDownMenuAction } from './pull-down-menu-action'

interface PullDownMenuProps {
  actions: PullDownMenuAction[]
  /**
   * Receives the id alone, not the submenus that led to it, so choices at different levels need
   * different ids if the owner is to tell them apart.
   */
  onAction: (id: string) => void
  /** The control that opens the menu. It needs no press handler of its own. */
  children: ReactNode
  accessibilityLabel?: string
  /** Opens on a long press; a short one calls `onPress`. */
  longPress?: boolean
  /**
   * Has an effect only together with `longPress`; without that, a short press opens the menu and
   * this is not called.
   */
  onPress?: () => void
  style?: StyleProp<ViewStyle>
  testID?: string
}

export const usesNativePullDownMenu = () => true

/** A trigger with its menu, or the bare trigger when there is nothing to choose. */
export function NativePullDownMenu({ disabled = false, ...props }: PullDownMenuProps & { disabled?: boolean }) {
  // Text or a list of children is no element: it has no `disabled` to read and can't be cloned, so
  // it is handed back as it came.
  const trigger = isValidElement(props.children) ? (props.children as ReactElement<{ disabled?: boolean }>) : null
  // Checked before the actions, so a disabled control is returned untouched, with no touchable
  // around it.
  if (disabled || trigger?.props.disabled === true) return props.children
  if (hasActionablePullDownChoice(props.actions)) return <AnchoredPullDownMenu {...props} />
  // Nothing can be chosen, so the control itself is told to be disabled; this shows as far as the
  // child reads that prop.
  return trigger ? cloneElement(trigger, { disabled: true }) : props.children
}

/**
 * Holds the trigger and whether its menu is open. `OpenMenu` is mounted anew for each opening, so
 * its measured size and its path through the submenus start over every time.
 */
export function AnchoredPullDownMenu(props: PullDownMenuProps) {
  const trigger = useRef<ViewRef>(null)
  // Serves as the open flag too: null means closed, a rectangle means open at that place.
  const [anchor, setAnchor] = useState<WindowRect | null>(null)
  const [slop, setSlop] = useState<Insets>()
  // The rectangle arrives in a callback, so the menu opens a moment after the press. It is not
  // measured again while the menu is open.
  const open = () => trigger.current?.measureInWindow((x, y, width, height) => setAnchor({ x, y, width, height }))
  // The child sits in a view that takes no touches, so that a press reaches the `Touchable` around
  // it and not a handler of the child.
  return (
    <>
      <Touchable
        ref={trigger}
        accessibilityLabel={props.accessibilityLabel}
        accessibilityState={{ expanded: anchor !== null }}
        hitSlop={slop}
        onLayout={({ nativeEvent: { layout } }) => setSlop(touchSlop(layout.height, layout.width))}
        onPress={props.longPress ? props.onPress : open}
        onLongPress={props.longPress ? open : undefined}
        testID={props.testID}
        style={props.style}
      >
        <MenuTriggerFace value>
          <View pointerEvents="none">{props.children}</View>
        </MenuTriggerFace>
      </Touchable>
      {anchor ? (
        <OpenMenu
          label={props.accessibilityLabel}
          actions={props.actions}
          anchor={anchor}
          onAction={props.onAction}
          onClose={() => setAnchor(null)}
        />
      ) : null}
    </>
  )
}

interface OpenMenuProps {
  label?: string
  actions: PullDownMenuAction[]
  anchor: WindowRect
  onAction: (id: string) => void
  onClose: () => void
}

/**
 * Renders twice before it settles: the first pass has no size yet and is transparent, and its
 * layout event supplies the size from which the second pass gets its position.
 */
function OpenMenu({ label, actions, anchor, onAction, onClose }: OpenMenuProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Read again on each render, so the placement follows the present region, while the anchor stays
  // as it was on opening.
  const region = controlRegion(useAdaptiveWindow())
  const transitionDuration = useMotionDuration(motionDuration.fast)
  // The side is chosen for the first list and kept, so that a shorter submenu does not jump across the trigger.
  const [measured, setMeasured] = useState<{ width: number; height: number; side: MenuSide } | null>(null)
  // Ids of the opened submenus, outermost first; empty at the top level. Going back drops the last
  // one.
  const [path, setPath] = useState<string[]>([])

  const choose = (action: PullDownMenuAction) => {
    // A submenu only lengthens the path; `onAction` is not called for it. An empty list falls
    // through and counts as a final choice.
    if (action.subactions?.length) return setPath([...path, action.id])
    // Closing is requested before the owner hears of the choice, so a handler that opens something
    // else does so with this menu already on its way out. With `keepPresented` the menu stays at
    // its present level.
    if (!action.keepPresented) onClose()
    onAction(action.id)
  }
  const item = (action: PullDownMenuAction) => (
    <CheckedMenuItem key={action.id} action={action} onPress={() => choose(action)} testID={`menu.${action.id}`} />
  )
  return (
    <Modal
      accessibilityLabel={label ?? t('shared.menu')}
      transparent
      statusBarTranslucent
      navigationBarTranslucent
      animationType="none"
      onRequestClose={onClose}
    >
      <Animated.View
        accessibilityRole="menu"
        onLayout={({ nativeEvent: { layout } }) => {
          // Layout is reported again when a submenu changes the size or `maxHeight` trims the
          // menu. For a trigger 44 high at y 300 in a region from 40 to 760, a list of 900 goes
          // below and is cut to 404; that second report is stored with the same side. A report of
          // an unchanged size stops here and causes no further render.
          if (measured?.width === layout.width && measured.height === layout.height) return
          const side = measured?.side ?? menuSide(anchor, layout.height, region)
          setMeasured({ width: layout.width, height: layout.height, side })
        }}
        style={[
          styles.menu,
          { transitionProperty: 'opacity', transitionDuration },
          measured ? placeMenu(anchor, measured, region, measured.side) : styles.measuring,
        ]}
      >
        <ScrollView>
          {path.length > 0 ? (
            <CheckedMenuItem
              action={{ id: '', title: `‹ ${t('shared.back')}` }}
              onPress={() => setPath(path.slice(0, -1))}
            />
          ) : null}
          {openMenuLevel(actions, path).map((action) =>
            action.displayInline && action.subactions?.length ? (
              <View key={action.id}>
                <Text style={styles.section}>{action.title}</Text>
                {action.subactions.map(item)}
              </View>
            ) : (
              item(action)
            ),
          )}
        </ScrollView>
      </Animated.View>
      {/* Below the menu, yet after it: a keyboard or screen reader begins with the first choice. */}
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={t('shared.closePanel')}
        onPress={onClose}
        style={StyleSheet.absoluteFill}
      />
    </Modal>
  )
}

/**
 * `zIndex` lifts the menu over the closing layer, which comes later in the tree and fills the
 * screen; without it that layer would cover the choices and take their taps. `measuring` hides the
 * menu but still lets it be laid out, which `display: 'none'` would prevent.
 */
const createStyles = (colors: Palette) =>
  ({
    menu: {
      position: 'absolute',
      zIndex: 1,
      overflow: 'hidden',
      paddingVertical: spacing.xs,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    measuring: { opacity: 0 },
    section: {
      ...textStyles.footnote,
      fontWeight: fontWeight.semibold,
      color: colors.textTertiary,
      paddingHorizontal: spacing.lg,
      paddingTop: spacing.md,
    },
  }) as const
