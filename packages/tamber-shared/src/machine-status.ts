/*
 * Turns an untrusted report into a MachineStatus. Time, core count and total memory are required,
 * and without them the answer is null. Any other reading that is missing or wrong becomes null by
 * itself, so one bad sensor doesn't cost the rest.
 */
import { isRecord } from './is-record.ts'

export const MACHINE_STATUS_CHANNEL = 'tamber:machine:status'

/** How busy a computer is; null where it cannot say. */
export interface MachineStatus {
  /**
   * Any text passes; it is not checked to be a date.
   */
  capturedAt: string
  cpu: { logicalCores: number; busyPercent: number | null; loadAverage1m: number | null }
  memory: { totalBytes: number; availableBytes: number | null }
  disk: { freeBytes: number; totalBytes: number } | null
  idleSeconds: number | null
  onBattery: boolean | null
  runningTasks: number | null
}

export function parseMachineStatus(value: unknown): MachineStatus | null {
  if (!isRecord(value) || typeof value.capturedAt !== 'string') return null
  const cpu = isRecord(value.cpu) ? value.cpu : {}
  const memory = isRecord(value.memory) ? value.memory : {}
  const disk = isRecord(value.disk) ? value.disk : {}
  const logicalCores = amount(cpu.logicalCores)
  const memoryBytes = amount(memory.totalBytes)
  // Zero is refused here along with null, while 0 remains a valid reading elsewhere, such as 0
  // percent busy.
  if (!logicalCores || !memoryBytes) return null
  const freeBytes = amount(disk.freeBytes)
  const totalBytes = amount(disk.totalBytes)
  return {
    capturedAt: value.capturedAt,
    cpu: { logicalCores, busyPercent: amount(cpu.busyPercent), loadAverage1m: amount(cpu.loadAverage1m) },
    memory: { totalBytes: memoryBytes, availableBytes: amount(memory.availableBytes) },
    disk: freeBytes !== null && totalBytes !== null ? { freeBytes, totalBytes } : null,
    idleSeconds: amount(value.idleSeconds),
    onBattery: typeof value.onBattery === 'boolean' ? value.onBattery : null,
    runningTasks: amount(value.runningTasks),
  }
}

/**
 * Has no upper limit and converts nothing: 150 stays 150, while -1, NaN and the text "8" give
 * null.
 */
function amount(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : null
}
