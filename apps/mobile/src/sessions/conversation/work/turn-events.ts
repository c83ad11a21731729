import { asRecord, readInteger } from '@/lib/read-record'

/** An event of a session's stream, as far as the end of a turn can be told from it. */
export interface TurnEvent {
  type?: unknown
  data?: unknown
  turnContinuationId?: unknown
  turnScope?: unknown
}

/** Belongs to a continuation of the turn, not to the turn that the user began. */
export const isTurnContinuationBoundaryEvent = (event: TurnEvent): boolean =>
  readInteger(event.turnContinuationId, 0) !== null

export const isProductTurnDoneEvent = (event: TurnEvent): boolean =>
  event.type === 'done' && !isTurnContinuationBoundaryEvent(event)

export function isProductTurnCompletionTailEvent(event: TurnEvent | null | undefined): boolean {
  if (!event || isTurnContinuationBoundaryEvent(event) || event.turnScope === 'background') return false
  const data = asRecord(event.data)
  return event.type === 'done' || (event.type === 'status' && data?.isRunning === false && data.status === 'Done')
}
