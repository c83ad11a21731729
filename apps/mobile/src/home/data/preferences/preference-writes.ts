import { parseJson } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { keyValueStore } from '@/platform/storage/key-value-store'

const queue = createSerialQueue()

/** Reads, changes and writes in one turn: two quick changes of different members both survive. */
export const writePreferences = (key: string, change: (stored: unknown) => object): Promise<void> =>
  queue(async () => {
    const stored = await keyValueStore.getItem(key)
    await keyValueStore.setItem(key, JSON.stringify(change(parseJson(stored ?? ''))))
  })
