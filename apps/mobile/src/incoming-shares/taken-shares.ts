import { getMobileAuthOwner } from '@/auth/auth-owner'
import { createPersistedValue, type StringStorage } from '@/lib/persisted-value'
import { asRecord, parseJson, readFitting, readInteger, readName, readText } from '@/lib/read-record'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { incomingShareText, shareBatches } from './share-batches'
import { deleteIncomingSharedFiles, isMissingShareCopy } from './share-files'
import { followShareOwner } from './share-owner'
import { isSharedText, type SharedPayload } from './shared-payloads'

/** A file's place among those of its share. */
export interface SharedFilePlace {
  batchId: string
  index: number
}
export interface TakenFile extends SharedPayload {
  index: number
  isUploaded?: boolean
}
export interface TakenShare {
  id: string
  accountKey: string
  destination: string
  /** Empty once the stored draft has it. */
  text: string
  files: readonly TakenFile[]
}

/**
 * What a composer has taken and the app could still lose: words until they are in the stored draft, files until all of
 * their share are uploaded. The device offers a share only once; without this, an app that ends in between loses it.
 */
export function createTakenShares(storage: StringStorage = keyValueStore) {
  const kept = createPersistedValue<readonly TakenShare[]>({
    ...{ storage, key: 'zephyn.mobile.takenShares.v1', fallback: [] },
    parse: (text) => readFitting(parseJson(text), readTakenShare),
    isEqual: (shares) => shares.length === 0,
  })
  /** A composer of this run has them. */
  const inHand = new Set<string>()
  const keep = (shares: readonly TakenShare[]) => kept.set(shares).catch(() => undefined)

  function end(share: TakenShare): void {
    inHand.delete(share.id)
    void keep(kept.get().filter(({ id }) => id !== share.id))
    void deleteIncomingSharedFiles(share.files.map(({ value }) => value))
  }
  function change(id: string, read: (share: TakenShare) => TakenShare): void {
    const share = kept.get().find((one) => one.id === id)
    if (!share) return
    const next = read(share)
    if (!next.text && next.files.every(({ isUploaded }) => isUploaded)) end(next)
    else void keep(kept.get().map((one) => (one === share ? next : one)))
  }

  followShareOwner(({ owner }) => {
    void kept.hydrate().then((shares) => {
      for (const share of shares) if (share.accountKey !== owner.accountKey) end(share)
    })
  })

  return {
    has: async (id: string): Promise<boolean> => (await kept.hydrate()).some((share) => share.id === id),

    /** The head of the queue, for the composer that it is meant for. Throws when the device keeps offering it. */
    async take(id: string): Promise<TakenShare | null> {
      const { head } = shareBatches
      if (inHand.has(id) || head.get()?.id !== id) return null
      inHand.add(id)
      let isTaken = false
      try {
        await kept.hydrate()
        const batch = head.get()
        if (batch?.id !== id || !batch.destination) return null
        const { payloads, destination, owner } = batch
        const files = payloads.filter((payload) => !isSharedText(payload)).map((file, index) => ({ ...file, index }))
        const share = { id, accountKey: owner.accountKey, destination, text: incomingShareText(payloads), files }
        // On the disk first: from then on the device need not have it.
        await kept.set([...kept.get(), share])
        isTaken = shareBatches.consume(id) !== null
        return isTaken ? share : null
      } finally {
        if (!isTaken) {
          inHand.delete(id)
          void keep(kept.get().filter((share) => share.id !== id))
        }
      }
    },

    /** What an earlier run of the app has taken for these destinations and did not bring to an end. */
    async reclaim(destinations: readonly string[]): Promise<TakenShare[]> {
      const shares = await kept.hydrate()
      const { accountKey } = getMobileAuthOwner()
      const left = shares.filter(
        (share) => share.accountKey === accountKey && destinations.includes(share.destination) && !inHand.has(share.id),
      )
      for (const { id } of left) inHand.add(id)
      return Promise.all(
        left.map(async (share) => {
          const isGone = await Promise.all(share.files.map(({ value }) => isMissingShareCopy(value)))
          const files = share.files.filter((_, at) => !isGone[at])
          change(share.id, (now) => ({ ...now, files }))
          return { ...share, files }
        }),
      )
    },

    noteTextStored: (id: string): void => change(id, (share) => ({ ...share, text: '' })),
    noteUploaded: ({ batchId, index }: SharedFilePlace): void =>
      change(batchId, (share) => ({
        ...share,
        files: share.files.map((file) => (file.index === index ? { ...file, isUploaded: true } : file)),
      })),
    /** Taken out of the composer, or sent. */
    forgetFile({ batchId, index }: SharedFilePlace): void {
      change(batchId, (share) => {
        void deleteIncomingSharedFiles(share.files.filter((file) => file.index === index).map(({ value }) => value))
        return { ...share, files: share.files.filter((file) => file.index !== index) }
      })
    },
  }
}

function readTakenShare(value: unknown): TakenShare | null {
  const record = asRecord(value)
  const [id, accountKey, destination] = [record?.id, record?.accountKey, record?.destination].map((name) =>
    readName(name),
  )
  const text = readText(record?.text)
  if (!id || !accountKey || !destination || text === null) return null
  return { id, accountKey, destination, text, files: readFitting(record?.files, readTakenFile) }
}

/** An upload of an earlier run stood in the memory alone: the file goes up again. */
function readTakenFile(entry: unknown): TakenFile | null {
  const record = asRecord(entry)
  const value = readName(record?.value)
  const shareType = readName(record?.shareType)
  const index = readInteger(record?.index)
  const mimeType = readName(record?.mimeType)
  return value && shareType && index !== null ? { value, shareType, index, ...(mimeType && { mimeType }) } : null
}

export const takenShares = createTakenShares()
