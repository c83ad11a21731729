/*
 * Hands out recorders that stamp each recovery step with its timings and pass it to a sink. A
 * recorder is bound to the foreground stay and the connection it was captured under, and goes mute
 * once either has changed, so steps of an abandoned run don't mix with those of the next.
 */
import { systemClock } from '@/lib/clock'

export interface RecoveryRecord {
  generation: number
  connection: number
  /** A small number in place of the computer's id. */
  peer: number
  operation: number
  phase: string
  outcome: string
  elapsedMs: number
  foregroundElapsedMs: number
  count?: number
}
export type RecoveryRecorder = (phase: string, outcome: string, count?: number) => void
export interface RecoveryDiagnostics {
  foreground(): void
  background(): void
  capture(deviceId: string, connectionEpoch: number): RecoveryRecorder
}

/** How long the app takes to be right again after a return, step by step. Silent in the background. */
export function createRecoveryDiagnostics(
  sink: (record: RecoveryRecord) => void,
  currentConnectionEpoch: () => number,
  now: () => number = systemClock.monotonic,
): RecoveryDiagnostics {
  const peers = new Map<string, number>()
  let generation = 0
  let operations = 0
  let foregroundAt: number | null = null
  const since = (start: number) => Math.max(0, Math.round(now() - start))

  return {
    foreground() {
      // A repeated call keeps the first start time, and recorders already handed out stay valid.
      if (foregroundAt !== null) return
      generation += 1
      foregroundAt = now()
    },
    background() {
      foregroundAt = null
      // A recorder captured in the background is mute for good, since foreground() raises the
      // number again.
      generation += 1
    },
    capture(deviceId, connection) {
      const captured = generation
      const startedAt = now()
      const operation = ++operations
      // The size is read before the insert: the first computer gets 1, the second 2, and a known
      // one keeps its number.
      const peer = peers.get(deviceId) ?? peers.size + 1
      peers.set(deviceId, peer)
      return (phase, outcome, count) => {
        if (foregroundAt === null || generation !== captured || currentConnectionEpoch() !== connection) return
        const elapsedMs = since(startedAt)
        const foregroundElapsedMs = since(foregroundAt)
        const step = { generation, connection, peer, operation, phase, outcome, elapsedMs, foregroundElapsedMs }
        sink(count === undefined ? step : { ...step, count })
      }
    },
  }
}
