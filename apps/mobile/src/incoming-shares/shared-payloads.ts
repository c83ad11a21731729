import { errorMessage } from '@/lib/coded-error'
import { log } from '@/lib/log'
import { asRecord, readName, readText } from '@/lib/read-record'
import { findIncomingShares } from '@/platform/device/incoming-shares'
import type { IncomingShareModule } from '@/platform/device/incoming-shares-types'
import { isMissingShareCopy, sharedCopyAt } from './share-files'

export interface SharedPayload {
  /** The text, the link, or where the copied file lies. */
  value: string
  shareType: string
  mimeType?: string
}
/** One share, as it waits in the device's own module. */
export interface WaitingShare {
  /** Names the share. */
  id: string
  payloads: SharedPayload[]
  /** Takes it out of the module. Throws when it stays there. */
  acknowledge(): void
  /** The same for one that nobody gets. It is never offered again, even if the module keeps it. */
  discard(): void
}

export const isSharedText = ({ shareType }: SharedPayload): boolean => shareType === 'text' || shareType === 'url'
export const sharedFileUris = (payloads: readonly SharedPayload[]): string[] =>
  payloads.filter((payload) => !isSharedText(payload)).map(({ value }) => value)

function parseSnapshot(snapshot: string): { id: string; entries: unknown[] } {
  const value: unknown = JSON.parse(snapshot)
  if (Array.isArray(value)) return { id: snapshot, entries: value }
  const record = asRecord(value)
  const id = readName(record?.id)
  if (record?.version !== 1 || !id || !Array.isArray(record.payloads))
    throw new Error('INCOMING_SHARE_INVALID_SNAPSHOT')
  return { id, entries: record.payloads }
}

function readPayload(entry: unknown): SharedPayload | null {
  const record = asRecord(entry)
  const value = readText(record?.value)
  const mimeType = readText(record?.mimeType)
  return value === null ? null : { value, shareType: readText(record?.type) ?? 'file', ...(mimeType && { mimeType }) }
}

/** The device's share module as the app sees it. A share that was dropped is never offered again, even if it stays. */
export class SharedPayloadSource {
  private readonly device: IncomingShareModule | null
  private discarded = ''

  constructor(device = findIncomingShares()) {
    this.device = device
  }

  /** The share that waits, or null. One that can't be read is dropped, since it would hold up every later one. */
  async read(): Promise<WaitingShare | null> {
    const { device } = this
    let dropped = ''
    for (;;) {
      const snapshot = device && ((await device.readSnapshotAsync?.()) ?? device.readSnapshot())
      if (!snapshot) {
        this.discarded = ''
        return null
      }
      const share = snapshot === this.discarded ? null : await this.open(snapshot)
      if (share) {
        this.discarded = ''
        return share
      }
      // The next may wait behind it.
      if (snapshot === dropped || !this.discard(snapshot)) return null
      dropped = snapshot
    }
  }

  /** For a share that the device can't even hand over. */
  rejectUnreadable(): void {
    try {
      this.device?.rejectUnreadableSnapshot?.()
    } catch {
      // It is asked again before the next share is offered.
    }
  }

  private async open(snapshot: string): Promise<WaitingShare | null> {
    try {
      const { id, entries } = parseSnapshot(snapshot)
      const payloads: SharedPayload[] = []
      for (const payload of entries.flatMap((entry) => readPayload(entry) ?? [])) {
        const isThere =
          isSharedText(payload) || (sharedCopyAt(payload.value) && !(await isMissingShareCopy(payload.value)))
        if (isThere) payloads.push(payload)
      }
      if (payloads.length === 0) return null
      return { id, payloads, acknowledge: () => this.clear(snapshot), discard: () => void this.discard(snapshot) }
    } catch (error) {
      log('warn', 'files', 'A share could not be read', { reason: errorMessage(error) })
      return null
    }
  }

  private clear(snapshot: string): void {
    const { device } = this
    if (!device) return
    try {
      // Another share may have taken its place, which is as good.
      if (device.clearSnapshot(snapshot) || device.readSnapshot() !== snapshot) return
    } catch (error) {
      log('warn', 'files', 'Incoming share acknowledgement failed', { reason: errorMessage(error) })
    }
    throw new Error('INCOMING_SHARE_ACK_FAILED')
  }

  private discard(snapshot: string): boolean {
    this.discarded = snapshot
    try {
      if (this.device?.discardSnapshot) this.device.discardSnapshot(snapshot)
      else this.clear(snapshot)
      this.discarded = ''
      return true
    } catch {
      // Tried again when it is read the next time.
      return false
    }
  }
}
