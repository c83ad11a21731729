/*
 * Saves unsent page content as JSON under a shared prefix, the fixed `place` and the page's own
 * key. Calls on one drafts object run in turn, so a `get` made after a `set` sees its value.
 * Clearing removes the drafts of all places and does not wait for those queues.
 */
import { PLUGIN_PAGE_MAX_MESSAGE_BYTES } from 'tamber-shared/plugin-records/surfaces'
import { CodedError } from '@/lib/coded-error'
import { createSerialQueue } from '@/lib/serial-queue'
import { keyValueStore } from '@/platform/storage/key-value-store'

const KEY_PREFIX = 'zephyn.pluginDraft.v1.'

/** What is written on a plugin's page and not sent yet; nobody else's page can name it. */
export function createPluginDrafts(place: readonly string[], assertOpen: () => void) {
  const inTurn = createSerialQueue()
  // Encoding as an array keeps the parts apart: `["a","b"]` and `["a,b"]` stay different keys.
  const keyOf = (key: string) => KEY_PREFIX + JSON.stringify([...place, key])
  return {
    get: (key: string): Promise<unknown> =>
      inTurn(async () => {
        assertOpen()
        const text = await keyValueStore.getItem(keyOf(key))
        // Asked again because the place may have closed during the storage read.
        assertOpen()
        return text === null ? null : JSON.parse(text)
      }),
    set: (key: string, value: unknown): Promise<void> =>
      inTurn(async () => {
        assertOpen()
        const text = JSON.stringify(value)
        // `JSON.stringify` returns undefined for a function or undefined, which is refused with
        // the same error.
        if (text === undefined || text.length > PLUGIN_PAGE_MAX_MESSAGE_BYTES)
          throw new CodedError('PLUGIN_DRAFT_TOO_LARGE')
        await keyValueStore.setItem(keyOf(key), text)
      }),
  }
}
export type PluginDrafts = ReturnType<typeof createPluginDrafts>

export async function clearPluginDrafts(): Promise<void> {
  const keys = await keyValueStore.getAllKeys()
  await keyValueStore.multiRemove(keys.filter((key) => key.startsWith(KEY_PREFIX)))
}
