/** The column in which people read and choose: beyond its width, the eye loses the way from a name to the end of its row. */
export const centredColumn = { width: '100%', maxWidth: 760, alignSelf: 'center' } as const
