/*
 * Draws the header being carried and the line that marks its place, above the list. The drag's
 * store says what is carried and where it hovers, and a shared value moves the header up and down.
 * Everything was measured in the window, so the root's top is subtracted to place things inside
 * the overlay.
 */
import { Folder } from 'lucide-react-native'
import { StyleSheet, View } from 'react-native'
import Animated, { useAnimatedStyle } from 'react-native-reanimated'
import { useStore } from '@/lib/use-store'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { homeListStyles } from '../rows/home-list-styles'
import { type DragState, otherHeaders, type ProjectDrag } from './use-project-drag'

/** The project under the finger, and a line where it would go. */
export function ProjectDragOverlay({ drag }: { drag: ProjectDrag }) {
  const state = useStore(drag.state)
  // Nothing is mounted between drags, so `Carried` can count on a state.
  return state ? <Carried state={state} top={drag.top} /> : null
}

function Carried({ state, top }: { state: DragState; top: ProjectDrag['top'] }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const list = useThemedStyles(homeListStyles)
  // Reanimated applies this value without a React render, so following the finger costs none. A
  // render comes when the state changes.
  const follow = useAnimatedStyle(() => ({ transform: [{ translateY: top.value }] }))
  const { x, width, height, rootY, hoverIndex } = state
  const others = otherHeaders(state)
  const next = others[hoverIndex]
  const last = others.at(-1)
  // The line sits at the top of the header that would come next, or below the last one. With
  // others at 100 and 150, each 40 high, and the root at 60, index 1 gives 150 - 60 = 90 and index
  // 2 gives 190 - 60 = 130. With no other header there is no line.
  const insertY = next ? next.y : last ? last.y + last.height : null
  return (
    <View style={styles.overlay} testID="home.projectDragOverlay">
      {insertY === null ? null : (
        <View style={[styles.line, { left: x + spacing.md, width: width - 2 * spacing.md, top: insertY - rootY }]} />
      )}
      <Animated.View style={[styles.carried, { left: x + spacing.xs, width: width - spacing.sm, height }, follow]}>
        <Folder size={iconSize.glyph} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
        <Text numberOfLines={1} style={[list.projectTitle, styles.title]}>
          {state.title}
        </Text>
        <Text style={list.projectCount}>{state.count}</Text>
      </Animated.View>
    </View>
  )
}

/**
 * The overlay takes no touches, so the list below keeps getting them. The carried header is pinned
 * to the top because its shift is counted from there.
 */
const createStyles = (colors: Palette) =>
  ({
    overlay: { ...StyleSheet.absoluteFill, pointerEvents: 'none', zIndex: 2 },
    line: { position: 'absolute', height: 2, borderRadius: radius.pill, backgroundColor: colors.statusAccent },
    carried: {
      position: 'absolute',
      top: 0,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.sm,
      paddingHorizontal: spacing.lg,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    title: { color: colors.textPrimary },
  }) as const
