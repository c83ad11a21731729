import { createAudioPlayer } from 'expo-audio'

const LONGEST_MS = 3_000

/** Plays a short sound once. A phone that can't is silent. */
export function playSound(uri: string): void {
  try {
    const player = createAudioPlayer({ uri })
    let isReleased = false
    const release = () => {
      if (isReleased) return
      isReleased = true
      clearTimeout(timer)
      status.remove()
      player.release()
    }
    const timer = setTimeout(release, LONGEST_MS)
    const status = player.addListener('playbackStatusUpdate', ({ didJustFinish }) => {
      if (didJustFinish) release()
    })
    player.play()
  } catch {
    // No sound, and no harm.
  }
}
