import { appState } from '@/platform/device/app-state'
import { networkState } from '@/platform/network/network-state'

/**
 * Follows something as long as the app is before the user: behind other apps nothing runs. On another network, or without
 * one, it begins anew, for the old socket may seem to live on for minutes.
 */
export function followWhileOpen(follow: () => () => void): () => void {
  let stop = follow()
  let network = ''
  const restart = () => {
    stop()
    stop = appState.get() === 'active' ? follow() : () => {}
  }
  const unsubscribe = [
    appState.subscribe(restart),
    networkState.subscribe(({ type, isConnected, isInternetReachable }) => {
      const known = network
      network = [type, isConnected, isInternetReachable].join()
      if (network !== known) restart()
    }),
  ]
  return () => {
    for (const end of unsubscribe) end()
    stop()
  }
}
