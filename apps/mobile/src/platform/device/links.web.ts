/** In the browser every link arrives as the page's own address. */
export async function getInitialUrl(): Promise<string | null> {
  return window.location.href
}

export function subscribeIncomingUrls(_listener: (url: string) => void): () => void {
  return () => undefined
}

export async function openUrl(url: string): Promise<void> {
  window.open(url, '_blank', 'noopener,noreferrer')
}
