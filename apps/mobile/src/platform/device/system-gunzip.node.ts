import type { SystemGunzip } from './system-gunzip-types'

/** Null where the system has none that scripts can reach. */
export const systemGunzip: SystemGunzip | null = null
