/*
 * Builds the callbacks through which routeFrame tells the provider about a computer's link,
 * access, aliases and catalogs. They share the provider state, and its open intents carry a wish
 * for a link from a close over to the recovery that serves it. A close sets aside what hung on the
 * old link and, after a transport timeout, may ask for the computer again. A revocation goes
 * further: it drops the acknowledgements and the wish and stops the recovery.
 */
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { resetMobilePeer } from '../../media/peer-hooks'
import type { DeviceCatalogRefresh } from '../catalogs/device-catalog-refresh'
import { resetRemoteProjectOrderPushFence } from '../host-project-order'
import { TRANSPORT_TIMEOUT, updateRehydrateSuppressionOnLinkClose } from '../links/link-close'
import { loseLink } from '../links/lost-link'
import type { DevicePresence } from '../presence/device-presence'
import { markRemoteResponseEvidence } from '../presence/response-evidence'
import type { ProviderState } from '../provider-state'
import type { PeerRecovery } from '../recovery/peer-recovery'
import {
  acceptRemoteProjectAliasesChanged,
  removeRemoteProjectAliases,
  suspendRemoteProjectAliases,
} from '../remote-project-aliases'
import type { FrameHandlers } from './push-routes'

export interface FrameHandlerParts {
  state: ProviderState
  presence: DevicePresence
  recovery: PeerRecovery
  catalog: DeviceCatalogRefresh
  /**
   * Copied into the handlers once, so another account needs handlers built anew.
   */
  dataOwnerId: string | null
  readAliases: (deviceId: string) => void
}

/** What a computer's frames change about the computer itself; what they say about its sessions goes to the stores. */
export function createFrameHandlers(parts: FrameHandlerParts): FrameHandlers {
  const { state, presence, recovery, catalog, dataOwnerId, readAliases } = parts
  return {
    currentDataOwnerId: dataOwnerId,

    onLinkClosed(deviceId, reason) {
      resetMobilePeer(deviceId)
      if (isSharedTaskPeer(deviceId)) state.raisePresenceVersion()
      catalog.cancel(deviceId)
      resetRemoteProjectOrderPushFence(deviceId)
      suspendRemoteProjectAliases(deviceId)
      updateRehydrateSuppressionOnLinkClose(state.suppressed, deviceId, reason)
      const isMissed = loseLink(state, deviceId)
      // A close for a different reason ends the wish for a link; after a timeout the wish may live
      // on.
      if (reason !== TRANSPORT_TIMEOUT) {
        state.openIntents.cancel(deviceId)
        return
      }
      // The computer speaks: only the old link is lost.
      markRemoteResponseEvidence(deviceId)
      presence.noteSignOfLife(deviceId)
      if (!isMissed) return
      // The wish is recorded before comeBack runs, so whatever that sets off can already find it.
      state.openIntents.request(deviceId)
      presence.comeBack(deviceId)
    },

    onAccessRevoked(deviceId) {
      presence.keepMirrors(deviceId)
      if (isSharedTaskPeer(deviceId)) state.raisePresenceVersion()
      catalog.cancel(deviceId)
      // A plain close only suspends the aliases; here they go for good.
      removeRemoteProjectAliases(deviceId)
      state.acknowledgements.delete(deviceId)
      // Without a wish left, a run that still ends after this cannot ask for a retry on its
      // account.
      state.openIntents.cancel(deviceId)
      recovery.cancel(deviceId)
    },

    onProjectAliasesChanged(deviceId, ownerStamp) {
      if (acceptRemoteProjectAliasesChanged(deviceId, ownerStamp, state.isScopeCurrent)) readAliases(deviceId)
    },

    onProviderChanged: (deviceId) => catalog.notify(deviceId),

    // A computer not yet in the map counts as 0, so its first change gives 1 and the next 2. The
    // map is copied, so the one published before stays as it was.
    onProviderShareCatalogChanged: (deviceId) =>
      state.publish(({ providerShareCatalogVersions: versions }) => ({
        providerShareCatalogVersions: new Map(versions).set(deviceId, (versions.get(deviceId) ?? 0) + 1),
      })),
  }
}
