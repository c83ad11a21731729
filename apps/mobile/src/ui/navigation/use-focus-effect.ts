import { useNavigation } from 'expo-router'
import { useEffect } from 'react'

/**
 * Runs while the screen is in front. The router's own hook draws whoever uses it a second time before it begins: on a
 * screen that opens, that is all of it.
 */
export function useFocusEffect(effect: () => (() => void) | undefined): void {
  const navigation = useNavigation()
  useEffect(() => {
    let end: (() => void) | undefined
    let isFocused = false
    const begin = () => {
      if (isFocused) return
      isFocused = true
      end = effect()
    }
    const stop = () => {
      isFocused = false
      end?.()
      end = undefined
    }
    const leave = [navigation.addListener('focus', begin), navigation.addListener('blur', stop)]
    if (navigation.isFocused()) begin()
    return () => {
      for (const unsubscribe of leave) unsubscribe()
      stop()
    }
  }, [navigation, effect])
}
