import { lazy, Suspense } from 'react'
import { View } from 'react-native'
import { spacing } from '@/theme/tokens'
import { Text } from '@/ui/text/text'

/** Only builds for whoever works on the app carry the long conversation. */
const Harness =
  __DEV__ || process.env.EXPO_PUBLIC_VISUAL_MOCK === '1' ? lazy(() => import('./list-harness/list-perf-harness')) : null

export function ListHarnessRoute() {
  return Harness ? (
    <Suspense fallback={null}>
      <Harness />
    </Suspense>
  ) : (
    <View style={{ flex: 1, padding: spacing.xl, justifyContent: 'center' }}>
      <Text>List perf harness is DEV-only.</Text>
    </View>
  )
}
