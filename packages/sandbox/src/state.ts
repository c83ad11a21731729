import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite'

/**
 * Everything that survives a restart, in one SQLite file. Each topic owns its tables (named after it) and the list of
 * statements that made them: append to that list, never change an entry that has run somewhere.
 */
export interface State {
  readonly db: DatabaseSync
  /** Brings the tables of one topic up to date. Call it once, before the first query. */
  migrate(topic: string, steps: readonly string[]): void
  all<Row = Record<string, unknown>>(sql: string, ...values: SQLInputValue[]): Row[]
  get<Row = Record<string, unknown>>(sql: string, ...values: SQLInputValue[]): Row | undefined
  run(sql: string, ...values: SQLInputValue[]): number
  /** All or nothing. May stand inside another transaction. */
  transaction<Result>(work: () => Result): Result
  close(): void
}

const SQLITE_BUSY = 5

export class StateFileError extends Error {}

/** `file` may be ':memory:'. A file that is no sound database is left as it is and refused. */
export function openState(file: string): State {
  let db: DatabaseSync | null = null
  try {
    if (file !== ':memory:') mkdirSync(dirname(file), { recursive: true })
    db = new DatabaseSync(file, { timeout: 500 })
    const check = db.prepare('PRAGMA quick_check(1)').get() as { quick_check?: string } | undefined
    if (check?.quick_check !== 'ok') throw new Error(String(check?.quick_check))
    // One sandbox a file: two that run computers from the same rows would undo each other's work.
    db.exec('PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL')
    db.exec('CREATE TABLE IF NOT EXISTS state_topics (topic TEXT PRIMARY KEY, version INTEGER NOT NULL) STRICT')
  } catch (cause) {
    db?.close()
    if ((cause as { errcode?: number }).errcode === SQLITE_BUSY)
      throw new StateFileError(`The state file ${file} is in use by another sandbox.`, { cause })
    const reason = cause instanceof Error ? cause.message.split('\n')[0] : String(cause)
    throw new StateFileError(`The state file ${file} can't be used (${reason}); move it away to start afresh.`, {
      cause,
    })
  }
  return createState(db)
}

function createState(db: DatabaseSync): State {
  const statements = new Map<string, StatementSync>()
  const prepare = (sql: string) => {
    let statement = statements.get(sql)
    if (!statement) {
      statement = db.prepare(sql)
      statements.set(sql, statement)
    }
    return statement
  }
  let depth = 0
  const state: State = {
    db,
    migrate(topic, steps) {
      const done =
        state.get<{ version: number }>('SELECT version FROM state_topics WHERE topic = ?', topic)?.version ?? 0
      if (done > steps.length)
        throw new StateFileError(
          `The state file comes from a newer version (${topic} ${done}); move it away to start afresh.`,
        )
      if (done === steps.length) return
      state.transaction(() => {
        for (const step of steps.slice(done)) db.exec(step)
        state.run('INSERT OR REPLACE INTO state_topics (topic, version) VALUES (?, ?)', topic, steps.length)
      })
    },
    all: <Row>(sql: string, ...values: SQLInputValue[]) => prepare(sql).all(...values) as Row[],
    get: <Row>(sql: string, ...values: SQLInputValue[]) => prepare(sql).get(...values) as Row | undefined,
    run: (sql, ...values) => Number(prepare(sql).run(...values).changes),
    transaction(work) {
      const level = `level_${depth++}`
      db.exec(`SAVEPOINT ${level}`)
      try {
        const result = work()
        db.exec(`RELEASE ${level}`)
        return result
      } catch (error) {
        db.exec(`ROLLBACK TO ${level}; RELEASE ${level}`)
        throw error
      } finally {
        depth--
      }
    },
    close: () => db.close(),
  }
  return state
}
