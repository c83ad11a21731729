/*
 * Backs the app's database module with Node's built-in SQLite. A database object owns the
 * connection; a statement object is compiled against it, runs, and keeps its result rows until
 * they are fetched. The async methods do the same blocking work and only turn the result or the
 * error into a promise.
 */
import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite'
import type { PhoneContext } from './context'

type Values = Record<string, SQLInputValue>

/** The system's SQLite, as the app's storage asks for it. */
export function createDatabaseModule({ SharedObject, folder }: PhoneContext) {
  class NativeDatabase extends SharedObject {
    readonly connection: DatabaseSync
    readonly databasePath: string
    constructor(path: string) {
      super()
      // SQLite creates a missing file but not a missing folder.
      mkdirSync(dirname(path), { recursive: true })
      this.databasePath = path
      this.connection = new DatabaseSync(path)
    }
    initSync() {}
    async initAsync() {}
    execSync(source: string) {
      this.connection.exec(source)
    }
    async execAsync(source: string) {
      this.connection.exec(source)
    }
    isInTransactionSync() {
      return this.connection.isTransaction
    }
    async isInTransactionAsync() {
      return this.connection.isTransaction
    }
    /**
     * The caller brings an empty statement object, which is filled here and can be prepared again
     * with other SQL.
     */
    prepareSync(statement: NativeStatement, source: string) {
      return statement.prepare(this, source)
    }
    async prepareAsync(statement: NativeStatement, source: string) {
      return statement.prepare(this, source)
    }
    closeSync() {
      this.connection.close()
    }
    async closeAsync() {
      this.connection.close()
    }
  }

  class NativeStatement extends SharedObject {
    private statement: StatementSync | undefined
    /**
     * Rows not fetched yet. Fetching removes them, so each row is handed out once.
     */
    private rows: SQLInputValue[][] = []
    prepare(database: NativeDatabase, source: string) {
      this.statement = database.connection.prepare(source)
      return this
    }
    runSync(database: NativeDatabase, values: Values, blobs: Values, asList: boolean) {
      const named = { ...values, ...blobs }
      // `total_changes()` counts over the connection's whole life, so the difference belongs to
      // this run: 7 before and 10 after gives 3. A plain select gives 0, where `changes()` would
      // still report the write before it.
      const count = 'select total_changes() as changes, last_insert_rowid() as lastInsertRowId'
      const before = Number(database.connection.prepare(count).get()?.changes)
      // Rows as arrays keep columns of the same name apart; in objects they would overwrite each
      // other.
      this.statement?.setReturnArrays(true)
      // For a list the keys are dropped: `{ 0: 5, 1: 'x' }` binds 5 and then 'x'. Without any
      // values nothing is passed at all.
      const given = asList ? Object.values(named) : Object.keys(named).length > 0 ? [named] : []
      // `all` runs the statement to its end, so its writes are done before the first row is
      // fetched.
      this.rows = (this.statement?.all(...(given as SQLInputValue[])) ?? []) as unknown as SQLInputValue[][]
      const after = database.connection.prepare(count).get()
      // The first row leaves the store with this answer: of the rows 1, 2 and 3 it carries 1, and
      // `getAllSync` then gives 2 and 3.
      return {
        changes: Number(after?.changes) - before,
        lastInsertRowId: Number(after?.lastInsertRowId),
        firstRowValues: this.rows.shift() ?? [],
      }
    }
    async runAsync(...args: Parameters<NativeStatement['runSync']>) {
      return this.runSync(...args)
    }
    stepSync() {
      // Null tells the caller that no row is left.
      return this.rows.shift() ?? null
    }
    async stepAsync() {
      return this.stepSync()
    }
    getAllSync() {
      // Takes out what is left, so a second call gives an empty list.
      return this.rows.splice(0)
    }
    async getAllAsync() {
      return this.getAllSync()
    }
    getColumnNamesSync() {
      return this.statement?.columns().map(({ name }) => name) ?? []
    }
    async getColumnNamesAsync() {
      return this.getColumnNamesSync()
    }
    /**
     * Nothing to rewind here: each run replaces the stored rows.
     */
    resetSync() {}
    async resetAsync() {}
    finalizeSync() {}
    async finalizeAsync() {}
  }

  const ensureFolder = (path: string) => void mkdirSync(dirname(path), { recursive: true })
  return {
    NativeDatabase,
    NativeStatement,
    NativeSession: SharedObject,
    bundledExtensions: {},
    defaultDatabaseDirectory: join(folder, 'databases'),
    ensureDatabasePathExistsSync: ensureFolder,
    ensureDatabasePathExistsAsync: async (path: string) => ensureFolder(path),
  }
}
