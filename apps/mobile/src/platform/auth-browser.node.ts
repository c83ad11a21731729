/*
 * Opens no browser and reports every sign-in as put aside.
 */
import type { AuthBrowserResult } from './auth-browser-types'

export async function openAuthSession(_url: string, _returnUrl: string): Promise<AuthBrowserResult> {
  return { type: 'dismiss' }
}
