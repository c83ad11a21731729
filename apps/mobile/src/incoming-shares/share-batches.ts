import {
  getMobileAuthOwner,
  isMobileAuthOwnerCurrent,
  type MobileAuthOwner,
  subscribeMobileAuthOwner,
} from '@/auth/auth-owner'
import { createStore, type ReadableStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import { deleteIncomingSharedFiles } from './share-files'
import type { SharedPayload, WaitingShare } from './shared-payloads'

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
    .filter(({ shareType, value }) => (shareType === 'text' || shareType === 'url') && value.trim())
    .map(({ value }) => value)
    .join('\n\n')

const filesOf = ({ payloads }: IncomingShareBatch) =>
  payloads.filter(({ shareType }) => shareType !== 'text' && shareType !== 'url').map(({ value }) => value)

/** Work of one account may go on under the next only when that is the same, or the first who signs in. */
function canRetainShareOwner(
  previous: MobileAuthOwner,
  next: MobileAuthOwner,
  settled: MobileAuthOwner | null,
): boolean {
  if (previous.switching || next.switching) return false
  const isSame = (a: MobileAuthOwner, b: MobileAuthOwner) =>
    a.accountKey === b.accountKey && a.generation === b.generation
  const isFirstSignIn = !previous.accountKey && next.accountKey !== '' && next.generation === previous.generation + 1
  return isSame(previous, next) || isFirstSignIn || (settled !== null && isSame(settled, previous))
}

/** What other apps have shared and nobody has placed yet, oldest first; each belongs to who was signed in. */
class ShareBatches {
  private readonly queue = createStore<readonly IncomingShareBatch[]>([])
  private readonly consumed = new Set<string>()
  private watched = getMobileAuthOwner()
  private sawSwitch = false

  constructor() {
    subscribeMobileAuthOwner(() => this.followOwner())
  }

  readonly head: ReadableStore<IncomingShareBatch | null> = {
    get: () => this.queue.get()[0] ?? null,
    subscribe: (listener) => this.queue.subscribe(listener),
  }

  stage(share: WaitingShare): void {
    const owner = getMobileAuthOwner()
    const isKnown = this.consumed.has(share.id) || this.queue.get().some(({ id }) => id === share.id)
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
    const head = this.head.get()
    const isTheirs = head?.owner.accountKey && isMobileAuthOwnerCurrent(head.owner)
    if (head?.id !== id || !isTheirs || getMobileAuthOwner().switching) return null
    head.acknowledge()
    this.consumed.add(id)
    this.queue.set((batches) => batches.slice(1))
    return head
  }

  discard(id: string): void {
    const batch = this.consume(id)
    if (batch) void deleteIncomingSharedFiles(filesOf(batch))
  }

  private followOwner(): void {
    const owner = getMobileAuthOwner()
    if (owner.switching) {
      this.sawSwitch = true
      return
    }
    const { watched } = this
    const cameBack = this.sawSwitch && !watched.switching && watched.accountKey === owner.accountKey
    const kept: IncomingShareBatch[] = []
    for (const batch of this.queue.get()) {
      if (canRetainShareOwner(batch.owner, owner, cameBack ? watched : null)) kept.push({ ...batch, owner })
      else this.drop(batch)
    }
    this.watched = owner
    this.sawSwitch = false
    this.queue.set(kept)
  }

  /** Nothing that one person shared is ever offered to the next. */
  private drop(batch: IncomingShareBatch): void {
    this.consumed.add(batch.id)
    try {
      batch.acknowledge()
    } catch {
      // It stays known as consumed.
    }
    void deleteIncomingSharedFiles(filesOf(batch))
  }
}

export const shareBatches = new ShareBatches()
export const useIncomingShareBatch = (): IncomingShareBatch | null => useStore(shareBatches.head)
