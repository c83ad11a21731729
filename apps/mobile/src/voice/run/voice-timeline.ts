/**
 * Keeps dictation events in memory in the order they were recorded and passes each on to an
 * optional sink. Events of all runs share one list, which grows until clear is called.
 */
export interface VoiceRunEvent {
  type: string
  [detail: string]: unknown
}
export interface VoiceTimelineEvent extends VoiceRunEvent {
  runId: string
  at: number
}

/** What happened in a dictation, step by step. */
export class VoiceTimelineLogger {
  private events: VoiceTimelineEvent[] = []
  private readonly sink: ((event: VoiceTimelineEvent) => void) | undefined
  constructor(sink?: (event: VoiceTimelineEvent) => void) {
    this.sink = sink
  }
  record(event: VoiceTimelineEvent): void {
    this.events.push(event)
    this.sink?.(event)
  }
  /**
   * A copy, so callers cannot change the log's own list.
   */
  all = (): VoiceTimelineEvent[] => [...this.events]
  eventsForRun = (runId: string): VoiceTimelineEvent[] => this.events.filter((event) => event.runId === runId)
  exportJson = (): string => JSON.stringify(this.events, null, 2)
  clear(): void {
    this.events = []
  }
}
