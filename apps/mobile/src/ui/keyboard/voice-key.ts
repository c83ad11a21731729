interface VoiceKeyHolder {
  start(): void
  end(): void
}
let holder: VoiceKeyHolder | null = null

/** A handheld's key for talking belongs to the field in front until the returned function is called. */
export function holdVoiceKey(next: VoiceKeyHolder): () => void {
  holder = next
  return () => {
    if (holder === next) holder = null
  }
}

/** It is "start" when the key goes down; whatever else is told means that it has come up. */
export const dispatchHandheldVoiceKey = (phase: string): void => (phase === 'start' ? holder?.start() : holder?.end())
