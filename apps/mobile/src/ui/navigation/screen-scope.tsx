import { useNavigation } from 'expo-router'
import { NavigationProvider, useRoute } from 'expo-router/react-navigation'
import { type ComponentProps, type ReactNode, useCallback } from 'react'

/** Wraps content that is drawn outside its screen, so that it still sees the navigation and route of that screen. */
export function useScreenScope(): (content: ReactNode) => ReactNode {
  const navigation = useNavigation() as unknown as ComponentProps<typeof NavigationProvider>['navigation']
  const route = useRoute()
  return useCallback(
    (content) => (
      <NavigationProvider navigation={navigation} route={route}>
        {content}
      </NavigationProvider>
    ),
    [navigation, route],
  )
}
