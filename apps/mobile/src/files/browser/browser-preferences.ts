/*
 * Persists one view and one sort order for all folders, and checks stored text before it is used.
 */
import { createPersistedValue } from '@/lib/persisted-value'
import { asRecord, parseJson } from '@/lib/read-record'
import { keyValueStore } from '@/platform/storage/key-value-store'
import type { FileSort } from './file-browser-items'

export interface FileBrowserPrefs {
  view: 'grid' | 'list'
  sort: FileSort
}
export const DEFAULT_FILE_BROWSER_PREFS: FileBrowserPrefs = { view: 'grid', sort: 'name' }

/** How the user likes to see folders, all of them. */
export const fileBrowserPrefs = createPersistedValue<FileBrowserPrefs>({
  storage: keyValueStore,
  key: 'zqt.fileBrowserPrefs.v1.all',
  fallback: DEFAULT_FILE_BROWSER_PREFS,
  parse(text) {
    const stored = asRecord(parseJson(text))
    if (!stored) return null
    const { view, sort } = stored
    // Each field is mended by itself, so an unknown value does not cost the other: a view of
    // "list" with a sort of "type" becomes list by name.
    return { view: view === 'list' ? 'list' : 'grid', sort: sort === 'mtime' || sort === 'size' ? sort : 'name' }
  },
})
