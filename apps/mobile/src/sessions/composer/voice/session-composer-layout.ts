import { i18n } from '@/i18n/i18n'
import type { VoiceRunState } from '@/voice/run/voice-run'
import { isMobileVoiceBusyState } from './voice-run'

/** What the dictation does; one that is over is a button to begin another. */
export function composerVoiceStateLabel(state: VoiceRunState): string {
  const shown = state === 'done' ? 'idle' : state
  return i18n.t(`session.presentation.composer.voice.${shown}`)
}

/** The voice button: it ends what it has begun, and waits while that is written down. */
export function buildSessionComposerLayout({ voiceState }: { voiceState: VoiceRunState }) {
  const active = voiceState === 'listening'
  const disabled = isMobileVoiceBusyState(voiceState) && !active
  return { voice: { active, disabled, disabledReason: disabled ? composerVoiceStateLabel(voiceState) : null } }
}
