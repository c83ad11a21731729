/*
 * Backs named text stores under Node. The environment variable is read at each call, not once, and
 * decides there between the map and the folder. Keys are percent-encoded, so that one with a slash
 * is still a single file name.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Texts in memory, or one file each below `ZEPHYN_STATE_DIR` when it is set, so that a killed process finds them again. */
export function durableTexts(name: string) {
  const memory = new Map<string, string>()
  const folder = () => (process.env.ZEPHYN_STATE_DIR ? join(process.env.ZEPHYN_STATE_DIR, name) : null)
  const fileOf = (root: string, key: string) => join(root, encodeURIComponent(key))
  return {
    async getItem(key: string): Promise<string | null> {
      const root = folder()
      if (!root) return memory.get(key) ?? null
      try {
        return readFileSync(fileOf(root, key), 'utf8')
      } catch {
        // A failed read counts as an absent key, as before the first write.
        return null
      }
    },
    async setItem(key: string, value: string): Promise<void> {
      const root = folder()
      if (!root) return void memory.set(key, value)
      mkdirSync(root, { recursive: true })
      // The text is written beside its place and then renamed, which replaces the old file in one
      // step: a kill leaves the old text or the new one, not half of one. Key 'a/b' goes through
      // '.a%2Fb.new' to 'a%2Fb'.
      const beside = join(root, `.${encodeURIComponent(key)}.new`)
      writeFileSync(beside, value)
      renameSync(beside, fileOf(root, key))
    },
    async removeItem(key: string): Promise<void> {
      const root = folder()
      if (root) rmSync(fileOf(root, key), { force: true })
      else memory.delete(key)
    },
    async getAllKeys(): Promise<string[]> {
      const root = folder()
      if (!root) return [...memory.keys()]
      try {
        // Leaves out the files of writes that were cut short.
        return readdirSync(root)
          .filter((file) => !file.startsWith('.'))
          .map(decodeURIComponent)
      } catch {
        return []
      }
    },
  }
}
