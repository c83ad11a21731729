/*
 * Keeps sign-in sessions in a table and rotates their refresh tokens. Opening a session stores the
 * hash of its first token; each refresh trades a token for a successor derived from it and moves
 * the pair of accepted hashes forward. Ending a session only marks its row, so a later refresh can
 * tell an ended session from an unknown one.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto'
import type { Clock } from 'tamber-shared/clock'
import { Refusal } from '../../server/reply.ts'
import type { State } from '../../state.ts'
import type { TokenUse } from './access-tokens.ts'

/** A device's right to one account (`access`) or to a person's list of accounts (`account`). */
export interface Session {
  id: string
  use: TokenUse
  /** Account id, or the person's id. */
  owner: string
  deviceId: string
  createdAt: number
}

export interface Sessions {
  /** Returns the refresh token. */
  open(use: TokenUse, owner: string, deviceId: string): { session: Session; refreshToken: string }
  /** Trades a refresh token for its successor, or throws the refusal that says why not. */
  refresh(use: TokenUse, refreshToken: string, deviceId: string): { session: Session; refreshToken: string }
  find(id: string): Session | null
  end(id: string): void
  endAllOf(owners: string[]): void
  /** Every refresh token answers `code` from now on; null ends that. */
  refuseRefresh(code: string | null): void
  /** Told the id of every session that ends. */
  onEnded(listener: (sessionId: string) => void): void
}

/**
 * Counted from the last refresh, not from the opening: 180 days without one are 15,552,000,000 ms.
 */
const REFRESH_TOKEN_DAYS = 180
const MIGRATIONS = [
  `CREATE TABLE sessions (
     id TEXT PRIMARY KEY, use TEXT NOT NULL, owner TEXT NOT NULL, device_id TEXT NOT NULL,
     created_at INTEGER NOT NULL, used_at INTEGER NOT NULL, ended INTEGER NOT NULL DEFAULT 0,
     current_token TEXT NOT NULL, next_token TEXT) STRICT`,
]

interface SessionRow {
  id: string
  use: TokenUse
  owner: string
  device_id: string
  created_at: number
  used_at: number
  ended: number
  /**
   * Hash of the token last traded in, or of the first token while none has been.
   */
  current_token: string
  /**
   * Hash of the successor handed out last; null until the first refresh, and no hash equals null.
   */
  next_token: string | null
}

const hash = (token: string) => createHash('sha256').update(token).digest('base64url')
const refused = (code: string, message: string) => new Refusal(401, code, message)

export function createSessions(state: State, clock: Clock, deriveSecret: (text: string) => string): Sessions {
  state.migrate('sessions', MIGRATIONS)
  // Held in memory only, so it is gone after a restart.
  let refusal: string | null = null
  const endedListeners: ((sessionId: string) => void)[] = []
  const end = (id: string) => {
    // The condition `ended = 0` makes a second end change no row, so listeners hear of a session
    // once.
    if (state.run('UPDATE sessions SET ended = 1 WHERE id = ? AND ended = 0', id) === 0) return
    for (const listener of endedListeners) listener(id)
  }
  const toSession = (row: SessionRow): Session => ({
    id: row.id,
    use: row.use,
    owner: row.owner,
    deviceId: row.device_id,
    createdAt: row.created_at,
  })

  return {
    open(use, owner, deviceId) {
      const session: Session = { id: randomUUID(), use, owner, deviceId, createdAt: clock.now() }
      // The id in front lets `refresh` find the row, and a UUID has no dot that could confuse the
      // split.
      const refreshToken = `${session.id}.${randomBytes(32).toString('base64url')}`
      state.run(
        `INSERT INTO sessions (id, use, owner, device_id, created_at, used_at, current_token)
         VALUES (?, ?, ?, ?, ?, ?, ?)`,
        session.id,
        use,
        owner,
        deviceId,
        session.createdAt,
        session.createdAt,
        hash(refreshToken),
      )
      return { session, refreshToken }
    },

    refresh(use, refreshToken, deviceId) {
      if (refusal) throw refused(refusal, 'Refused on request')
      const id = refreshToken.split('.')[0] ?? ''
      // The use must match too: an `account` token offered as `access` is answered as unknown.
      const row = state.get<SessionRow>('SELECT * FROM sessions WHERE id = ? AND use = ?', id, use)
      if (!row) throw refused('INVALID_REFRESH_TOKEN', 'The refresh token is not known')
      // Checked before the hash, so even a token replaced long ago answers SESSION_REVOKED once
      // the session has ended.
      if (row.ended) throw refused('SESSION_REVOKED', 'The session has ended')
      const given = hash(refreshToken)
      // Opened with A, a session accepts A alone. A is traded for B: A and B pass. B is traded for
      // C: B and C pass, and A is refused.
      if (given !== row.current_token && given !== row.next_token)
        throw refused('REFRESH_TOKEN_REVOKED', 'The refresh token has been replaced')
      if (row.device_id !== deviceId) throw refused('DEVICE_MISMATCH', 'The session belongs to another device')
      if (clock.now() - row.used_at > REFRESH_TOKEN_DAYS * 86_400_000)
        throw refused('REFRESH_TOKEN_EXPIRED', 'The session was not used for too long')
      // The successor follows from the token itself: whoever lost an answer gets the same one again, and the old token
      // stays good until this successor is used.
      const successor = `${id}.${deriveSecret(refreshToken)}`
      // Whichever token came in becomes the current one. The old token sent again writes the same
      // pair and only moves `used_at`.
      state.run(
        'UPDATE sessions SET current_token = ?, next_token = ?, used_at = ? WHERE id = ?',
        given,
        hash(successor),
        clock.now(),
        id,
      )
      return { session: toSession(row), refreshToken: successor }
    },

    find(id) {
      const row = state.get<SessionRow>('SELECT * FROM sessions WHERE id = ? AND ended = 0', id)
      return row ? toSession(row) : null
    },
    end,
    endAllOf(owners) {
      // Ends the rows one by one, because a single UPDATE for all would tell the listeners
      // nothing.
      for (const owner of owners)
        for (const { id } of state.all<SessionRow>('SELECT * FROM sessions WHERE owner = ? AND ended = 0', owner))
          end(id)
    },
    onEnded: (listener) => void endedListeners.push(listener),
    refuseRefresh(code) {
      refusal = code
    },
  }
}
