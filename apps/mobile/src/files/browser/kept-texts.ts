/*
 * Keeps a limited number of texts in the key-value store, with an index of their keys from oldest
 * to newest write. Writes gather in memory for 500 ms and are then stored together, while reads go
 * straight to the store and don't see what still waits. Storing and clearing share one queue.
 */
import { sleep } from '@/lib/clock'
import { parseJson, readFitting } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { keyValueStore } from '@/platform/storage/key-value-store'

const SCREEN_FIRST_MS = 500

export interface KeptTexts {
  read(key: string): Promise<string | null>
  /** Completes nothing: what cannot be kept is read again next time. */
  write(key: string, text: string | (() => string)): void
  clear(): Promise<void>
}

/** Texts that survive the app, the last `maxEntries` that were written. */
export function createKeptTexts(prefix: string, maxEntries: number): KeptTexts {
  const indexKey = `${prefix}.index`
  const inOrder = createSerialQueue()
  const storedKey = (key: string) => `${prefix}.${encodeURIComponent(key)}`
  const waiting = new Map<string, string | (() => string)>()

  async function storeWaiting(): Promise<void> {
    // Copied and emptied before the first await, so a write during storing starts a new wait and
    // isn't lost.
    const texts = new Map(waiting)
    waiting.clear()
    if (texts.size === 0) return
    const index = readFitting(parseJson((await keyValueStore.getItem(indexKey)) ?? ''), (known) =>
      typeof known === 'string' && !texts.has(known) ? known : null,
    )
    index.push(...texts.keys())
    // With room for two, writing a, b and c leaves b and c in the index and drops a, whose text is
    // then never produced.
    const outdated = index.splice(0, Math.max(0, index.length - maxEntries))
    await keyValueStore.setItem(indexKey, JSON.stringify(index))
    await keyValueStore.multiRemove(outdated)
    for (const [key, text] of texts) {
      if (outdated.includes(key)) continue
      await keyValueStore.setItem(key, typeof text === 'string' ? text : text()).catch(() => undefined)
    }
  }

  return {
    read: (key) => keyValueStore.getItem(storedKey(key)).catch(() => null),
    write(key, text) {
      // What was just read comes onto the screen first.
      if (waiting.size === 0)
        void sleep(SCREEN_FIRST_MS)
          .then(() => inOrder(storeWaiting))
          .catch(() => undefined)
      waiting.set(storedKey(key), text)
    },
    clear() {
      waiting.clear()
      return inOrder(async () => {
        const keys = await keyValueStore.getAllKeys()
        await keyValueStore.multiRemove(keys.filter((key) => key.startsWith(prefix)))
      })
    },
  }
}
