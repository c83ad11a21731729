import { SANDBOX_ORIGIN } from 'tamber-shared/secure-url'

/** Where this build finds its cloud services, without a trailing "/". Set when the app is built. */
export const serviceOrigin: string = process.env.EXPO_PUBLIC_SERVICE_ORIGIN || SANDBOX_ORIGIN

/** The address at which the system's browser hands a finished sign-in back to the app. */
export const authReturnUrl: string = 'zephyn://auth'
