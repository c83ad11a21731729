import { getMobileAuthOwner, isMobileAuthOwnerCurrent, type MobileAuthOwner } from '@/auth/auth-owner'
import { createStore, type ReadableStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import { deleteIncomingSharedFiles } from './share-files'
import { followShareOwner } from './share-owner'
import { isSharedText, type SharedPayload, sharedFileUris, type WaitingShare } from './shared-payloads'

export interface IncomingShareBatch extends WaitingShare {
  owner: MobileAuthOwner
  /** Where the user wants it: a destination's key, or "new". */
  destination?: string
}

export const NEW_TASK_DESTINATION = 'new'

/** The key of a task, or of a companion that is reached through its resource. */
export function incomingShareDestination(
  deviceId: string,
  sessionId: string,
  ref?: { collectionId?: string; kind?: string; id?: string },
): string {
  const { collectionId, kind, id } = ref ?? {}
  return JSON.stringify(
    collectionId && kind && id ? [deviceId, 'resource', collectionId, kind, id] : [deviceId, sessionId],
  )
}

/** The shared words, as they are put into a message. */
export const incomingShareText = (payloads: readonly SharedPayload[]): string =>
  payloads
    .filter((payload) => isSharedText(payload) && payload.value.trim())
    .map(({ value }) => value)
    .join('\n\n')

/** What other apps have shared and nobody has placed yet, oldest first; each belongs to who was signed in. */
class ShareBatches {
  private readonly queue = createStore<readonly IncomingShareBatch[]>([])
  /** Left the queue since the device was last asked: an answer that was on its way may still hold them. */
  private readonly gone = new Set<string>()

  constructor() {
    followShareOwner(({ owner, mayKeep }) => {
      const before = this.queue.get()
      this.queue.set(before.filter((batch) => mayKeep(batch.owner)).map((batch) => ({ ...batch, owner })))
      // Nothing that one person shared is ever offered to the next.
      for (const batch of before) if (!mayKeep(batch.owner)) this.drop(batch)
    })
  }

  readonly head: ReadableStore<IncomingShareBatch | null> = {
    get: () => this.queue.get()[0] ?? null,
    subscribe: (listener) => this.queue.subscribe(listener),
  }

  /** Call it before the device is asked for what waits. */
  beginReading(): void {
    this.gone.clear()
  }

  stage(share: WaitingShare): void {
    const owner = getMobileAuthOwner()
    const isKnown = this.gone.has(share.id) || this.queue.get().some(({ id }) => id === share.id)
    if (owner.switching || share.payloads.length === 0 || isKnown) return
    this.queue.set((batches) => [...batches, { ...share, owner }])
  }

  /** Null takes the choice back: the user is asked again. */
  choose(id: string, destination: string | null): boolean {
    const head = this.head.get()
    if (head?.id !== id || !isMobileAuthOwnerCurrent(head.owner)) return false
    const { destination: _before, ...batch } = head
    this.queue.set(([, ...others]) => [destination ? { ...batch, destination } : batch, ...others])
    return true
  }

  /** Hands it over, once. Throws when the device keeps offering it. */
  consume(id: string): IncomingShareBatch | null {
    const head = this.headOfUser(id)
    if (!head) return null
    head.acknowledge()
    this.removeHead(head)
    return head
  }

  /** The user does not want it any more, nor its files. */
  discard(id: string): void {
    const head = this.headOfUser(id)
    if (!head) return
    this.removeHead(head)
    this.drop(head)
  }

  private headOfUser(id: string): IncomingShareBatch | null {
    const head = this.head.get()
    if (head?.id !== id || !head.owner.accountKey || getMobileAuthOwner().switching) return null
    return isMobileAuthOwnerCurrent(head.owner) ? head : null
  }

  private removeHead({ id }: IncomingShareBatch): void {
    this.gone.add(id)
    this.queue.set((batches) => batches.slice(1))
  }

  private drop(batch: IncomingShareBatch): void {
    this.gone.add(batch.id)
    batch.discard()
    void deleteIncomingSharedFiles(sharedFileUris(batch.payloads))
  }
}

export const shareBatches = new ShareBatches()
export const useIncomingShareBatch = (): IncomingShareBatch | null => useStore(shareBatches.head)
