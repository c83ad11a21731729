/** The product's name, in texts that send the user to the desktop application. */
export const BRAND_NAME = 'Zephyn'
/** The name that the user sees. */
export const DISPLAY_BRAND_NAME = 'Quenmar’s Studio'
/** This build carries the edition's palettes and artwork. */
export const QUENMAR_BRAND = true
/** Updates of this build come from the edition's own manifest, not from the release service. */
export const IS_QUENMAR_BUILD = true
/** The address of that manifest; empty where the build names none. */
export const QUENMAR_ANDROID_MANIFEST_URL: string = process.env.EXPO_PUBLIC_QUENMAR_ANDROID_MANIFEST_URL ?? ''
