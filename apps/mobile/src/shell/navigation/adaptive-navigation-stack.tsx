/*
 * Lays out the stack navigator that holds the screens, without headers and on the theme's surface
 * colour. The transition hook supplies three values: run reaches the screens through context,
 * instant goes into the choice of animation for each route, and finish is called when a transition
 * ends or the navigation state changes.
 */
import { Stack } from 'expo-router'
import { useMemo } from 'react'
import { useTheme } from '@/theme/theme-provider'
import { recentTaskKey } from '@/ui/navigation/recent-task-key'
import { taskListScreenAnimation } from '@/ui/navigation/task-list-destinations'
import { TaskListTransitionContext, useTaskListTransition } from '@/ui/navigation/task-list-transition'

/** The screens of one account; another account starts with a stack of its own. */
export function AdaptiveNavigationStack({ accountGeneration }: { accountGeneration: number }) {
  const { colors } = useTheme()
  const { instant, run, finish } = useTaskListTransition()
  // The memo keeps a render of the parent from drawing the stack again unless a listed value
  // changed. A new accountGeneration changes the key, so React drops the old stack and mounts a
  // fresh one.
  return useMemo(
    () => (
      <TaskListTransitionContext.Provider value={run}>
        <Stack
          key={accountGeneration}
          screenListeners={{ transitionEnd: finish, state: finish }}
          screenOptions={({ route }) => ({
            animation: taskListScreenAnimation(route.params, instant),
            headerShown: false,
            title: '',
            contentStyle: { backgroundColor: colors.surface },
          })}
        >
          <Stack.Screen name="sessions/[sessionId]" dangerouslySingular={(_name, params) => recentTaskKey(params)} />
          <Stack.Screen name="add-account" options={{ animation: 'fade', gestureEnabled: false }} />
        </Stack>
      </TaskListTransitionContext.Provider>
    ),
    [accountGeneration, colors.surface, instant, run, finish],
  )
}
