/*
 * Turns the keyboard's show and hide events into React state. Visibility and rectangle change
 * together, so a hidden keyboard has no rectangle, while a shown one lacks it if the event brings
 * no coordinates.
 */
import { useEffect, useState } from 'react'
import { Keyboard } from 'react-native'
import type { Rect } from './login-input-rules'

/** Where the keyboard stands on the screen. */
export function useLoginKeyboardRect(): { visible: boolean; rect: Rect | null } {
  // A keyboard that is already up at mount is unknown here until its next event.
  const [keyboard, setKeyboard] = useState<{ visible: boolean; rect: Rect | null }>({ visible: false, rect: null })
  useEffect(() => {
    const subscriptions = [
      Keyboard.addListener('keyboardDidShow', ({ endCoordinates: end }) =>
        setKeyboard({
          visible: true,
          rect: end ? { x: end.screenX, y: end.screenY, width: end.width, height: end.height } : null,
        }),
      ),
      Keyboard.addListener('keyboardDidHide', () => setKeyboard({ visible: false, rect: null })),
    ]
    return () => {
      for (const subscription of subscriptions) subscription.remove()
    }
  }, [])
  return keyboard
}
