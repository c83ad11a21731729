/** A view keeps what an animation last made of it, also when the animated style is taken away. */
export const keepsLastFrame: boolean = true
