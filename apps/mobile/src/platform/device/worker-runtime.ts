import { createWorkletRuntime, runOnRuntimeAsync } from 'react-native-worklets'
import type { WorkerRuntime } from './worker-runtime-types'

/** A script runtime on a thread of its own, or null where there is none. */
export function createWorkerRuntime(name: string): WorkerRuntime | null {
  const runtime = createWorkletRuntime({ name })
  return { run: (worklet, ...args) => runOnRuntimeAsync(runtime, worklet, ...args) }
}
