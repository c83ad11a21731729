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

  async function touch(key: string): Promise<void> {
    const index = readFitting(parseJson((await keyValueStore.getItem(indexKey)) ?? ''), (known) =>
      typeof known === 'string' && known !== key ? known : null,
    )
    const outdated = index.splice(0, Math.max(0, index.length + 1 - maxEntries))
    await keyValueStore.setItem(indexKey, JSON.stringify([...index, key]))
    await keyValueStore.multiRemove(outdated)
  }

  return {
    read: (key) => keyValueStore.getItem(storedKey(key)).catch(() => null),
    write(key, text) {
      inOrder(async () => {
        // What was just read comes onto the screen first.
        await sleep(SCREEN_FIRST_MS)
        await keyValueStore.setItem(storedKey(key), typeof text === 'string' ? text : text())
        await touch(storedKey(key))
      }).catch(() => undefined)
    },
    clear: () =>
      inOrder(async () => {
        const keys = await keyValueStore.getAllKeys()
        await keyValueStore.multiRemove(keys.filter((key) => key.startsWith(prefix)))
      }),
  }
}
