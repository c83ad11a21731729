import { useNavigation } from 'expo-router'
import { useCallback, useContext, useRef } from 'react'
import { createStore } from '@/lib/store'
import type { existingDrawerConversationState } from './drawer-conversation'
import type { Destination } from './task-list-destinations'
import { TaskListTransitionContext } from './task-list-transition'
import { useFocusEffect } from './use-focus-effect'

type StackState = Parameters<typeof existingDrawerConversationState>[0]

/** What a task list needs of a screen to leave it or to turn it to another conversation. */
export interface ScreenNavigation {
  isFocused(): boolean
  getState(): StackState
  reset(state: StackState): void
  setOptions(options: { animation: 'none' }): void
  replaceParams(params: object): void
}

export interface FrontScreen {
  navigation: ScreenNavigation
  transition: ((step: () => void) => void) | null
  /** True when the screen has turned to the destination itself. */
  turnTo(destination: Destination): boolean
}

/** The screen that a task list acts for, whichever layer the list is drawn in. */
export const frontScreen = createStore<FrontScreen | null>(null)

const turnsToNothing = () => false

/** Every screen that shows a task list, or stands beside one, says so while it is in front. */
export function useAsFrontScreen(
  turnTo: (destination: Destination, navigation: ScreenNavigation) => boolean = turnsToNothing,
): void {
  const navigation = useNavigation() as unknown as ScreenNavigation
  const transition = useContext(TaskListTransitionContext)
  const latest = useRef(turnTo)
  latest.current = turnTo
  useFocusEffect(
    useCallback(() => {
      const screen: FrontScreen = {
        navigation,
        transition,
        turnTo: (destination) => latest.current(destination, navigation),
      }
      frontScreen.set(screen)
      return () => frontScreen.set((current) => (current === screen ? null : current))
    }, [navigation, transition]),
  )
}
