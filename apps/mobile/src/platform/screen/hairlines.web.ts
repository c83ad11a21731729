import { StyleSheet } from 'react-native'

/** The browser's hairlines are a whole point, two or three dots on a phone's screen. Before any style is made. */
export function drawFineHairlines(): void {
  Object.assign(StyleSheet, { hairlineWidth: 1 / Math.max(1, window.devicePixelRatio) })
}
