import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { canConnectOutboxPeer } from '../../outbox/delivery/outbox-sessions'

/** The computer cannot be reached. While the phone is still connecting, nobody knows. */
export function useIsComputerAway(deviceId: string): boolean {
  const link = useDeviceLink(deviceId)
  return link.status !== 'connecting' && !canConnectOutboxPeer(link, deviceId)
}
