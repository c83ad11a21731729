import { useEffect, useState } from 'react'
import PressResponder from 'react-native-web/dist/modules/usePressEvents/PressResponder'

/* Stands for `usePressEvents` of react-native-web, which tells each button after every drawing what it does. */

export default function usePressEvents(_element, config) {
  const [responder] = useState(() => new PressResponder(config))
  responder.configure(config)
  useEffect(() => () => responder.reset(), [responder])
  return responder.getEventHandlers()
}
