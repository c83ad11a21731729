/*
 * Wraps an outbox store so that a write meeting a full disk calls makeRoom and is tried a second
 * time. Reads and removals pass straight through.
 */
import { i18n } from '@/i18n/i18n'
import { errorMessage, WordedError } from '@/lib/coded-error'
import type { OutboxStore } from './durable-outbox'

export const isStoreFullError = (error: unknown): boolean =>
  /SQLITE_FULL|database or disk is full/i.test(errorMessage(error))

/** A write that finds no room makes some, once, and then says so in words that the user understands. */
export function withStoreFullRecovery(store: OutboxStore, makeRoom: () => Promise<unknown>): OutboxStore {
  return {
    getAllKeys: () => store.getAllKeys(),
    getItem: (key) => store.getItem(key),
    removeItem: (key) => store.removeItem(key),
    async setItem(key, value) {
      try {
        return await store.setItem(key, value)
      } catch (error) {
        if (!isStoreFullError(error)) throw error
      }
      // A failure to make room is swallowed and the write is tried again regardless; the outcome
      // of that write decides.
      await makeRoom().catch(() => undefined)
      try {
        await store.setItem(key, value)
      } catch (error) {
        // Only a store that is still full gets the worded error, with the original kept as its
        // cause.
        if (!isStoreFullError(error)) throw error
        throw new WordedError(i18n.t('session.screen.localStorageFull'), { cause: error })
      }
    },
  }
}
