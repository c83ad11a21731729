/**
 * Plays nothing, so that code with sounds runs silently under Node.
 */
export function playSound(_uri: string): void {}
