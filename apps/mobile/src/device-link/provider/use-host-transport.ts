import { useMemo } from 'react'
import { useAuth } from '@/auth/auth-context'
import { useDeviceLinkOperations } from './device-link-context'
import { createMobileTamberTransport, type MobileTamberTransport } from './host-transport'

/** The host of one computer for the account that is signed in now. */
export function useMobileTamberTransport(deviceId?: string | null): MobileTamberTransport {
  const { invoke } = useDeviceLinkOperations()
  const { accountGeneration } = useAuth()
  // biome-ignore lint/correctness/useExhaustiveDependencies: a transport belongs to the account it was made for
  return useMemo(() => createMobileTamberTransport({ deviceId, invoke }), [deviceId, invoke, accountGeneration])
}
