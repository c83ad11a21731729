import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { createStore } from '@/lib/store'
import { shareBatches } from './share-batches'
import { SharedPayloadSource } from './shared-payloads'

/** The first look at what waits has ended. */
export const hasLookedForShares = createStore(false)

let source: SharedPayloadSource | null = null
let reading: Promise<void> = Promise.resolve()

/** Takes in whatever other apps have shared meanwhile. Readings run one after the other. */
export function receiveIncomingShares(): Promise<void> {
  reading = reading.then(async () => {
    source ??= new SharedPayloadSource()
    const owner = getMobileAuthOwner()
    try {
      const share = owner.switching ? null : await source.read()
      if (share && isMobileAuthOwnerCurrent(owner)) shareBatches.stage(share)
    } catch {
      // The device's module failed; it is asked again on the next return to the app.
    }
    hasLookedForShares.set(true)
  })
  return reading
}
