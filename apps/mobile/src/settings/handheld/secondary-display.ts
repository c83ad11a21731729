import { type HandheldModule, pickSecondaryDisplay } from './handheld-module'

const DEFAULT_DISPLAY = 0

/** Moves the app to the second display and back, each time that the wish changes. */
export function createDisplayMover(module: Pick<HandheldModule, 'getDisplays' | 'moveToDisplay'>) {
  // The app starts on its normal display.
  let applied = false
  return (wanted: boolean): void => {
    if (wanted === applied) return
    applied = wanted
    const display = wanted ? pickSecondaryDisplay(module.getDisplays()) : null
    module.moveToDisplay(display?.id ?? DEFAULT_DISPLAY).catch(() => undefined)
  }
}
