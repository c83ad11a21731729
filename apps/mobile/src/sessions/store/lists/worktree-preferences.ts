/*
 * Keeps two settings per computer in memory: a switch that is set on the phone, and a branch for
 * each base repository that arrives as an unchecked value. Both carry a revision, but the switch
 * counts its own up while the branch brings one along and must beat the one held. Setting either
 * calls emit; removing a device or clearing all does not.
 */
import type { WorktreeBranchPref } from 'tamber-shared/channels'
import { asRecord, readInteger, readText } from '@/lib/read-record'
import type { StoreCore } from '../store-core'

export interface WorktreePreference {
  readonly enabled: boolean
  /** Higher after every write: whoever remembers it sees that another one came in between. */
  readonly revision: number
}
/**
 * One shared object, so that repeated reads of an unset computer return the same reference. The
 * first write gives revision 1.
 */
const UNSET: WorktreePreference = { enabled: false, revision: 0 }

/** Whether new sessions of a computer work in a worktree of their own, and from which branch. */
export class WorktreePreferences {
  private readonly core: StoreCore
  private readonly switches = new Map<string, WorktreePreference>()
  private readonly branches = new Map<string, Map<string, WorktreeBranchPref>>()

  constructor(core: StoreCore) {
    this.core = core
  }

  /**
   * An arrow property keeps its this when the function is handed on by itself.
   */
  getNewTamberWorktreePreference = (deviceId: string): WorktreePreference => this.switches.get(deviceId) ?? UNSET
  setNewTamberWorktreePreference(deviceId: string, enabled: boolean): void {
    const { revision } = this.getNewTamberWorktreePreference(deviceId)
    this.switches.set(deviceId, { enabled, revision: revision + 1 })
    this.core.emit()
  }

  getNewTamberWorktreeBranchPreference = (deviceId: string, baseRepo: string): WorktreeBranchPref | null =>
    this.branches.get(deviceId)?.get(baseRepo) ?? null
  /** Ignores what is malformed or not newer than what is held. */
  setNewTamberWorktreeBranchPreference(deviceId: string | null | undefined, value: unknown): void {
    const next = readWorktreeBranchPreference(value)
    if (!deviceId || !next) return
    const held = this.getNewTamberWorktreeBranchPreference(deviceId, next.baseRepo)
    // With revision 4 held, another 4 is dropped and a 5 is taken.
    if (held && next.revision <= held.revision) return
    const ofDevice = this.branches.get(deviceId) ?? new Map<string, WorktreeBranchPref>()
    this.branches.set(deviceId, ofDevice.set(next.baseRepo, next))
    this.core.emit()
  }
  clearNewTamberWorktreeBranchPreference(deviceId: string, baseRepo: string): void {
    // The held revision goes too, so the next valid value is accepted whatever its number.
    if (this.branches.get(deviceId)?.delete(baseRepo)) this.core.emit()
  }

  removeDevice(deviceId: string): boolean {
    const hadSwitch = this.switches.delete(deviceId)
    // The switch was deleted on the line above and the branches come first here, so neither
    // deletion can be skipped.
    return this.branches.delete(deviceId) || hadSwitch
  }
  clear(): void {
    this.switches.clear()
    this.branches.clear()
  }
}

function readWorktreeBranchPreference(value: unknown): WorktreeBranchPref | null {
  const record = asRecord(value)
  // The trimmed text becomes the key, so lookups must use the path without outer spaces. Text that
  // is blank after trimming rejects the whole value, while revision 0 is valid.
  const baseRepo = readText(record?.baseRepo)?.trim()
  const sourceBranch = readText(record?.sourceBranch)?.trim()
  const revision = readInteger(record?.revision, 0)
  return baseRepo && sourceBranch && revision !== null ? { baseRepo, sourceBranch, revision } : null
}
