import { getMobileAuthOwner, isMobileAuthOwnerCurrent, type MobileAuthOwner } from '@/auth/auth-owner'
import {
  getActiveSelfHostedRelay,
  getSelfHostedRelayRouteGeneration,
  type SelfHostedRelay,
} from '@/auth/self-hosted-relay'
import { getOfficialSkeinApiBaseUrl } from '@/auth/session-realm'
import { CodedError } from '@/lib/coded-error'

/** Where this phone's network is: at the relay of one's own, else at the service. Empty when there is none. */
export const skeinApiBase = (): string => getActiveSelfHostedRelay()?.baseUrl ?? getOfficialSkeinApiBaseUrl()

/** Whether this phone could have a network of its own there. */
export const isSkeinOffered = (relay: SelfHostedRelay | null): boolean =>
  relay ? Boolean(relay.signing?.skein) : getOfficialSkeinApiBaseUrl() !== ''

/** Another account, relay or service is another scope, and what belonged to the earlier one ends. */
export function mobileSkeinIdentityScope(deviceId: string): string {
  const { accountKey, generation } = getMobileAuthOwner()
  const relayId = getActiveSelfHostedRelay()?.relayId ?? null
  return JSON.stringify([
    ...[accountKey, generation, getSelfHostedRelayRouteGeneration(), relayId],
    ...[skeinApiBase(), deviceId],
  ])
}

/** Throws once the owner or the scope is another one than now. */
export function ownerGuard(owner: MobileAuthOwner, scope: string, deviceId: string): () => void {
  return () => {
    const isSame =
      owner.accountId !== '' && isMobileAuthOwnerCurrent(owner) && mobileSkeinIdentityScope(deviceId) === scope
    if (!isSame) throw new CodedError('SKEIN_OWNER_CHANGED')
  }
}
