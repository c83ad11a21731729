import { dismissBrowser, openBrowserAsync } from 'expo-web-browser'

/** Shows a page above the app, with its name; "opened" once it is there. */
export async function openBrowserPage(url: string): Promise<string> {
  return (await openBrowserAsync(url, { showTitle: true })).type
}
export async function dismissBrowserPage(): Promise<void> {
  await dismissBrowser()
}
