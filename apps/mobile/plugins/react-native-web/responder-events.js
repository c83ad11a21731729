import { useEffect, useRef } from 'react'
import * as responders from 'react-native-web/dist/modules/useResponderEvents/ResponderSystem'

/*
 * Stands for `useResponderEvents` of react-native-web, which signs each view off and on again whenever it is drawn,
 * though hardly any wants touches.
 */

const CLAIMS = ['MoveShouldSet', 'ScrollShouldSet', 'SelectionChangeShouldSet', 'StartShouldSet'].flatMap((claim) => [
  `on${claim}Responder`,
  `on${claim}ResponderCapture`,
])
let count = 0

export default function useResponderEvents(element, handlers = {}) {
  const latest = useRef()
  latest.current = handlers
  const wantsTouches = CLAIMS.some((claim) => handlers[claim] != null)
  useEffect(() => {
    if (!wantsTouches) return
    const id = count++
    responders.attachListeners()
    responders.addNode(id, element.current, new Proxy({}, { get: (_, name) => latest.current[name] }))
    return () => responders.removeNode(id)
  }, [element, wantsTouches])
}
