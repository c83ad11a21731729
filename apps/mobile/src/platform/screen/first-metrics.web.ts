import type { Metrics } from 'react-native-safe-area-context'

/** The app begins without cut-outs; a browser that has some says so at once. */
export const firstMetrics = (): Metrics => ({
  frame: { x: 0, y: 0, width: innerWidth, height: innerHeight },
  insets: { top: 0, bottom: 0, left: 0, right: 0 },
})
