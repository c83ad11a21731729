const listeners = new Set<(url: string) => void>()
let initial: string | null = null

export async function getInitialUrl(): Promise<string | null> {
  return initial
}
export function subscribeIncomingUrls(listener: (url: string) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
export async function openUrl(_url: string): Promise<void> {}

/** Tests start the app with a link, or send it one while it runs. */
export function setInitialUrl(url: string | null): void {
  initial = url
}
export function deliverUrl(url: string): void {
  for (const listener of [...listeners]) listener(url)
}
