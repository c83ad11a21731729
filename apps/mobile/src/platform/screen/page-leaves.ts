/** An app that is ended has no time to say so. */
export const isPageLeaving = (): boolean => false
