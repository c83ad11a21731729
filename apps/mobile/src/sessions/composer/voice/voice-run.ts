import type { VoiceRunState } from '@/voice/run/voice-run'

export const isMobileVoiceBusyState = (state: VoiceRunState): boolean =>
  state === 'listening' || state === 'submitting' || state === 'refining'

/** A dictation has just ended, well or badly. */
export const shouldArmComposerVoiceHold = (previous: VoiceRunState, next: VoiceRunState): boolean =>
  isMobileVoiceBusyState(previous) && (next === 'done' || next === 'error')

export const resolveComposerVoiceHoldActive = ({ armed, draftText }: { armed: boolean; draftText: string }): boolean =>
  armed && draftText !== ''

/** Minutes and seconds; there are no hours. */
export const formatVoiceRecordingTime = (seconds: number): string =>
  `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
