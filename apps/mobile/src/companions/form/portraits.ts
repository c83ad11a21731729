import { PORTRAIT_PICTURES } from './portrait-pictures'

/** The pictures that come with the app. */
export const COMPANION_PORTRAITS: readonly string[] = PORTRAIT_PICTURES
/** For a companion that brings no picture of its own. */
export const getDefaultCompanionPortrait = (): string => PORTRAIT_PICTURES[0]
export const portraitUri = (portrait: string): string => `data:image/jpeg;base64,${portrait}`
