/*
 * Runs a transfer only while the device is on Wi-Fi, starting it again after each loss. Network
 * events set hasWifi, abort the running attempt and wake the waiting loop. The outer signal ends
 * everything, whether a transfer runs or the loop waits.
 */
import { networkState } from '@/platform/network/network-state'
import { cancelled } from './cancellation'

type Network = Awaited<ReturnType<typeof networkState.read>>
/**
 * Reachability that is not known yet counts as reachable; only an explicit false rules the network
 * out.
 */
const isOnWifi = ({ type, isConnected, isInternetReachable }: Network): boolean =>
  String(type).toLowerCase() === 'wifi' && isConnected === true && isInternetReachable !== false

/** Runs the transfer while there is Wi-Fi, and goes on with it when there is again. */
export async function downloadOnWifi(
  transfer: (signal: AbortSignal) => Promise<string>,
  signal: AbortSignal,
): Promise<string> {
  let hasWifi = false
  let hasHeard = false
  let attempt: AbortController | null = null
  let wake = () => {}
  const follow = (network: Network) => {
    hasWifi = isOnWifi(network)
    if (!hasWifi) attempt?.abort()
    wake()
  }
  const stopListening = networkState.subscribe((network) => {
    hasHeard = true
    follow(network)
  })
  const end = () => {
    attempt?.abort()
    wake()
  }
  signal.addEventListener('abort', end, { once: true })
  try {
    const now = await networkState.read()
    // An event heard during the read is newer than its answer, which is then dropped.
    if (!hasHeard) follow(now)
    while (!signal.aborted) {
      if (!hasWifi) {
        await new Promise<void>((resolve) => {
          wake = resolve
        })
        continue
      }
      attempt = new AbortController()
      try {
        return await transfer(attempt.signal)
      } catch (error) {
        // Only an attempt aborted for lack of Wi-Fi is tried again; other errors end the download.
        if (signal.aborted || !attempt.signal.aborted) throw error
      }
    }
    throw cancelled()
  } finally {
    stopListening()
    signal.removeEventListener('abort', end)
  }
}
