/** The title of a session that has none of its own yet. */
export const DEFAULT_DRAFT_SESSION_TITLE = 'New Tamber'

export const isDefaultDraftSessionTitle = (title: unknown): boolean => title === DEFAULT_DRAFT_SESSION_TITLE
