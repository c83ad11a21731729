import type { StartPicture } from './start-picture-types'

/** The system shows the splash until the app draws. */
export const startPicture: StartPicture = {
  isShown: () => false,
  keep: () => undefined,
  giveWay: () => undefined,
  keepOnlyFor: () => undefined,
}
