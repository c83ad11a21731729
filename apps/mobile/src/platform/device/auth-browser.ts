import { openAuthSessionAsync } from 'expo-web-browser'
import type { AuthBrowserResult } from './auth-browser-types'

/** The sign-in page opens beside the app, which goes on. */
export const browserEndsApp: boolean = false

export async function openAuthSession(url: string, returnUrl: string): Promise<AuthBrowserResult> {
  const result = await openAuthSessionAsync(url, returnUrl)
  if (result.type === 'success') return { type: 'success', url: result.url }
  return { type: result.type === 'cancel' ? 'cancel' : 'dismiss' }
}
