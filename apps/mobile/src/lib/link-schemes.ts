/** The scheme that links into the app are written with, then those that are still understood. */
export const LINK_SCHEMES: readonly string[] = ['zephyn', 'zqt-tamber']
