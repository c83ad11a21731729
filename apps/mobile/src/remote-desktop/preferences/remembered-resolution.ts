/*
 * Stores, per computer and display, the resolution somebody settled on as JSON in the key-value
 * store, and checks it field by field when it is read back. Writes and reads share one serial
 * queue. A failure on either side is swallowed: a write still resolves, and a read gives null, the
 * same as when nothing is stored.
 */
import { asRecord, parseJson } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { keyValueStore } from '@/platform/storage/key-value-store'

interface Size {
  width: number
  height: number
}
/** How somebody likes to see one display: in one of its own modes, or in the shape of this phone. */
export type RememberedResolution =
  (Size & { kind: 'mode'; modeId: string }) | (Size & { kind: 'fit'; viewport: Size; window?: Size })

/** One after the other: who reads right after a change reads that change. */
const inTurn = createSerialQueue()
const keyOf = (deviceId: string, displayId: string) =>
  `zephyn.mobile.remote-desktop.resolution.v1.${encodeURIComponent(deviceId)}.${encodeURIComponent(displayId)}`

/**
 * Both sides have to be whole numbers above zero, so one bad side such as 0, 1.5 or "800" makes
 * the whole size null.
 */
function readSize(value: unknown): Size | null {
  const { width, height } = asRecord(value) ?? {}
  const isSide = (side: unknown): side is number => Number.isSafeInteger(side) && Number(side) > 0
  return isSide(width) && isSide(height) ? { width, height } : null
}

export const rememberResolution = (
  deviceId: string,
  displayId: string,
  record: RememberedResolution | null,
): Promise<void> =>
  inTurn(() => {
    // A null record removes the entry instead of storing an empty one.
    const key = keyOf(deviceId, displayId)
    return record ? keyValueStore.setItem(key, JSON.stringify(record)) : keyValueStore.removeItem(key)
  }).catch(() => undefined)

export const readRememberedResolution = (deviceId: string, displayId: string): Promise<RememberedResolution | null> =>
  inTurn(async () => {
    const record = asRecord(parseJson((await keyValueStore.getItem(keyOf(deviceId, displayId))) ?? ''))
    const size = readSize(record)
    if (!record || !size) return null
    if (record.kind === 'mode' && typeof record.modeId === 'string')
      return { kind: 'mode' as const, modeId: record.modeId, ...size }
    // A fit record without a valid viewport is dropped, while a bad or absent window is only left
    // out of the result.
    const viewport = readSize(record.viewport)
    const window = readSize(record.window)
    return record.kind === 'fit' && viewport
      ? { kind: 'fit' as const, ...size, viewport, ...(window && { window }) }
      : null
  }).catch(() => null)
