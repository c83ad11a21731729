/**
 * Returns the browser's path as a string; failure throws instead.
 */
export function findChromium(): string
