/*
 * Mounts the hidden page and ties it to a PeerFiles object. `attach` hands that object the
 * function that posts to the page, and `receive` gives it what the page says. The page is enabled
 * only while there is an account key.
 */
import { useMemo } from 'react'
import { useAuth } from '@/auth/auth-context'
import { mobileAuthOwner } from '@/auth/auth-owner'
import { DEVICE_LINK_API_BASE_URL, getActiveMobileSessionRealm } from '@/auth/session-realm'
import { asRecord } from '@/lib/read-record'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import { HiddenRuntimePage } from '../hidden-runtime-page'
import { createPeerFileCache } from '../media/peer-file-cache'
import { useDeviceLinkOperations } from '../provider/device-link-context'
import { FILE_PEER_PAGE } from './page/file-peer.page.generated'
import { PeerFiles } from './peer-files'

const MAX_MESSAGE = 8_388_608

/** Gives the app a second road to a computer's files, as long as it is before the user. */
export function PeerFileTransport() {
  const { invoke } = useDeviceLinkOperations()
  const { apiFetch } = useAuth()
  const owner = useStore(mobileAuthOwner)
  // A new identity of `invoke`, `apiFetch` or the owner makes a new PeerFiles, with its own
  // connection, queue and cooldowns; what ran on the old one is not carried over.
  const peerFiles = useMemo(
    () =>
      new PeerFiles({
        invoke: (deviceId, channel, args) => invoke(deviceId, channel, args),
        async iceServers() {
          const answer = await apiFetch('/api/device-link/ice-servers', { baseUrl: DEVICE_LINK_API_BASE_URL })
          const servers = asRecord(answer)?.iceServers
          // An answer without a list counts as no servers; a request that fails still throws.
          return Array.isArray(servers) ? servers : []
        },
        // The key joins realm and account, so equal account ids in two realms get different keys.
        // Without an account nothing is cached.
        openCache: async () =>
          owner.accountId
            ? createPeerFileCache(JSON.stringify([getActiveMobileSessionRealm(), owner.accountId]))
            : null,
        isForeground: () => appState.get() === 'active',
      }),
    [invoke, apiFetch, owner],
  )
  return (
    <HiddenRuntimePage
      program={FILE_PEER_PAGE}
      enabled={owner.accountKey !== ''}
      owner={peerFiles.name}
      maxMessageLength={MAX_MESSAGE}
      crashMessage="File transport process stopped; using relay"
      attach={(post) => peerFiles.attach(post)}
      receive={(message) => peerFiles.receive(message)}
    />
  )
}
