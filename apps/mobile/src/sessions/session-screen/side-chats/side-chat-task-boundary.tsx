/*
 * Renders a conversation until its side chat is removed, then hides it at once and leaves the
 * screen. A removal heard while the screen is out of focus is kept in state, and the way back is
 * taken when focus returns. Ordinary tasks don't subscribe to removals.
 */
import { useIsFocused, useRouter } from 'expo-router'
import { type ReactNode, useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { Keyboard } from 'react-native'
import { goBackGuarded } from '@/ui/navigation/go-back-guarded'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import { isSideChat } from './main-task'

interface BoundaryProps {
  deviceId: string
  sessionId: string
  children: ReactNode
}

/** No list shows a side chat, so its screen has to go when the side chat does. */
export function SideChatTaskBoundary({ deviceId, sessionId, children }: BoundaryProps) {
  const router = useRouter()
  const focused = useIsFocused()
  const enabled = useSyncExternalStore(store.subscribe, () => isSideChat(store.getSession(sessionId)))
  const [removed, setRemoved] = useState(false)
  const hasLeft = useRef(false)
  useEffect(() => {
    if (!enabled) return
    return store.onSessionRemoved((device, id) => {
      if (device === deviceId && id === sessionId) setRemoved(true)
    })
  }, [enabled, deviceId, sessionId])
  useEffect(() => {
    if (!removed || !focused || hasLeft.current) return
    // Set before navigating, because the effect runs again when focus changes and must not go back
    // twice.
    hasLeft.current = true
    Keyboard.dismiss()
    goBackGuarded(router)
  }, [removed, focused, router])
  return removed ? null : children
}
