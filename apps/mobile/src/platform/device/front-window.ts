/** The app has one window here. */
export const frontWindow = {
  isFront: () => true,
  subscribe: (_listener: () => void) => () => {},
}
