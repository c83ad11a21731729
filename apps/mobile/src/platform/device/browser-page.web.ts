/** A page of its own, which learns nothing of this one. */
export async function openBrowserPage(url: string): Promise<string> {
  window.open(url, '_blank', 'noopener,noreferrer')
  return 'opened'
}
export async function dismissBrowserPage(): Promise<void> {}
