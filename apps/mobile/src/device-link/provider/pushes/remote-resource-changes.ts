/*
 * Checks what a computer says about changed remote resources before anything acts on it. The
 * payload parser needs a collection and runs the reference parser over the list; a field that is
 * present but unreadable rejects the whole change instead of being left out.
 */
import { asRecord, readList, readName } from '@/lib/read-record'

export const REMOTE_RESOURCE_CHANGED_CHANNEL = 'tamber:remote-resources:changed'

export interface RemoteResourceRef {
  collectionId: string
  kind: string
  id: string
}
/** Without references, any resource of the collection may have changed. */
export interface RemoteResourceChangedPayload {
  collectionId: string
  resourceRefs?: RemoteResourceRef[]
  revision?: string
}

export function parseRemoteResourceRef(value: unknown): RemoteResourceRef | null {
  const ref = asRecord(value)
  const collectionId = readName(ref?.collectionId, 160)
  const kind = readName(ref?.kind, 160)
  const id = readName(ref?.id, 256)
  // A reference needs all three names; with one missing it would not point at a single resource.
  return collectionId && kind && id ? { collectionId, kind, id } : null
}

export function parseRemoteResourceChangedPayload(value: unknown): RemoteResourceChangedPayload | null {
  const change = asRecord(value)
  const collectionId = readName(change?.collectionId, 160)
  if (!change || !collectionId) return null
  const payload: RemoteResourceChangedPayload = { collectionId }
  if (change.resourceRefs !== undefined) {
    const refs = readList(change.resourceRefs, parseRemoteResourceRef, 256)
    // An unreadable list makes the optional chain undefined and is refused here too. References
    // must stay within their collection: a change of teammates with one reference into another
    // collection is refused as a whole.
    if (!refs?.every((ref) => ref.collectionId === collectionId)) return null
    payload.resourceRefs = refs
  }
  if (change.revision !== undefined) {
    const revision = readName(change.revision, 1_024)
    // Absent is allowed, unreadable is not.
    if (!revision) return null
    payload.revision = revision
  }
  return payload
}
