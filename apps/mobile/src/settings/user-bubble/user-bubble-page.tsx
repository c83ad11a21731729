import { Redirect } from 'expo-router'

/** The colours are chosen in a sheet of the settings; links to the page that they once had still lead there. */
export function UserBubblePage() {
  return <Redirect href="/settings" />
}
