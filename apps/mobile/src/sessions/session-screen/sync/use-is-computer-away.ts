import { useDeviceLinkState } from '@/device-link/provider/device-link-context'
import { canConnectOutboxPeer } from '../../outbox/delivery/outbox-sessions'

/** The computer cannot be reached. While the phone is still connecting, nobody knows. */
export const useIsComputerAway = (deviceId: string): boolean =>
  useDeviceLinkState(
    (link) => link.getConnectionState(deviceId).status !== 'connecting' && !canConnectOutboxPeer(link, deviceId),
  )
