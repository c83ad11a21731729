/**
 * Holds no extra values, so readers must cope with missing ones.
 */
export const appExtra: Readonly<Record<string, unknown>> = {}
