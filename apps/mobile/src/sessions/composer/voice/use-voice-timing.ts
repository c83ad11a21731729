import { useEffect, useState } from 'react'
import { MOBILE_COMPOSER_CONTROL_SIZE } from '@/ui/keyboard/composer-metrics'
import type { VoiceRunState } from '@/voice/run/voice-run'
import { formatVoiceRecordingTime } from './voice-run'

export const MOBILE_VOICE_RECORDING_PILL_WIDTH = 72
export const MOBILE_VOICE_RECORDING_PILL_WIDTH_WIDE = 80
export const MOBILE_VOICE_PROCESSING_INDICATOR_DELAY_MS = 150

/** How long the user has been speaking, and the room that this takes. After the end the last time stays in view. */
export function useMobileVoiceRecordingTimer({ expanded, counting }: { expanded: boolean; counting: boolean }) {
  const [seconds, setSeconds] = useState(0)
  useEffect(() => {
    if (counting || !expanded) setSeconds(0)
    if (!counting) return
    const timer = setInterval(() => setSeconds((count) => count + 1), 1_000)
    return () => clearInterval(timer)
  }, [counting, expanded])
  if (!expanded) return { label: null, pillWidth: MOBILE_COMPOSER_CONTROL_SIZE }
  const label = formatVoiceRecordingTime(seconds)
  const isWide = label.length > 4
  return { label, pillWidth: isWide ? MOBILE_VOICE_RECORDING_PILL_WIDTH_WIDE : MOBILE_VOICE_RECORDING_PILL_WIDTH }
}

/** A transcription that is there at once shows no spinner. */
export function useMobileVoiceProcessingIndicator(state: VoiceRunState) {
  const isProcessing = state === 'submitting' || state === 'refining'
  const [isSlow, setSlow] = useState(false)
  useEffect(() => {
    if (!isProcessing) return
    const timer = setTimeout(() => setSlow(true), MOBILE_VOICE_PROCESSING_INDICATOR_DELAY_MS)
    return () => {
      clearTimeout(timer)
      setSlow(false)
    }
  }, [isProcessing])
  return { showProcessing: isProcessing && isSlow, stopping: isProcessing && !isSlow }
}
