/*
 * Prepares a fixed device link once and offers it through the same context that real consumers
 * read. Until the asynchronous preparation is done, nothing is rendered.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { type DeviceLink, DeviceLinkContext } from '@/device-link/provider/device-link-context'
import { createStore } from '@/lib/store'
import { prepareVisualMockDeviceLinkContext } from './visual-mock-device-link'

/** Stands in for `DeviceLinkProvider` where nothing may be reached. */
export function VisualMockDeviceLinkProvider({ children }: { children: ReactNode }) {
  const [link, setLink] = useState<DeviceLink | null>(null)
  useEffect(() => {
    // Keeps a preparation that ends after unmounting from setting state.
    let isMounted = true
    void prepareVisualMockDeviceLinkContext().then(
      (prepared) => isMounted && setLink({ state: createStore(prepared), operations: prepared }),
    )
    return () => {
      isMounted = false
    }
  }, [])
  // The children wait for the link, so none of them ever reads this context while it is null.
  return link && <DeviceLinkContext.Provider value={link}>{children}</DeviceLinkContext.Provider>
}
