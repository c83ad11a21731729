import type { AuthBrowserResult } from './auth-browser-types'

/** The sign-in page opens beside the app, which goes on. */
export const browserEndsApp: boolean = false

export async function openAuthSession(_url: string, _returnUrl: string): Promise<AuthBrowserResult> {
  return { type: 'dismiss' }
}
