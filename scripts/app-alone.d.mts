import type { BrowserContext } from '@playwright/test'

export const ORIGIN: string
/** The list of what the page asks for in vain. */
export function serveFromDisk(context: BrowserContext, folder: string): Promise<string[]>
