/*
 * Keeps the state of a voice enrolment: one slot per clip, the step being recorded, its progress
 * and the last error. record fills a slot, and learn accepts the clips once every slot is full. A
 * ref holds the running recording, so that late results of a cancelled one are dropped.
 */
import { useCallback, useRef, useState } from 'react'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { SPEAKER_ENROLLMENT_CLIP_COUNT, SPEAKER_ENROLLMENT_MAX_CLIP_SEC } from '@/voice/speaker/enrollment'
import {
  MobileSpeakerEnrollmentAbortedError,
  MobileSpeakerEnrollmentNoAudioError,
  recordMobileSpeakerClip,
} from '@/voice/speaker/record-clip'
import { enrollMobileSpeaker } from '@/voice/speaker/speaker-filter'

/**
 * Aborting cancel discards the clip; aborting stop leaves the recording current, so a clip that
 * comes back is kept.
 */
interface Recording {
  cancel: AbortController
  stop: AbortController
}

const NO_CLIPS: readonly (Uint8Array | null)[] = Array(SPEAKER_ENROLLMENT_CLIP_COUNT).fill(null)

/** Records the clips from which the phone learns a voice. The microphone closes with the screen. */
export function useEnrollment() {
  const [clips, setClips] = useState(NO_CLIPS)
  const [activeStep, setActiveStep] = useState<number | null>(null)
  const [progress, setProgress] = useState(0)
  const [isLearning, setLearning] = useState(false)
  /** A key below `settings.voiceSpeakerFilter.error`. */
  const [error, setError] = useState<string | null>(null)
  const [markedStep, setMarkedStep] = useState<number | null>(null)
  const current = useRef<Recording | null>(null)
  // The stable callback keeps a mere re-render from running the cleanup, which would cancel a
  // recording under way.
  useFocusEffect(useCallback(() => () => current.current?.cancel.abort(), []))

  const record = async (step: number) => {
    // The ref changes at once, unlike state, so a second tap before the next render can't start
    // another recording.
    if (current.current || isLearning) return
    const recording = { cancel: new AbortController(), stop: new AbortController() }
    const isCurrent = () => current.current === recording && !recording.cancel.signal.aborted
    current.current = recording
    setError(null)
    setActiveStep(step)
    setProgress(0)
    try {
      const clip = await recordMobileSpeakerClip({
        durationMs: SPEAKER_ENROLLMENT_MAX_CLIP_SEC * 1_000,
        signal: recording.cancel.signal,
        stopSignal: recording.stop.signal,
        onProgress: (fraction) => isCurrent() && setProgress(fraction),
      })
      if (!isCurrent()) return
      // with() copies the array, so the shared NO_CLIPS stays untouched.
      setClips((before) => before.with(step, clip))
      setMarkedStep((marked) => (marked === step ? null : marked))
    } catch (failure) {
      if (isCurrent() && !(failure instanceof MobileSpeakerEnrollmentAbortedError))
        setError(failure instanceof MobileSpeakerEnrollmentNoAudioError ? 'noAudio' : 'microphone')
    } finally {
      if (current.current === recording) {
        current.current = null
        setActiveStep(null)
      }
    }
  }

  const learn = async () => {
    const recorded = clips.filter((clip) => clip !== null)
    if (recorded.length < SPEAKER_ENROLLMENT_CLIP_COUNT || isLearning) return
    setLearning(true)
    setError(null)
    const answer = await enrollMobileSpeaker(recorded)
    setLearning(false)
    if (answer.ok) {
      setClips(NO_CLIPS)
      return
    }
    setError(answer.reason)
    // The clip to be recorded again, if the answer names one; the recorded clips are kept.
    setMarkedStep(answer.clipIndex ?? null)
  }
  const stop = () => current.current?.stop.abort()
  return { clips, activeStep, progress, isLearning, error, markedStep, record, stop, learn }
}
