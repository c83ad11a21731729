/*
 * Holds objects for a recipient as files in one folder, with a table row for each that names
 * sender, recipient and full size. An object is created empty, filled piece by piece by its sender
 * and read in ranges by either side. Pieces, reads and removals by a device first look up the row
 * and compare the device with it. Expired objects are cleared when a new one is created, not by a
 * timer.
 */
import { randomUUID } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { mkdir, open, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import type { Clock } from 'tamber-shared/clock'
import { MAX_MEDIA_OBJECT_BYTES } from 'tamber-shared/skein'
import { invalidParams, notFound } from '../../server/reply.ts'
import type { State } from '../../state.ts'

/**
 * Seven days from creation.
 */
const LIFETIME_MS = 7 * 86_400_000
const MIGRATIONS = [
  `CREATE TABLE skein_media (
     id TEXT PRIMARY KEY, sender TEXT NOT NULL, recipient TEXT NOT NULL, size INTEGER NOT NULL,
     created_at INTEGER NOT NULL) STRICT`,
]
interface Row {
  id: string
  sender: string
  recipient: string
  size: number
}

/** Encrypted objects on their way from one device to another: only those two get at them. */
export function createMediaStore(state: State, clock: Clock, folder: string) {
  state.migrate('skein_media', MIGRATIONS)
  const fileOf = (id: string) => join(folder, id)

  // A missing row and a stranger's object give the same error. With isSender set, the recipient is
  // turned away as well.
  const find = (id: string, deviceId: string, isSender = false): Row => {
    const row = state.get<Row>('SELECT * FROM skein_media WHERE id = ?', id)
    if (row?.sender !== deviceId && (isSender || row?.recipient !== deviceId))
      throw notFound('This object is not there')
    return row as Row
  }
  const remove = async (id: string) => {
    // The row goes first, so the object can't be found any more while its file is being deleted.
    // With `force`, a file that is already gone is no error.
    state.run('DELETE FROM skein_media WHERE id = ?', id)
    await rm(fileOf(id), { force: true })
  }

  return {
    async create(sender: string, recipient: string, size: unknown): Promise<string> {
      if (!Number.isSafeInteger(size) || (size as number) < 1 || (size as number) > MAX_MEDIA_OBJECT_BYTES)
        throw invalidParams('"size" must be the size of an encrypted object')
      const old = state.all<Row>('SELECT * FROM skein_media WHERE created_at < ?', clock.now() - LIFETIME_MS)
      for (const { id } of old) await remove(id)
      const id = randomUUID()
      await mkdir(folder, { recursive: true })
      // The empty file has to exist from the start: append asks for its size and opens it with
      // "r+", which creates nothing.
      await (await open(fileOf(id), 'w')).close()
      state.run('INSERT INTO skein_media VALUES (?, ?, ?, ?, ?)', id, sender, recipient, Number(size), clock.now())
      return id
    },
    /** Gives how much is there. Pieces come in order; one that was sent twice counts once. */
    async append(id: string, sender: string, offset: number, bytes: Uint8Array): Promise<number> {
      const { size } = find(id, sender, true)
      const held = (await stat(fileOf(id))).size
      // No gaps and nothing beyond the announced size. With 100 bytes held, offset 100 continues,
      // offset 60 writes over what is there, and offset 101 is refused.
      if (!Number.isSafeInteger(offset) || offset < 0 || offset > held || offset + bytes.length > size)
        throw invalidParams('This piece does not fit')
      // "r+" writes in place without cutting the file, so a repeated early piece leaves the later
      // bytes alone.
      const file = await open(fileOf(id), 'r+')
      try {
        await file.write(bytes, 0, bytes.length, offset)
      } finally {
        await file.close()
      }
      // Repeating the first 50 of 100 held bytes still gives 100.
      return Math.max(held, offset + bytes.length)
    },
    /** The bytes from `start` to `end`, both included. */
    read(id: string, reader: string, start: number, end: number): { content: Readable; size: number } {
      const { size } = find(id, reader)
      // Since `end` is included, the last one allowed is size - 1. The size is the announced one.
      if (start > end || end >= size) throw invalidParams('This range is not in the object')
      return { content: createReadStream(fileOf(id), { start, end }), size }
    },
    /** Its recipient is done with it, or its sender changed their mind. */
    async remove(id: string, deviceId: string): Promise<void> {
      await remove(find(id, deviceId).id)
    },
  }
}
