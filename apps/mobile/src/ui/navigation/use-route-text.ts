import { useLocalSearchParams } from 'expo-router'
import { readText } from '@/lib/read-record'

/** Reads what the route says to its screen, where each text may come in a list; empty for what it doesn't say. */
export function useRouteText(): (name: string) => string {
  const params = useLocalSearchParams()
  return (name) => readText([params[name]].flat()[0]) ?? ''
}
