/*
 * Remembers the answer to a write under actor, path and operation id, so that a repeat gets the
 * stored answer and `work` does not run again. A repeat with another body is refused.
 */
import { createHash } from 'node:crypto'
import { Refusal } from '../../server/reply.ts'
import type { State } from '../../state.ts'

const MIGRATIONS = [
  `CREATE TABLE chat_operations (
     actor_id TEXT NOT NULL, path TEXT NOT NULL, id TEXT NOT NULL, body TEXT NOT NULL, answer TEXT NOT NULL,
     PRIMARY KEY (actor_id, path, id)) STRICT`,
]

/** A write that is sent again under its name is answered like the first time, and done once. */
export interface Operations {
  once(actorId: string, path: string, id: string, body: object, work: () => unknown): unknown
}

export function createOperations(state: State): Operations {
  state.migrate('chat-operations', MIGRATIONS)
  return {
    once(actorId, path, id, body, work) {
      const digest = createHash('sha256').update(JSON.stringify(body)).digest('hex')
      const sql = 'SELECT body, answer FROM chat_operations WHERE actor_id = ? AND path = ? AND id = ?'
      // `work` and the record of its answer share one transaction: if `work` throws, no answer is
      // kept and the same name can be tried again.
      return state.transaction(() => {
        const done = state.get<{ body: string; answer: string }>(sql, actorId, path, id)
        if (done && done.body !== digest) throw new Refusal(409, 'OPERATION_CONFLICT', 'This name was used otherwise')
        if (done) return JSON.parse(done.answer)
        // `JSON.stringify(undefined)` gives no text, and the `answer` column must not be null, so
        // work without a result is answered with `{}`.
        const answer = work() ?? {}
        state.run(
          'INSERT INTO chat_operations VALUES (?, ?, ?, ?, ?)',
          actorId,
          path,
          id,
          digest,
          JSON.stringify(answer),
        )
        return answer
      })
    },
  }
}
