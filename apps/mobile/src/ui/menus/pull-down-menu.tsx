import { cloneElement, isValidElement, type ReactElement, type ReactNode, useRef, useState } from 'react'
import { Modal, Pressable, ScrollView, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native'
import Animated, { FadeIn } from 'react-native-reanimated'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, motionDuration, radius, spacing, textStyles } from '@/theme/tokens'
import { mobileInteractionStyles } from '../interaction-styles'
import { useMotionDuration } from '../motion'
import { Text } from '../text'
import type { ViewRef } from '../view-ref'
import { useAdaptiveWindow } from '../window/adaptive-window'
import { controlRegion, type WindowRect } from '../window/window-geometry'
import { CheckedMenuItem } from './checked-menu-item'
import { placeMenu } from './menu-placement'
import { hasActionablePullDownChoice, type PullDownMenuAction } from './pull-down-menu-action'

interface PullDownMenuProps {
  actions: PullDownMenuAction[]
  onAction: (id: string) => void
  /** The control that opens the menu. It needs no press handler of its own. */
  children: ReactNode
  accessibilityLabel?: string
  /** Opens on a long press; a short one calls `onPress`. */
  longPress?: boolean
  onPress?: () => void
  style?: StyleProp<ViewStyle>
  testID?: string
}

export const usesNativePullDownMenu = () => true

/** A trigger with its menu, or the bare trigger when there is nothing to choose. */
export function NativePullDownMenu({ disabled = false, ...props }: PullDownMenuProps & { disabled?: boolean }) {
  const trigger = isValidElement(props.children) ? (props.children as ReactElement<{ disabled?: boolean }>) : null
  if (disabled || trigger?.props.disabled === true) return props.children
  if (hasActionablePullDownChoice(props.actions)) return <AnchoredPullDownMenu {...props} />
  return trigger ? cloneElement(trigger, { disabled: true }) : props.children
}

export function AnchoredPullDownMenu(props: PullDownMenuProps) {
  const trigger = useRef<ViewRef>(null)
  const [anchor, setAnchor] = useState<WindowRect | null>(null)
  const open = () => trigger.current?.measureInWindow((x, y, width, height) => setAnchor({ x, y, width, height }))
  return (
    <>
      <Pressable
        ref={trigger}
        accessibilityRole="button"
        accessibilityLabel={props.accessibilityLabel}
        accessibilityState={{ expanded: anchor !== null }}
        onPress={props.longPress ? props.onPress : open}
        onLongPress={props.longPress ? open : undefined}
        testID={props.testID}
        style={({ pressed }) => [props.style, pressed && mobileInteractionStyles.pressed]}
      >
        <View pointerEvents="none">{props.children}</View>
      </Pressable>
      {anchor ? (
        <OpenMenu actions={props.actions} anchor={anchor} onAction={props.onAction} onClose={() => setAnchor(null)} />
      ) : null}
    </>
  )
}

interface OpenMenuProps {
  actions: PullDownMenuAction[]
  anchor: WindowRect
  onAction: (id: string) => void
  onClose: () => void
}

function OpenMenu({ actions, anchor, onAction, onClose }: OpenMenuProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const region = controlRegion(useAdaptiveWindow())
  const duration = useMotionDuration(motionDuration.fast)
  const [size, setSize] = useState<{ width: number; height: number } | null>(null)
  const [path, setPath] = useState<string[]>([])

  let level = actions
  for (const id of path) level = level.find((action) => action.id === id)?.subactions ?? []
  const choose = (action: PullDownMenuAction) => {
    if (action.subactions?.length) return setPath([...path, action.id])
    if (!action.keepPresented) onClose()
    onAction(action.id)
  }
  const place = size && placeMenu(anchor, size, region)
  return (
    <Modal transparent statusBarTranslucent navigationBarTranslucent animationType="none" onRequestClose={onClose}>
      <Pressable accessibilityLabel={t('shared.closePanel')} onPress={onClose} style={StyleSheet.absoluteFill} />
      <Animated.View
        entering={duration && place ? FadeIn.duration(duration) : undefined}
        accessibilityRole="menu"
        onLayout={({ nativeEvent: { layout } }) => {
          if (!size) setSize({ width: layout.width, height: layout.height })
        }}
        style={[styles.menu, place ?? styles.measuring]}
      >
        <ScrollView>
          {path.length > 0 ? (
            <CheckedMenuItem
              action={{ id: '', title: `‹ ${t('shared.back')}` }}
              onPress={() => setPath(path.slice(0, -1))}
            />
          ) : null}
          {level.map((action) =>
            action.displayInline && action.subactions?.length ? (
              <View key={action.id}>
                <Text style={styles.section}>{action.title}</Text>
                {action.subactions.map((entry) => (
                  <CheckedMenuItem
                    key={entry.id}
                    action={entry}
                    onPress={() => choose(entry)}
                    testID={`menu.${entry.id}`}
                  />
                ))}
              </View>
            ) : (
              <CheckedMenuItem
                key={action.id}
                action={action}
                onPress={() => choose(action)}
                testID={`menu.${action.id}`}
              />
            ),
          )}
        </ScrollView>
      </Animated.View>
    </Modal>
  )
}

const createStyles = (colors: Palette) =>
  ({
    menu: {
      position: 'absolute',
      overflow: 'hidden',
      borderRadius: radius.container,
      borderWidth: 1,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
      boxShadow: '0 8px 24px rgba(0,0,0,0.16)',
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
