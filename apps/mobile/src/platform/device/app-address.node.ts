/*
 * Takes the service origin from the environment, or else the sandbox's.
 */
import { SANDBOX_ORIGIN } from 'tamber-shared/secure-url'

export const serviceOrigin: string = process.env.EXPO_PUBLIC_SERVICE_ORIGIN || SANDBOX_ORIGIN
export const authReturnUrl: string = 'zephyn://auth'
