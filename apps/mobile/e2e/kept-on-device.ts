/*
 * Polls one of the app's IndexedDB databases from inside the page until a key or a value contains
 * the given words. Tests call it before they reload or cut the network, when the next start
 * depends on what was stored.
 */
import type { Page } from '@playwright/test'
import { expect } from './world'

/** Waits until the app has written something: it does so a moment after it was shown, and nothing on the screen tells. */
export async function untilKept(page: Page, among: 'key-value' | 'files', words: string): Promise<void> {
  const isKept = () =>
    page.evaluate(
      async ([database, wanted]) => {
        const settled = <Result>(request: IDBRequest<Result>) =>
          new Promise<Result>((resolve, reject) => {
            request.onsuccess = () => resolve(request.result)
            request.onerror = () => reject(request.error)
          })
        const opened = await settled(indexedDB.open(database))
        const records = opened.transaction('records').objectStore('records')
        // Both requests are placed before either is awaited, so the transaction cannot end between
        // them.
        const [keys, values] = await Promise.all([settled(records.getAllKeys()), settled(records.getAll())])
        opened.close()
        // A blob's text can only be read asynchronously; other values are compared as strings.
        const texts = values.map((value) => (value.content instanceof Blob ? value.content.text() : String(value)))
        return [...keys.map(String), ...(await Promise.all(texts))].some((text) => text.includes(wanted))
      },
      [`zephyn.${among}`, words] as const,
    )
  await expect.poll(isKept).toBe(true)
}
