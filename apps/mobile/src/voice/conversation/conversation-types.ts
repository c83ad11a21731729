import type { Clock } from '@/lib/clock'
import type { AudioTrace } from '../recognition/asr-provider'
import type { AudioGate } from '../run/audio-gate'

/** A stretch of speech, reported again and again while its text grows. */
export interface ConversationSegment {
  /** Unique within one connection. */
  id: string
  text: string
  /** It will not change any more. */
  final: boolean
  /** Where its speech ends in the connection's sound. */
  audioEndMs?: number
  order?: number
  /** Which signal closed it. */
  turnEnd?: string
}

export interface ConversationTranscriptionProvider {
  start(): Promise<void>
  stop(): Promise<void>
  dispose?(): Promise<void>
  appendAudio(pcm: Uint8Array, trace: AudioTrace): void
  /** Completes when all that was heard is final, as far as that is possible. */
  flushAudio(): Promise<void>
  onSegment?(listener: (segment: ConversationSegment) => void): void
  onEvent(listener: (event: { type: string }) => void): void
  commitUtterance?(): void
  endpointing?: string
}

export type ConversationInputEvent =
  | { type: 'ready' | 'speech-started' | 'speech-idle' }
  | { type: 'draft' | 'error'; text: string }
  | { type: 'utterance'; id: string; text: string }

export type ConversationFailure =
  | 'audio_buffer_overflow'
  | 'final_timeout'
  | 'transcript_limit'
  | 'upstream_error'
  | 'upstream_disconnected'
  | 'rotation_unfinalized'
  | 'rotation_failed'

export interface ConversationInputOptions {
  createProvider(): Promise<ConversationTranscriptionProvider>
  emit(event: ConversationInputEvent): void
  /** While false nothing is heard and nothing settles. */
  isCurrent?(): boolean
  audioGate?: AudioGate
  /** A connection is replaced after so long. */
  rotationMs?: number
  /** Told of each utterance that has settled. */
  diagnostic?(record: object): void
  /** Told every few seconds what an utterance is waiting for. */
  blockedDiagnostic?(record: object): void
  failureDiagnostic?(record: { reason: ConversationFailure } & Record<string, unknown>): void
  clock?: Clock
}
