/** How the sign-in page of the system's browser ended: with its return address, put aside, or cancelled. */
export type AuthBrowserResult = { type: 'success'; url: string } | { type: 'dismiss' } | { type: 'cancel' }
