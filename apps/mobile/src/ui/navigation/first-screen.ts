import { createStore } from '@/lib/store'
import { startPicture } from '@/platform/screen/start-picture'

/** The user has a screen to work with. What would only have held it up begins now. */
export const firstScreenShown = createStore(false)

/** A page behind others draws no frames. */
const WITHOUT_FRAMES_MS = 3_000

/** Called in the frame in which the app's first screen is drawn. */
export function showFirstScreen(): void {
  startPicture.giveWay()
  const tell = () => firstScreenShown.set(true)
  setTimeout(tell, WITHOUT_FRAMES_MS)
  // The next frame begins when this one is on the glass.
  requestAnimationFrame(() => requestAnimationFrame(tell))
}
