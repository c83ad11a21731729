/** A hairline is one dot of the screen here. */
export const drawFineHairlines = (): void => undefined
