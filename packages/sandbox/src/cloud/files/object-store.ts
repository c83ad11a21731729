/*
 * Stores each object as a file in one folder, with its key, size, type and age as a row in the
 * database. The row decides whether an object exists: `write` adds it after the file is complete,
 * and `remove` deletes it before the file. Objects have a limited lifetime, which `find` applies
 * on each lookup; the old files themselves are cleared away when something new is written.
 */
import { createHash, randomUUID } from 'node:crypto'
import { createReadStream, createWriteStream } from 'node:fs'
import { mkdir, open, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { UPLOADED_OBJECT_LIFETIME_MS } from 'tamber-shared/attachments'
import type { Clock } from 'tamber-shared/clock'
import type { State } from '../../state.ts'

export interface StoredObject {
  key: string
  size: number
  contentType: string
}

/**
 * A class of its own, so that the upload route can tell this case by `instanceof` and rethrow the
 * rest.
 */
export class ObjectTooLargeError extends Error {}

/** Files in a folder, what they are in the state. An upload shows only when it is complete. */
export interface ObjectStore {
  find(key: string): StoredObject | null
  list(): StoredObject[]
  /** Fails with `ObjectTooLargeError` as soon as more than `limit` bytes came. */
  write(key: string, contentType: string, content: Readable | Uint8Array, limit: number): Promise<void>
  /**
   * Both ends of the range are included, as `createReadStream` takes them.
   */
  read(key: string, range?: { start: number; end: number }): Readable
  bytes(key: string): Promise<Uint8Array>
  remove(key: string): Promise<void>
}

const MIGRATIONS = [
  `CREATE TABLE objects (
     key TEXT PRIMARY KEY, size INTEGER NOT NULL, content_type TEXT NOT NULL, created_at INTEGER NOT NULL) STRICT`,
]

export function createObjectStore(state: State, clock: Clock, folder: string): ObjectStore {
  state.migrate('objects', MIGRATIONS)
  // Keys hold slashes and may be long. Their hash is a flat name of 64 hex digits, the same each
  // time for the same key, and cannot lead out of the folder.
  const fileOf = (key: string) => join(folder, createHash('sha256').update(key).digest('hex'))

  async function remove(key: string): Promise<void> {
    // Row first: if the process stops in between, a file is left that nobody finds. The other way
    // round, `find` would report an object whose file is gone.
    state.run('DELETE FROM objects WHERE key = ?', key)
    // With `force` a file that is missing already is no error.
    await rm(fileOf(key), { force: true })
  }
  const removeOld = async () => {
    const oldest = clock.now() - UPLOADED_OBJECT_LIFETIME_MS
    for (const { key } of state.all<{ key: string }>('SELECT key FROM objects WHERE created_at < ?', oldest))
      await remove(key)
  }

  return {
    find(key) {
      const row = state.get<{ size: number; content_type: string; created_at: number }>(
        'SELECT * FROM objects WHERE key = ?',
        key,
      )
      // Uses the same age limit as `removeOld`, so an expired object is gone for readers even if
      // no later write has cleared it away.
      if (!row || row.created_at < clock.now() - UPLOADED_OBJECT_LIFETIME_MS) return null
      return { key, size: row.size, contentType: row.content_type }
    },
    list: () =>
      state
        .all<{ key: string; size: number; content_type: string }>('SELECT * FROM objects ORDER BY created_at')
        .map(({ key, size, content_type: contentType }) => ({ key, size, contentType })),
    async write(key, contentType, content, limit) {
      await mkdir(folder, { recursive: true })
      await removeOld()
      // Lies in the same folder, so the rename stays within one file system and replaces the
      // target in one step. The random name keeps two uploads of the same key from writing into
      // one file.
      const part = join(folder, `${randomUUID()}.part`)
      let size = 0
      try {
        if (content instanceof Uint8Array) {
          size = content.byteLength
          if (size > limit) throw new ObjectTooLargeError()
          await writeFile(part, content)
        } else {
          // Counts while the data passes through. With a limit of 10 and pieces of 6 and 6 bytes,
          // the second makes 12 and throws before it is passed on; `pipeline` then closes the
          // streams and rejects.
          const counted = async function* (source: AsyncIterable<Buffer>) {
            for await (const piece of source) {
              size += piece.length
              if (size > limit) throw new ObjectTooLargeError()
              yield piece
            }
          }
          await pipeline(content, counted, createWriteStream(part))
        }
        await rename(part, fileOf(key))
      } catch (error) {
        // Clears the partial file after any failure, also when the sender breaks off. An earlier
        // object under the same key is untouched, since the rename did not take place.
        await rm(part, { force: true })
        throw error
      }
      // Comes after the rename, so a new key is found only once its file is complete. Replacing an
      // existing row also renews its creation time and with it the lifetime.
      state.run('INSERT OR REPLACE INTO objects VALUES (?, ?, ?, ?)', key, size, contentType, clock.now())
    },
    read: (key, range) => createReadStream(fileOf(key), range),
    bytes: (key) => readFile(fileOf(key)),
    remove,
  }
}

/** For checks at start: the folder must take files. */
export async function checkWritable(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true })
  const probe = join(folder, `.probe-${randomUUID()}`)
  // Opening for writing creates the file, so a folder that takes none makes this throw. The handle
  // is closed before the probe is deleted.
  await (await open(probe, 'w')).close()
  await rm(probe, { force: true })
}
