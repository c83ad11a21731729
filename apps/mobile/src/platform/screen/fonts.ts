/** The family of all text. The app's build puts the files into the Android application; see the fonts in app.config.ts. */
export const textFont: string = 'Inter'

/** The app's own face for a page that cannot read the app's files; here such a page takes the system's. */
export const loadPageFontFace = async (): Promise<string | null> => null
