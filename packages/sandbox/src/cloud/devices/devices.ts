/*
 * Keeps the devices of each account in one database table and translates between its rows and
 * `Device` objects. A device is identified by account and device id together. `save` is an upsert
 * that fills in what the device says of itself, while the custom name changes only through
 * `rename` and `remove`. Removal leaves the row in place with a time in `removedAt`; `list` skips
 * such rows, but `find` still returns them, so its callers must look at that field.
 */
import type { Clock } from 'tamber-shared/clock'
import type { State } from '../../state.ts'

/** A device of an account, as its last `hello` described it. */
export interface Device {
  accountId: string
  deviceId: string
  /** Name given by a person; null = the device's own. */
  customName: string | null
  selfName: string
  platform: string
  appVersion: string
  /**
   * Kept in the table as 1 or 0, like `busy`, because STRICT tables of SQLite have no boolean
   * type.
   */
  remoteControlEnabled: boolean
  busy: boolean
  /**
   * Taken from the clock at `save` and `touch`; the client does not supply it.
   */
  lastSeenAt: number
  /** A removed device may come back only with a sign-in that is newer than this. */
  removedAt: number | null
}

export interface Devices {
  list(accountId: string): Device[]
  find(accountId: string, deviceId: string): Device | null
  /** Adds the device, or brings it up to date; its custom name stays. */
  save(device: Omit<Device, 'customName' | 'removedAt' | 'lastSeenAt'>): Device
  /**
   * Renews `lastSeenAt` and nothing else; for an unknown device no row matches and nothing
   * happens.
   */
  touch(accountId: string, deviceId: string): void
  rename(accountId: string, deviceId: string, name: string | null): void
  remove(accountId: string, deviceId: string): void
}

const MIGRATIONS = [
  `CREATE TABLE devices (
     account_id TEXT NOT NULL, device_id TEXT NOT NULL, custom_name TEXT, self_name TEXT NOT NULL, platform TEXT NOT NULL,
     app_version TEXT NOT NULL, remote_control INTEGER NOT NULL, busy INTEGER NOT NULL, last_seen_at INTEGER NOT NULL,
     removed_at INTEGER, PRIMARY KEY (account_id, device_id)) STRICT`,
]

interface DeviceRow {
  account_id: string
  device_id: string
  custom_name: string | null
  self_name: string
  platform: string
  app_version: string
  remote_control: number
  busy: number
  last_seen_at: number
  removed_at: number | null
}

/**
 * Only null or undefined falls back: with `customName` null and `selfName` 'laptop' the name is
 * 'laptop'.
 */
export const deviceName = (device: Device) => device.customName ?? device.selfName

export function createDevices(state: State, clock: Clock): Devices {
  state.migrate('devices', MIGRATIONS)
  const toDevice = (row: DeviceRow): Device => ({
    accountId: row.account_id,
    deviceId: row.device_id,
    customName: row.custom_name,
    selfName: row.self_name,
    platform: row.platform,
    appVersion: row.app_version,
    remoteControlEnabled: row.remote_control === 1,
    busy: row.busy === 1,
    lastSeenAt: row.last_seen_at,
    removedAt: row.removed_at,
  })
  // Includes removed devices, so that a caller can tell a removed device from one never seen.
  const find = (accountId: string, deviceId: string) => {
    const row = state.get<DeviceRow>(
      'SELECT * FROM devices WHERE account_id = ? AND device_id = ?',
      accountId,
      deviceId,
    )
    return row ? toDevice(row) : null
  }

  return {
    find,
    // A row keeps its rowid through updates, so devices stay in the order in which they were first
    // added, even when one is removed and later saved again.
    list: (accountId) =>
      state
        .all<DeviceRow>('SELECT * FROM devices WHERE account_id = ? AND removed_at IS NULL ORDER BY rowid', accountId)
        .map(toDevice),
    save(device) {
      // The values follow the column order of the table, so a new column needs a change here too.
      // The update part leaves out `custom_name`, which is why a name given by a person survives.
      // It also clears `removed_at` without conditions: whether a removed device may come back has
      // to be decided before `save` is called.
      state.run(
        `INSERT INTO devices VALUES (?, ?, NULL, ?, ?, ?, ?, ?, ?, NULL)
         ON CONFLICT DO UPDATE SET self_name = excluded.self_name, platform = excluded.platform,
           app_version = excluded.app_version, remote_control = excluded.remote_control, busy = excluded.busy,
           last_seen_at = excluded.last_seen_at, removed_at = NULL`,
        device.accountId,
        device.deviceId,
        device.selfName,
        device.platform,
        device.appVersion,
        Number(device.remoteControlEnabled),
        Number(device.busy),
        clock.now(),
      )
      // Read back because the custom name is known only to the table. The row must exist after the
      // upsert, hence the cast.
      return find(device.accountId, device.deviceId) as Device
    },
    touch: (accountId, deviceId) =>
      void state.run(
        'UPDATE devices SET last_seen_at = ? WHERE account_id = ? AND device_id = ?',
        clock.now(),
        accountId,
        deviceId,
      ),
    // A null name is stored as NULL, which brings the device's own name back.
    rename: (accountId, deviceId, name) =>
      void state.run(
        'UPDATE devices SET custom_name = ? WHERE account_id = ? AND device_id = ?',
        name,
        accountId,
        deviceId,
      ),
    // The time stays in the row so that a later sign-in can be compared with it. The custom name
    // goes, so a device that returns does so under its own name.
    remove: (accountId, deviceId) =>
      void state.run(
        'UPDATE devices SET removed_at = ?, custom_name = NULL WHERE account_id = ? AND device_id = ?',
        clock.now(),
        accountId,
        deviceId,
      ),
  }
}
