/*
 * Keeps a record for each file in a room and hands out signed addresses for its bytes, which do
 * not pass through here. `create` stores a row with `sealed` 0 and gives an upload address, `seal`
 * compares the stored object with the promised size and sets 1, and `isSealed` is what the message
 * route asks before it accepts a media block. Row and object are tied by a key made of room and
 * id.
 */
import { randomUUID } from 'node:crypto'
import { invalidParams, notFound } from '../../server/reply.ts'
import { type RequestContext, textField } from '../../server/router.ts'
import type { State } from '../../state.ts'
import type { ObjectStore } from '../files/object-store.ts'

const MIGRATIONS = [
  `CREATE TABLE chat_media (
     id TEXT PRIMARY KEY, room_id TEXT NOT NULL, name TEXT NOT NULL, type TEXT NOT NULL, size INTEGER NOT NULL,
     sealed INTEGER NOT NULL) STRICT`,
]
const MAX_BYTES = 104_857_600

/** Gives the address under which an object can be read or written for a while. */
export type SignObject = (request: RequestContext, method: 'GET' | 'PUT', key: string, size?: number) => { url: string }

interface Medium {
  id: string
  room_id: string
  name: string
  type: string
  size: number
  sealed: number
}
export type ChatMedia = ReturnType<typeof createChatMedia>

/** Files that messages carry: named first, then uploaded, then sealed; only then may a message show them. */
export function createChatMedia(state: State, objects: Pick<ObjectStore, 'find'>, sign: SignObject) {
  state.migrate('chat-media', MIGRATIONS)
  const keyOf = ({ room_id, id }: Pick<Medium, 'room_id' | 'id'>) => `chat/${room_id}/${id}`
  // Both id and room must match, so the id of a file from another room is answered as unknown.
  const find = (roomId: string, id: string): Medium => {
    const medium = state.get<Medium>('SELECT * FROM chat_media WHERE id = ? AND room_id = ?', id, roomId)
    if (!medium) throw notFound('This file is not known')
    return medium
  }
  return {
    create(request: RequestContext, roomId: string) {
      const { size } = request.body
      // `isSafeInteger` is false for strings, fractions and a missing value, which is why the
      // casts after it hold. Both ends count: 1 and MAX_BYTES pass.
      if (!Number.isSafeInteger(size) || (size as number) < 1 || (size as number) > MAX_BYTES)
        throw invalidParams(`"size" must be a number from 1 to ${MAX_BYTES}`)
      const medium = { id: randomUUID(), room_id: roomId, size: size as number }
      const [name, type] = [textField(request.body, 'name', 255), textField(request.body, 'type', 255)]
      // The values follow the column order of the table; the closing 0 is `sealed`.
      state.run('INSERT INTO chat_media VALUES (?, ?, ?, ?, ?, 0)', medium.id, roomId, name, type, medium.size)
      return { id: medium.id, uploadUrl: sign(request, 'PUT', keyOf(medium), medium.size).url }
    },
    seal(roomId: string, id: string): void {
      const medium = find(roomId, id)
      // A missing object gives `undefined`, which equals no size, so an upload that never came is
      // refused like a partial one.
      if (objects.find(keyOf(medium))?.size !== medium.size) throw invalidParams('The file has not arrived whole')
      state.run('UPDATE chat_media SET sealed = 1 WHERE id = ?', id)
    },
    read(request: RequestContext, roomId: string, id: string) {
      const medium = find(roomId, id)
      const { name, type, size } = medium
      return { name, type, size, url: sign(request, 'GET', keyOf(medium)).url }
    },
    isSealed: (roomId: string, id: string) =>
      state.get('SELECT id FROM chat_media WHERE id = ? AND room_id = ? AND sealed = 1', id, roomId) !== undefined,
  }
}
