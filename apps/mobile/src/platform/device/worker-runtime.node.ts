/*
 * Null tells the caller that there is no runtime to hand work to.
 */
import type { WorkerRuntime } from './worker-runtime-types'

export function createWorkerRuntime(_name: string): WorkerRuntime | null {
  return null
}
