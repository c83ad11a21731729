/*
 * Runs plugin management for one computer and draws only its confirmation. The hook's result goes
 * up to the parent through onChange, and the same result feeds the confirmation.
 */
import { useEffect } from 'react'
import { useIsDeviceWithinReach } from '@/device-link/provider/device-link-context'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { PluginManagementConfirmation } from '../../management/management-confirmation'
import { type PluginManagement, usePluginManagement } from '../../management/use-plugin-management'

interface ComputerProps {
  host: RemoteResourceTarget
  active: boolean
  onChange: (deviceId: string, management: PluginManagement) => void
}

/** Manages the plugins of one computer for the whole screen, and asks what that computer wants to know. */
export function ComputerManagement({ host, active, onChange }: ComputerProps) {
  const { deviceId, deviceName } = host
  const management = usePluginManagement(deviceId, useIsDeviceWithinReach(deviceId), active, 'plugins')
  // The parent has to pass a stable onChange, since a new function on each render would report on
  // each render.
  useEffect(() => onChange(deviceId, management), [deviceId, management, onChange])
  // The key follows the operation, so a new operationId mounts the confirmation afresh, without
  // local state of the one before.
  return (
    <PluginManagementConfirmation
      key={management.state?.operationId ?? 'idle'}
      {...management}
      active={active}
      deviceName={deviceName}
    />
  )
}
