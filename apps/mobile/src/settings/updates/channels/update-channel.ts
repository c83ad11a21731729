/*
 * Folds the stored canary and beta switches into the one channel an update request names. The
 * synchronous answer takes what the switches hold at that moment, while readUpdateChannel loads
 * both first. The hook waits for that load and then follows both subscriptions.
 */
import { useEffect, useState } from 'react'
import { hydrateBetaChannel, isBetaChannel, subscribeBetaChannel } from './beta-channel'
import { hydrateCanaryChannel, isCanaryChannel, subscribeCanaryChannel } from './canary-channel'

export type UpdateChannel = 'release' | 'beta' | 'canary'
export const CANARY_UPDATE_HEADER = 'x-zephyn-update-channel'

export function resolveUpdateChannel(isCanary: boolean, isBeta: boolean): UpdateChannel {
  // Canary wins when both are set: (true, true) gives 'canary'.
  if (isCanary) return 'canary'
  return isBeta ? 'beta' : 'release'
}
/** "release" until what is stored has been read. */
export const resolveUpdateChannelForDevice = (): UpdateChannel =>
  resolveUpdateChannel(isCanaryChannel(), isBetaChannel())

/** How a request names its channel; the release needs no name. */
export const updateChannelRequestHeaders = (channel: UpdateChannel): Record<string, string> =>
  channel === 'release' ? {} : { [CANARY_UPDATE_HEADER]: channel }

export async function readUpdateChannel(): Promise<UpdateChannel> {
  // With allSettled, a switch that fails to load does not keep the other from counting.
  await Promise.allSettled([hydrateCanaryChannel(), hydrateBetaChannel()])
  return resolveUpdateChannelForDevice()
}

/** Follows the device's channel, once it is known. */
export function useUpdateChannelGate(enabled = true): { ready: boolean; channel: UpdateChannel } {
  const [gate, setGate] = useState<{ ready: boolean; channel: UpdateChannel }>({ ready: !enabled, channel: 'release' })
  useEffect(() => {
    if (!enabled) return setGate({ ready: true, channel: 'release' })
    let isOpen = false
    let isOver = false
    const show = () => {
      // Changes during the first load are held back; the call after it picks them up. After
      // cleanup no state is set.
      if (isOpen && !isOver) setGate({ ready: true, channel: resolveUpdateChannelForDevice() })
    }
    const stop = [subscribeCanaryChannel(show), subscribeBetaChannel(show)]
    void readUpdateChannel().then(() => {
      isOpen = true
      show()
    })
    return () => {
      isOver = true
      for (const end of stop) end()
    }
  }, [enabled])
  return gate
}
