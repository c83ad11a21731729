/** Texts under text keys; survives the app. For preferences, caches and drafts, never for secrets. */
export interface KeyValueStore {
  getItem(key: string): Promise<string | null>
  setItem(key: string, value: string): Promise<void>
  removeItem(key: string): Promise<void>
  getAllKeys(): Promise<string[]>
  multiRemove(keys: readonly string[]): Promise<void>
}
