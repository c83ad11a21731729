import type { AuthBrowserResult } from './auth-browser-types'

export const browserEndsApp: boolean = true

/** The page itself goes to the sign-in service and comes back to the return address: nothing here outlives that. */
export function openAuthSession(url: string, _returnUrl: string): Promise<AuthBrowserResult> {
  window.location.assign(url)
  return new Promise(() => undefined)
}
