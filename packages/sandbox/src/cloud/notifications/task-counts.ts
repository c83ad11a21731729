/*
 * Stores the latest task counts of each computer and adds them up per account. A report replaces
 * that computer's row, raises the account's version and tells the caller whether the badge number
 * moved, so that phones need not be woken for nothing.
 */
import type { State } from '../../state.ts'

/** How many tasks of one computer are in each state. */
export interface TaskCounts {
  waiting: number
  unread: number
  running: number
}

const MIGRATIONS = [
  `CREATE TABLE task_counts (
     account_id TEXT NOT NULL, device_id TEXT NOT NULL, waiting INTEGER NOT NULL, unread INTEGER NOT NULL,
     running INTEGER NOT NULL, PRIMARY KEY (account_id, device_id)) STRICT;
   CREATE TABLE task_count_versions (account_id TEXT PRIMARY KEY, version INTEGER NOT NULL) STRICT`,
]

/** Adds up what the computers of an account report; phones show it on the app's icon. */
export function createTaskCounts(state: State) {
  state.migrate('task-counts', MIGRATIONS)
  const snapshot = (accountId: string) => {
    // Over no rows sum() gives NULL, so coalesce turns an account without reports into zeros.
    const sums = state.get<TaskCounts>(
      `SELECT coalesce(sum(waiting), 0) AS waiting, coalesce(sum(unread), 0) AS unread,
         coalesce(sum(running), 0) AS running FROM task_counts WHERE account_id = ?`,
      accountId,
    ) as TaskCounts
    // No row exists before the first report, which then reads as version '0'.
    const versions = 'SELECT version FROM task_count_versions WHERE account_id = ?'
    return {
      schemaVersion: 1,
      accountId,
      complete: true,
      version: String(state.get<{ version: number }>(versions, accountId)?.version ?? 0),
      waitingCount: sums.waiting,
      unreadCount: sums.unread,
      runningCount: sums.running,
      badgeCount: sums.waiting + sums.unread,
    }
  }
  return {
    snapshot,
    /** True when the number on the phones changes with it. */
    report(accountId: string, deviceId: string, { waiting, unread, running }: TaskCounts): boolean {
      // Must be read before the row is replaced. Going from 2 waiting and 1 unread to 1 waiting
      // and 2 unread leaves the badge at 3 and returns false; a change in running alone does too.
      const before = snapshot(accountId).badgeCount
      state.run(
        'INSERT OR REPLACE INTO task_counts VALUES (?, ?, ?, ?, ?)',
        accountId,
        deviceId,
        waiting,
        unread,
        running,
      )
      // Rises with every report, even one that leaves the badge as it was.
      state.run(
        `INSERT INTO task_count_versions VALUES (?, 1) ON CONFLICT DO UPDATE SET version = version + 1`,
        accountId,
      )
      return snapshot(accountId).badgeCount !== before
    },
  }
}
