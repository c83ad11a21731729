/** The make feature is not part of this edition; its sessions stay out of every list. */
export const ZEPHYN_MAKE_ENABLED: boolean = false

const MAKE_SOURCES: readonly unknown[] = ['zephyn-make', 'zephyn-make-merge']

export const isZephynMakeSource = (source: unknown): boolean => MAKE_SOURCES.includes(source)
