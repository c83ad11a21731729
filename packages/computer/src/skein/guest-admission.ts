/*
 * Decides whether a guest's request to reach this computer is granted, and makes the signed
 * statement that grants it. createGuestAdmission looks through the stored sessions for the shared
 * task that the request names and compares the guest's account, membership version and device with
 * that task's snapshot. signDelegation checks none of this itself, so its caller has to ask the
 * admission check first.
 */
import { asRecord } from 'tamber-shared/read-record'
import { parseSharedTaskSnapshot } from 'tamber-shared/sharing/shared-task-snapshot'
import type { PortableSkeinClient, SkeinSigner } from 'tamber-shared/skein/client/signed-client'
import type { SkeinDelegation, SkeinDelegationRequest } from 'tamber-shared/skein/delegations'
import { delegationPayload } from 'tamber-shared/skein/delegations'
import type { HostStore } from '../data/store.ts'
import type { HostSharedTasks } from '../types.ts'

const LIFETIME_MS = 86_400_000

/** Whether somebody who asks takes part in a task that this computer shares, with the device that asks. */
export function createGuestAdmission(store: HostStore, sharedTasks: HostSharedTasks | undefined) {
  return ({ kind, resourceId, guestDeviceId, scope }: SkeinDelegationRequest): boolean => {
    if (kind !== 'shared-task') return false
    for (const { id } of store.sessions()) {
      const detail = asRecord(sharedTasks?.ofSession(id))
      // A session that isn't shared has no matching id and is passed over, so without sharedTasks
      // the answer is no.
      if (detail?.sharedTaskId !== resourceId) continue
      // The first session with this task settles the answer; after a no here, later sessions
      // aren't looked at.
      const { status, guests } = parseSharedTaskSnapshot(detail)
      const guest = guests.find(({ memberId }) => memberId === scope.memberId)
      return (
        status === 'active' &&
        guest?.accountId === scope.guestSubject &&
        guest.version === scope.memberVersion &&
        guest.deviceIds.includes(guestDeviceId)
      )
    }
    return false
  }
}

/** The computer's own word that a guest may reach it, for a day. */
export async function signDelegation(
  request: SkeinDelegationRequest,
  { certificate }: Pick<PortableSkeinClient, 'certificate'>,
  signer: SkeinSigner,
): Promise<SkeinDelegation> {
  const { id, kind, networkId, resourceId, hostDeviceId, scope } = request
  const { guestDeviceId, guestSigningKey, guestTransportKey } = request
  // Read once, so that issue and expiry lie exactly 86,400,000 ms, or 24 hours, apart.
  const issuedAt = Date.now()
  const delegation: SkeinDelegation = {
    ...{ v: 2, id, kind, networkId, resourceId, hostDeviceId, scope },
    ...{ guestDeviceId, guestSigningKey, guestTransportKey },
    ...{ issuedAt, expiresAt: issuedAt + LIFETIME_MS, issuerCertificate: certificate, signature: '' },
  }
  return { ...delegation, signature: await signer.sign(delegationPayload(delegation)) }
}
