/*
 * Answers what the app asks of the chat service at its start. The routes find out who calls
 * through identity; the lists are empty and the change log stands at 0. Only preferences have a
 * table: a GET reads one key of the caller's account, and a POST replaces it if the caller knows
 * its present revision.
 */
import { createHash } from 'node:crypto'
import { CHAT_PATHS } from 'tamber-shared/chat'
import { invalidParams, Refusal } from '../server/reply.ts'
import { type Routes, textField } from '../server/router.ts'
import type { State } from '../state.ts'
import type { Identity } from './identity.ts'

const MIGRATIONS = [
  `CREATE TABLE chat_preferences (
     account_id TEXT NOT NULL, key TEXT NOT NULL, value TEXT NOT NULL, revision INTEGER NOT NULL,
     PRIMARY KEY (account_id, key)) STRICT`,
]

/** The chat service knows people by ids of its own. */
export function chatActorId(accountId: string): string {
  // The id follows from the account alone, so it needs no table and comes out the same each time.
  // Digits 12 and 16 of the hash are skipped and a fixed 4 and a stand in their place, which gives
  // the text the form of a version 4 UUID.
  const hex = createHash('sha256').update(`chat actor ${accountId}`).digest('hex')
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-4${hex.slice(13, 16)}-a${hex.slice(17, 20)}-${hex.slice(20, 32)}`
}

/** What the app reads of the chat service when it starts: somebody without conversations, and their preferences. */
export function chatStartRoutes(state: State, identity: Identity): Routes {
  state.migrate('chat-start', MIGRATIONS)
  const none: Routes[string] = (request) => {
    // Called for its refusal alone: whoever is not signed in gets an error and no empty list.
    identity.caller(request)
    return []
  }
  return {
    'GET /v1/me': (request) => ({
      actor: { id: chatActorId(identity.caller(request).account.id), kind: 'human' },
    }),
    [`GET /v1${CHAT_PATHS.capabilities}`]: (request) => {
      identity.caller(request)
      return {}
    },
    'GET /v1/conversations': none,
    'GET /v1/conversation-list-state': none,
    'GET /v1/actors': none,
    'GET /v1/changes': (request) => {
      identity.caller(request)
      return { cursor: '0', changes: [], hasMore: false, head: '0' }
    },

    'GET /v1/preferences': (request) => {
      const { account } = identity.caller(request)
      const key = request.url.searchParams.get('key') ?? ''
      const sql = 'SELECT key, value, revision FROM chat_preferences WHERE account_id = ? AND key = ?'
      const rows = state.all<{ key: string; value: string; revision: number }>(sql, account.id, key)
      // A key that was never saved gives an empty list. Values are stored as JSON text and must be
      // parsed before they go out.
      return rows.map((row) => ({ ...row, value: JSON.parse(row.value) }))
    },
    'POST /v1/preferences': (request) => {
      const { account } = identity.caller(request)
      const key = textField(request.body, 'key', 128)
      const { expectedRevision, value } = request.body
      if (value === undefined) throw invalidParams('"value" is missing')
      // Revision check and write share one transaction, so that no other write can come between
      // them.
      return state.transaction(() => {
        const sql = 'SELECT revision FROM chat_preferences WHERE account_id = ? AND key = ?'
        // A key without a row counts as revision 0. The first write must therefore expect 0 and
        // stores 1; a second one that still expects 0 gets the 409.
        const revision = state.get<{ revision: number }>(sql, account.id, key)?.revision ?? 0
        if (expectedRevision !== revision) throw new Refusal(409, 'REVISION_CONFLICT', 'Someone else changed this')
        const text = JSON.stringify(value)
        state.run('INSERT OR REPLACE INTO chat_preferences VALUES (?, ?, ?, ?)', account.id, key, text, revision + 1)
        return { key, value, revision: revision + 1 }
      })
    },
  }
}
