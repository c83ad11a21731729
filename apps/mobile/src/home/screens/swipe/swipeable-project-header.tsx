/*
 * Supplies SwipeableRow with the actions of a project header, their number and what a full drag
 * does. The row asks for a side's actions only while it is open and passes in its close function;
 * each action, like the full drag, closes the row before it runs the caller's function. The counts
 * must match what actionsOf returns, because the row measures the uncovered room by them.
 */
import { List, Search, SquarePen } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import type { SwipeRowRegistry } from '@/sessions/store/lists/session-row-actions'
import { useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { SwipeableRow } from './swipeable-row'

interface HeaderProps {
  projectKey: string
  registry: SwipeRowRegistry
  /** Absent where no task can begin. */
  onNewTask: (() => void) | undefined
  onOpenTasks(): void
  onSearch(): void
  children: ReactNode
}

/**
 * A project's header: dragged to the right, it offers all of its tasks and a search among them; to the left a new task,
 * which a long drag begins by itself.
 */
export function SwipeableProjectHeader(props: HeaderProps) {
  const { projectKey, registry, onNewTask, onOpenTasks, onSearch } = props
  const { colors } = useTheme()
  const { t } = useTranslation()
  const face = { fill: colors.swipeActionNeutral, color: colors.swipeActionText }
  return (
    <SwipeableRow
      rowKey={`project:${projectKey}`}
      registry={registry}
      counts={{ leading: 2, trailing: onNewTask ? 1 : 0 }}
      fullSwipeSide="trailing"
      onFullSwipe={(_side, close) => {
        close()
        onNewTask?.()
      }}
      leftInset={spacing.xl}
      actionsOf={(side, close) => {
        // Wraps a callback so that the row is already closing when, say, another screen opens.
        const closing = (run: () => void) => () => {
          close()
          run()
        }
        const begin = { label: t('devices.list.projectActions.newTask'), Icon: SquarePen }
        // Without onNewTask the list is empty, in step with the trailing count of 0.
        if (side === 'trailing')
          return onNewTask ? [{ ...begin, fill: colors.cta, color: colors.ctaText, onPress: closing(onNewTask) }] : []
        // From the edge inwards. Neither runs by itself, since fullSwipeSide allows that on the
        // trailing side only.
        return [
          { ...face, label: t('devices.list.projectActions.allTasks'), Icon: List, onPress: closing(onOpenTasks) },
          { ...face, label: t('devices.list.projectActions.search'), Icon: Search, onPress: closing(onSearch) },
        ]
      }}
      testID={`home.projectSwipe.${projectKey}`}
    >
      {props.children}
    </SwipeableRow>
  )
}
