/*
 * Shows the task list either as a fixed column or inside a floating drawer surface, as
 * `persistent` decides. The list component comes from one context, and a second context tells it
 * which form it has and how to navigate. The column takes its position from the shared pane
 * layout, whereas the drawer gets its width, motion and callbacks through props.
 */
import { type ReactNode, useContext, useEffect, useMemo } from 'react'
import { StyleSheet, View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import type { WidthBounds } from '../pane-layout'
import { useSessionPaneLayout } from '../panes-context'
import { TaskListContext, TaskListPlaceContext } from '../task-list-place'
import type { SessionListDrawerMotion } from './drawer-motion'
import { SessionListDrawerSurface } from './session-list-drawer-surface'

interface DrawerProps {
  currentSessionId: string
  /** A fixed column instead of a drawer. */
  persistent: boolean
  open: boolean
  width: number
  topInset?: number
  motion: SessionListDrawerMotion
  resize?: { bounds: WidthBounds; onResize(width: number): void }
  runNavigation(navigate: () => void): void
  onClose(): void
  onClosed(): void
  onColumnReady?(): void
}

/** The task list beside or over a conversation. */
export function SessionListDrawer(props: DrawerProps) {
  const { currentSessionId, persistent, runNavigation, onColumnReady, ...surface } = props
  const TaskList = useContext(TaskListContext)
  // Memoised because it is a context value: a new object on each render would re-render the
  // consumers below.
  const place = useMemo(
    () => ({ sidebar: true, floating: !persistent, currentSessionId, runNavigation }),
    [persistent, currentSessionId, runNavigation],
  )
  const list = (
    <TaskListPlaceContext.Provider value={place}>
      <TaskList />
    </TaskListPlaceContext.Provider>
  )
  // The two forms are different components, so a change of `persistent` mounts the list anew and
  // its local state is lost.
  if (persistent) return <Column onReady={onColumnReady}>{list}</Column>
  return <SessionListDrawerSurface {...surface}>{list}</SessionListDrawerSurface>
}

function Column({ children, onReady }: { children: ReactNode; onReady?: () => void }) {
  const styles = useThemedStyles(createStyles)
  const { sidebarWidth, sidebarGap, detail } = useSessionPaneLayout()
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when it stands
  useEffect(() => onReady?.(), [])
  // Works back from the detail pane: with `detail.x` 270, a gap of 20 and a width of 250, the
  // column starts at 0.
  return (
    <View style={[styles.column, { left: detail.x - sidebarGap - sidebarWidth, width: sidebarWidth }]}>{children}</View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    column: {
      position: 'absolute',
      top: 0,
      bottom: 0,
      borderRightWidth: StyleSheet.hairlineWidth,
      borderRightColor: colors.border,
      backgroundColor: colors.surface,
    },
  }) as const
