import { log } from '@/lib/log'

export type ConnectionStage =
  'connect' | 'link-ready' | 'capabilities' | 'capture-started' | 'control-ready' | 'stopped'

/** Writes down how long one attempt took for each step. Each counts once, and none after the end. */
export function connectionDiagnostics(
  attempt: number,
  now: () => number = () => performance.now(),
): (stage: ConnectionStage) => void {
  const begunAt = now()
  const passed = new Set<ConnectionStage>()
  return (stage) => {
    if (passed.has(stage) || passed.has('stopped')) return
    passed.add(stage)
    const elapsedMs = Math.max(0, Math.round(now() - begunAt))
    log('info', 'device-link', 'remote-desktop-timing', { attempt, stage, elapsedMs })
  }
}
