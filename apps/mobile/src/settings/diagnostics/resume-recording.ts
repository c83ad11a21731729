import { keyValueStore } from '@/platform/storage/key-value-store'
import { DIAGNOSTICS_KEY } from './diagnostics-record'

/** A recording goes on after a restart, from its start on. Whoever does not record reads nothing of the recorder. */
export async function resumeRecording(): Promise<void> {
  const stored = await keyValueStore.getItem(DIAGNOSTICS_KEY)
  if (!stored?.includes('"enabled":true')) return
  const { startLocalDiagnostics } = await import('./start-diagnostics')
  await startLocalDiagnostics()
}
