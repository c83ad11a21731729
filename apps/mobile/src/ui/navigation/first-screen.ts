import { createStore } from '@/lib/store'
import { startPicture } from '@/platform/screen/start-picture'

/** The user has a screen to work with. What would only have held it up begins now. */
export const firstScreenShown = createStore(false)

/** Called in the frame in which the app's first screen is drawn. */
export function showFirstScreen(): void {
  startPicture.giveWay()
  firstScreenShown.set(true)
}
