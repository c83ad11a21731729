import Constants from 'expo-constants'

/** The `extra` values of the app configuration, fixed when the app is built. */
export const appExtra: Readonly<Record<string, unknown>> = Constants.expoConfig?.extra ?? {}
