/*
 * Sorts the buttons a device reports into the groups its panel shows, and computes where the
 * floating button docks. Both are plain functions without state, so they can be tested without a
 * screen.
 */
import type { LiveScreenButton } from 'tamber-shared/remote-desktop/live-screens'

export const LIVE_SCREEN_POSTURES: readonly string[] = ['posture-closed', 'posture-open', 'posture-flat']
export const LIVE_SCREEN_NOT_IN_MENU: readonly string[] = [
  ...['rotate-left', 'rotate-right', 'orientation-portrait', 'orientation-landscape', 'shake'],
]
const VOLUME: readonly string[] = ['volume-down', 'volume-up']

export interface LiveScreenAction {
  key: string
  label: string
  onPress: () => void
}

/** The device's buttons by their places: what belongs together, such as louder and quieter, comes only together. */
export function arrangeLiveScreenButtons(buttons: readonly LiveScreenButton[], press: (id: string) => void) {
  const actions = buttons.map(
    ({ id, label }): LiveScreenAction => ({
      ...{ key: id, label, onPress: () => press(id) },
    }),
  )
  // The result follows the order of ids, not that of the device, and skips what the device lacks.
  const pick = (ids: readonly string[]) => ids.flatMap((id) => actions.filter(({ key }) => key === id))
  // With volume-up alone the group is empty, not half filled.
  const pair = (ids: readonly string[]) => {
    const found = pick(ids)
    return found.length === ids.length ? found : []
  }
  // Taken out of the menu whether or not their group is complete, so a lone rotate-left is shown
  // nowhere. Ids that are not listed here, such as a device's own, land in the menu.
  const elsewhere = [...LIVE_SCREEN_NOT_IN_MENU, ...LIVE_SCREEN_POSTURES, ...VOLUME]
  return {
    menu: actions.filter(({ key }) => !elsewhere.includes(key)),
    volume: pair(VOLUME),
    postures: pick(LIVE_SCREEN_POSTURES),
    rotate: pair(['rotate-left', 'rotate-right']),
  }
}

/**
 * Limits for the top left corner of the floating button, not the outline of the picture.
 */
interface Bounds {
  left: number
  top: number
  right: number
  bottom: number
}
export const FLOATING_SIZE = 48

/** Where the floating button rests: half behind the edge, so that it hides little of the picture. */
export function dockingPoint({ left, top, right, bottom }: Bounds, side: 'left' | 'right', y: number) {
  const out = FLOATING_SIZE / 2
  // Callers may pass a share outside 0 to 1, as a drag beyond the limits gives. With half a button
  // of 24, a left limit of 8 docks at -16 and a right one of 300 at 324.
  const part = Math.min(1, Math.max(0, y))
  return {
    x: side === 'left' ? left - out : Math.max(left, right) + out,
    y: top + part * Math.max(0, bottom - top),
  }
}
