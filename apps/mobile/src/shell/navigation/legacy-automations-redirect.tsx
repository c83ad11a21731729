import { Redirect } from 'expo-router'

/** Old links to the automations of a computer lead to the list of tasks. */
export function LegacyAutomationsRedirect() {
  return <Redirect href="/devices" />
}
