/** The product's name, in texts that send the user to the desktop application. */
export const BRAND_NAME = 'Zephyn'
/** The name that the user sees. */
export const DISPLAY_BRAND_NAME = 'Quenmar’s Studio'
/** This build carries the edition's palettes and artwork. */
export const QUENMAR_BRAND = true
