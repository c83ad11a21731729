/*
 * Gives its children a device link context that is prepared once after mounting. Until it has
 * arrived nothing is rendered, so no child ever runs without a value.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { prepareVisualMockDeviceLinkContext } from '@/dev/visual-mock-device-link'
import { DeviceLinkContext } from './device-link-context'
import type { DeviceLinkContextValue } from './device-link-types'

/** Stands in for `DeviceLinkProvider` where nothing may be reached. */
export function VisualMockDeviceLinkProvider({ children }: { children: ReactNode }) {
  const [value, setValue] = useState<DeviceLinkContextValue | null>(null)
  useEffect(() => {
    // A promise can't be called back, so a value that arrives after unmounting is dropped by this
    // flag.
    let isMounted = true
    void prepareVisualMockDeviceLinkContext().then((prepared) => isMounted && setValue(prepared))
    return () => {
      isMounted = false
    }
  }, [])
  return value && <DeviceLinkContext.Provider value={value}>{children}</DeviceLinkContext.Provider>
}
