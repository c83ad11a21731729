import { addEventListener, getInitialURL, openURL } from 'expo-linking'

/** The link that started the app, or null. */
export function getInitialUrl(): Promise<string | null> {
  return getInitialURL()
}

export function subscribeIncomingUrls(listener: (url: string) => void): () => void {
  const subscription = addEventListener('url', ({ url }) => listener(url))
  return () => subscription.remove()
}

/** Hands the link to whichever app the system finds for it; rejects when there is none. */
export async function openUrl(url: string): Promise<void> {
  await openURL(url)
}
