/** Without its animated style an element looks as its other styles say. */
export const keepsLastFrame: boolean = false
