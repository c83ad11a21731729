/*
 * Gives a callback that leads back to the task list from any depth of the stack. It dismisses down
 * to a home that is already there, else puts one in place of the teammates list, else goes to the
 * devices route.
 */
import { type Href, useNavigation, useRouter } from 'expo-router'
import { useCallback, useContext } from 'react'
import { Keyboard } from 'react-native'
import { asRecord } from '@/lib/read-record'
import type { ScreenNavigation } from '@/ui/navigation/front-screen'
import { TaskListTransitionContext } from '@/ui/navigation/task-list-transition'
import { homeDismissCount } from './teammate-routes'

const HOME: Href = '/devices'

/** Back to the list of tasks, however many screens lie between. */
export function useTaskListBack(): () => void {
  const router = useRouter()
  const navigation = useNavigation() as unknown as ScreenNavigation
  const transition = useContext(TaskListTransitionContext)
  return useCallback(() => {
    Keyboard.dismiss()
    const step = () => {
      // Checked when the step runs, not at the press, since a transition may be what runs it.
      if (!navigation.isFocused()) return
      const state = navigation.getState()
      const routes = state.routes.slice(0, state.index + 1)
      const count = homeDismissCount(routes)
      if (count !== null) {
        // A count of 0 means that the present screen is the home, with nothing to dismiss.
        if (count > 0) router.dismiss(count)
        return
      }
      const isTeammates = ({ name, params }: (typeof routes)[number]) =>
        name.startsWith('resources/[collectionId]') &&
        !name.endsWith('[resourceId]') &&
        asRecord(params)?.collectionId === 'teammates'
      const at = routes.findIndex(isTeammates)
      if (at < 0) {
        router.dismissTo(HOME)
        return
      }
      const home = { key: `devices-${state.routes.length}-${Date.now().toString(36)}`, name: 'devices/index' }
      // The teammates list and all above it give way to the home: with the list at index 1 of 4
      // routes, route 0 stays and the home becomes index 1.
      navigation.reset({ ...state, index: at, routes: [...routes.slice(0, at), home] })
    }
    if (transition) transition(step)
    else step()
  }, [router, navigation, transition])
}
