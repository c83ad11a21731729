/*
 * Turns a choice in a task list into a navigation. The choice passes through `runNavigation` if
 * there is one, then the guard against repeated taps, and then `openFromTaskList`. There the front
 * screen may turn to it by itself; otherwise the stack is reset or a route is pushed.
 */
import { useCallback, useRef } from 'react'
import { existingDrawerConversationState } from './drawer-conversation'
import { frontScreen } from './front-screen'
import { pushRoute, useGuardedPush } from './guarded-push'
import { type Destination, isTaskListConversation, taskListDestination } from './task-list-destinations'

interface TaskListNavigation {
  /** The list stands beside or over a conversation. */
  sidebar: boolean
  /** Decides when a choice takes effect. */
  runNavigation?: (navigate: () => void) => void
}

/** How a task list opens anything: beside its list, a conversation changes without moving or piling up. */
export function useTaskListNavigation({ sidebar, runNavigation }: TaskListNavigation) {
  const push = useGuardedPush((destination) => openFromTaskList(destination, sidebar))
  const latest = useRef(runNavigation)
  latest.current = runNavigation
  return useCallback(
    (destination: Destination) => {
      if (latest.current) latest.current(() => push(destination))
      else push(destination)
    },
    [push],
  )
}

function openFromTaskList(chosen: Destination, sidebar: boolean): void {
  const screen = frontScreen.get()
  const beside = sidebar && isTaskListConversation(chosen)
  const destination = taskListDestination(chosen, beside)
  if (!screen) {
    pushRoute(destination)
    return
  }
  const { navigation, transition } = screen
  if (screen.turnTo(destination)) return
  const dispatch = () => {
    // A transition may run this later than the tap. If the screen has lost focus by then, the
    // choice is dropped.
    if (!navigation.isFocused()) return
    // Null here means that a new screen is pushed.
    const state = beside ? existingDrawerConversationState(navigation.getState(), destination) : null
    if (state) navigation.reset(state)
    else pushRoute(destination)
  }
  // Must come before the step, so that the animation is already off when the stack changes.
  if (beside) navigation.setOptions({ animation: 'none' })
  if (beside && transition) transition(dispatch)
  else dispatch()
}
