import { networkState } from '@/platform/network/network-state'
import type { NetworkNotice } from '@/platform/network/network-state-types'
import { whileInForeground } from '@/resources/while-in-foreground'

const networkOf = ({ type, isConnected, isInternetReachable }: NetworkNotice) =>
  [type, isConnected, isInternetReachable].join()

/**
 * Follows something as long as the app is before the user. On another network, or without one, it begins anew, for the
 * old socket may seem to live on for minutes.
 */
export function followWhileOpen(follow: () => () => void): () => void {
  return whileInForeground(() => {
    let stop = follow()
    let network: string | null = null
    // Android tells of the same network again and again, with every change of its strength.
    networkState.read().then(
      (notice) => {
        network ??= networkOf(notice)
      },
      () => undefined,
    )
    const unsubscribe = networkState.subscribe((notice) => {
      const known = network
      network = networkOf(notice)
      if (network === known) return
      stop()
      stop = follow()
    })
    return () => {
      unsubscribe()
      stop()
    }
  })
}
