import { BackHandler } from 'react-native'

/** The handler returns true when it took the press. The one added last is asked first. */
export function subscribeBackButton(handler: () => boolean): () => void {
  const subscription = BackHandler.addEventListener('hardwareBackPress', handler)
  return () => subscription.remove()
}

/** The same for a press that would lead out of the app. */
export const subscribeWayOut = subscribeBackButton
