/** Stands for a provider without a logo. */
export const providerMonogram = (name: string): string => [...name.trim()][0]?.toUpperCase() ?? '?'
