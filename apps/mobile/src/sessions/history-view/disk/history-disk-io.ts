import { files } from '@/platform/files/files'

/** Texts under file names, in one folder that the system may empty when space runs out. */
export interface HistoryDiskIO {
  files(): Promise<string[]>
  /** Null when there is no such file. */
  read(name: string): Promise<string | null>
  /** A reader never sees half a file. */
  write(name: string, text: string): Promise<void>
  remove(name: string): Promise<void>
}

export function createHistoryDiskIO(folder = 'history-views-v1'): HistoryDiskIO {
  const root = `${files.cacheDirectory.replace(/\/?$/, '/')}${folder}/`
  return {
    files: () => files.list(root),
    async read(name) {
      try {
        return await files.readText(root + name)
      } catch (error) {
        if (await files.info(root + name)) throw error
        return null
      }
    },
    async write(name, text) {
      const beside = `${root}${name}.tmp`
      try {
        await files.writeText(beside, text)
        await files.rename(beside, root + name)
      } catch (error) {
        await files.remove(beside).catch(() => undefined)
        throw error
      }
    },
    remove: (name) => files.remove(root + name),
  }
}

/** Tries everything; what failed is told at the end. */
export async function attemptAll(work: readonly (() => Promise<unknown>)[], message: string): Promise<void> {
  const outcomes = await Promise.allSettled(work.map(async (attempt) => attempt()))
  const failures = outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason] : []))
  if (failures.length > 1) throw new AggregateError(failures, message)
  if (failures.length > 0) throw failures[0]
}
