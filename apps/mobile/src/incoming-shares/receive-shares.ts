import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { createSerialQueue } from '@/lib/serial-queue'
import { shareBatches } from './share-batches'
import { deleteIncomingSharedFiles } from './share-files'
import { followShareOwner } from './share-owner'
import { SharedPayloadSource, sharedFileUris, type WaitingShare } from './shared-payloads'
import { takenShares } from './taken-shares'

const inTurn = createSerialQueue()
let source: SharedPayloadSource | null = null
/** The device may still hold what somebody shared who is not signed in any more. */
let mayHoldForeign = false

followShareOwner(({ before, mayKeep }) => {
  if (!mayKeep(before)) mayHoldForeign = true
  // An answer that came during the change was not taken.
  void receiveIncomingShares()
})

/** Takes in what other apps have shared meanwhile. Should the device's module fail, it is asked again the next time. */
export const receiveIncomingShares = (): Promise<void> => inTurn(receive).catch(() => undefined)

async function receive(): Promise<void> {
  const owner = getMobileAuthOwner()
  if (owner.switching) return
  shareBatches.beginReading()
  if (mayHoldForeign) await discardForeign()
  // The app ended before the device heard that a composer has it.
  const share = await firstWaiting(({ id }) => takenShares.has(id))
  if (share && isMobileAuthOwnerCurrent(owner)) shareBatches.stage(share)
}

async function discardForeign(): Promise<void> {
  try {
    await firstWaiting(async ({ payloads }) => {
      await deleteIncomingSharedFiles(sharedFileUris(payloads))
      return true
    })
    mayHoldForeign = false
  } catch (error) {
    source?.rejectUnreadable()
    throw error
  }
}

/** The device shows one share at a time: those that are over make room for the next. */
async function firstWaiting(isOver: (share: WaitingShare) => Promise<boolean>): Promise<WaitingShare | null> {
  source ??= new SharedPayloadSource()
  const seen = new Set<string>()
  for (;;) {
    const share = await source.read()
    if (!share || seen.has(share.id)) return null
    if (!(await isOver(share))) return share
    seen.add(share.id)
    share.discard()
  }
}
