import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex } from '@noble/hashes/utils.js'
import { SKEIN_LABELS } from '../../skein.ts'
import { utf8 } from '../encodings.ts'
import type { SkeinSharingInvitation } from './invitations.ts'

type Shared = Pick<SkeinSharingInvitation, 'rootPublicKey' | 'networkId' | 'kind' | 'resourceId'>

/** Names a shared task in the keys of its files, alike on every device that takes part. */
export function sharingMediaSlot({ rootPublicKey, networkId, kind, resourceId }: Shared): string {
  const named = JSON.stringify([SKEIN_LABELS.sharingMediaSlot, rootPublicKey, networkId, kind, resourceId, null])
  return slotOf(sha256(utf8(named)))
}

/** Slots have the form of a UUID. */
export const slotOf = (digest: Uint8Array): string =>
  bytesToHex(digest.subarray(0, 16)).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
