import { createDeferred } from '@/lib/deferred'

/** Waits until every picture has been decoded, or has turned out to be none. */
export interface ConversationShareAssetGate {
  markReady(key: string): void
  markFailed(key: string): void
  waitUntilSettled(): Promise<void>
  /** Nothing counts any more after this. Tells which are ready. */
  finish(): ReadonlySet<string>
}

export function createConversationShareAssetGate(keys: Iterable<string>): ConversationShareAssetGate {
  const pending = new Set(keys)
  const ready = new Set<string>()
  const settled = createDeferred<void>()
  let isFinished = false
  const settleIfDone = () => {
    if (pending.size === 0) settled.resolve()
  }
  settleIfDone()
  return {
    markReady(key) {
      if (isFinished || !pending.delete(key)) return
      ready.add(key)
      settleIfDone()
    },
    markFailed(key) {
      if (!isFinished && pending.delete(key)) settleIfDone()
    },
    waitUntilSettled: () => settled.promise,
    finish() {
      isFinished = true
      settled.resolve()
      return ready
    },
  }
}
