/** Whether this phone can unlock a computer of that system by itself. Android has no way to yet. */
export const supportsAutoUnlock = (_platform: string): boolean => false
