/*
 * Collects the addresses of sharing services known to the phone and keeps that list in step
 * through the phone's own service. One call answers at once from the loaded book; the other asks
 * over the network and adds what it found to the book, so that later calls see it. Both start from
 * the same merged list, with the routes' origins ahead of the stored ones.
 */
import type { SkeinSharingOrigin } from 'tamber-shared/skein/sharing/origins'
import { verifyMobileSkeinCertificate, verifyMobileSkeinSignature } from 'tamber-shared/skein/signatures'
import { currentMobileSkeinIdentity } from '@/device-link/skein/identity/identity'
import { CodedError } from '@/lib/coded-error'
import { storeBook } from './memberships'
import { distinctOrigins, MAX_KNOWN_ORIGINS } from './sharing-records'
import { localRegion, type SkeinSharingState } from './sharing-state'
import { syncSkeinSharingOrigins } from './sync-origins'

const UNCHANGED_MS = 300_000

const knownOrigins = ({ book }: SkeinSharingState) => distinctOrigins([...book.routes, ...(book.origins ?? [])])

/** Every service that may have something for the account, the one of the phone's own network among them. */
export function servicesOf(state: SkeinSharingState): SkeinSharingOrigin[] {
  const own = currentMobileSkeinIdentity()?.api
  if (!own) return knownOrigins(state)
  const { base: server, rootPublicKey, certificate } = own
  return [...knownOrigins(state), { server, networkId: certificate.networkId, rootPublicKey, region: localRegion() }]
}

/** Nothing depends on it: a list without it shows what this phone knows itself. */
export function syncOrigins(state: SkeinSharingState): Promise<void> {
  return state.originSync.run('sync', async () => {
    state.guard()
    const identity = currentMobileSkeinIdentity()
    if (!identity || identity.api.delegation) return
    const { api, signer } = identity
    const origins = knownOrigins(state)
    const digest = JSON.stringify([api.base, api.certificate.signature, origins])
    // The same list is not sent again until 300,000 ms have passed. If the last sync added
    // origins, the next digest differs from the stored one, so the longer list goes out at once.
    if (digest === state.originDigest && Date.now() - state.originSyncedAt < UNCHANGED_MS) return
    try {
      const found = await syncSkeinSharingOrigins({
        ...{ client: api, signer, origins, assertCurrent: state.guard },
        verifyCertificate: verifyMobileSkeinCertificate,
        verifySignature: verifyMobileSkeinSignature,
      })
      state.guard()
      await state.write(async () => {
        state.guard()
        // Read inside the queued write, because the book may have changed while the service was
        // answering.
        const known = state.book.origins ?? []
        const merged = distinctOrigins([...known, ...found])
        if (merged.length > MAX_KNOWN_ORIGINS) throw new CodedError('SKEIN_ORIGIN_LIMIT')
        if (merged.length > known.length) await storeBook(state, { ...state.book, origins: merged })
      })
      // Set only after the write went through, so a failed sync is tried again on the next call.
      state.originDigest = digest
      state.originSyncedAt = Date.now()
    } catch {
      // At the next list.
    }
  })
}
