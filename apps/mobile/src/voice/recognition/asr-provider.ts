/** What the microphone's chunk says about itself. */
export interface AudioTrace {
  capturedAt?: number
  chunkIndex?: number
  sampleRate?: number
  durationMs?: number
}

/** `text` is always all that was said in this run, never an addition. */
export type AsrEvent =
  | { type: 'connected' | 'disconnected'; at: number }
  | { type: 'partial' | 'stable'; text: string; at: number }
  | { type: 'error'; message: string; at: number }

/** Turns speech into text while it is spoken. Chunks are signed 16-bit little-endian samples of one channel. */
export interface MobileAsrProvider {
  /** Completes when recognition is ready. */
  start(): Promise<void>
  appendAudio(chunk: Uint8Array, trace?: AudioTrace): void
  /** Completes when everything that was said has been written down. */
  flushAudio(): Promise<void>
  stop(): Promise<void>
  /** Connects anew and says again what was not written down yet. */
  recover?: () => Promise<void>
  dispose?: () => Promise<void>
  onEvent(listener: (event: AsrEvent) => void): void
}
