/** The family of all text. The app's build puts the files into the Android application; see the fonts in app.config.ts. */
export const textFont: string = 'Inter'
