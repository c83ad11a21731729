/** The column in which tasks and computers are listed: beyond its width, the eye loses the way from a title to its age. */
export const homeColumn = { width: '100%', maxWidth: 760, alignSelf: 'center' } as const
