/**
 * The page and its services share one origin, so that several can run side by side on one machine. Only while the app is
 * being worked on does another server deliver the page.
 */
export const serviceOrigin: string = process.env.EXPO_PUBLIC_SERVICE_ORIGIN || window.location.origin

export const authReturnUrl: string = `${window.location.origin}/auth`
