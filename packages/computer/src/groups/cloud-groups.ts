import type { BotTurns } from './bot-turns.ts'
import type { HostGroupWork } from './group-turn.ts'

/** Takes up what groups in the cloud want of this computer's bots, and brings back what they answer. */
export function followCloudGroups(work: HostGroupWork, turns: BotTurns): () => void {
  const running = new Set<string>()
  let isOver = false
  const look = () => {
    for (const executionId of running) if (!work.isWanted(executionId)) void turns.stop(executionId)
    for (let turn = work.next(); turn; turn = work.next()) {
      const { executionId } = turn
      running.add(executionId)
      turns
        .run(turn, (status) => work.tell(executionId, status))
        .catch(() => ({ kind: 'failed', code: 'RUNTIME_ERROR' }) as const)
        .then((outcome) => {
          running.delete(executionId)
          // A program that was killed says nothing; the turn begins anew with it.
          if (!isOver) work.end(executionId, outcome)
        })
    }
  }
  const unsubscribe = work.onWork(look)
  return () => {
    isOver = true
    unsubscribe()
  }
}
