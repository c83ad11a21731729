/**
 * Opens no page and answers "dismiss" at once; dismissing does nothing.
 */
export async function openBrowserPage(_url: string): Promise<string> {
  return 'dismiss'
}
export async function dismissBrowserPage(): Promise<void> {}
