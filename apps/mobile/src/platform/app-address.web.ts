/** The page and its services share one origin, so that several can run side by side on one machine. */
export const serviceOrigin: string = window.location.origin

export const authReturnUrl: string = `${window.location.origin}/auth`
