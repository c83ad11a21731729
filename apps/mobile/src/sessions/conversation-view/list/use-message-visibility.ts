import {
  createContext,
  useCallback,
  useContext,
  useEffect,
  useLayoutEffect,
  useState,
  useSyncExternalStore,
} from 'react'
import type { MessageListVisibility } from './message-list-visibility'
import { ScrollViewMessageVisibility } from './message-list-visibility'

export const MessageListVisibilityContext = createContext<MessageListVisibility | null>(null)
/** Whether the row around the reader is on screen. */
export const MessageListItemViewableContext = createContext<boolean | null>(null)
/** Scrolls the list so that a rectangle, in window coordinates, can be seen. */
export const MessageListRevealContext = createContext<((area: { top: number; bottom: number }) => void) | null>(null)
/** True where pictures, players and diagrams may be drawn. */
export const MessageHeavyContentVisibilityContext = createContext(true)

const noUpdates = () => () => undefined

export function useMessageListItemVisible(key: string): boolean {
  const visibility = useContext(MessageListVisibilityContext)
  const subscribe = useCallback(
    (listener: () => void) => (visibility ? visibility.subscribe(key, listener) : noUpdates()),
    [visibility, key],
  )
  const read = () => visibility?.isVisible(key) ?? false
  return useSyncExternalStore(subscribe, read, read)
}

/** Follows the rows of a plain scroll view; a new conversation starts with a new memory. */
export function useScrollViewMessageVisibility(
  resetKey: string,
  keys: readonly string[],
  active = true,
): ScrollViewMessageVisibility {
  const [owned, setOwned] = useState(() => ({ resetKey, visibility: new ScrollViewMessageVisibility() }))
  let { visibility } = owned
  if (owned.resetKey !== resetKey) {
    visibility = new ScrollViewMessageVisibility()
    setOwned({ resetKey, visibility })
  }
  useLayoutEffect(() => {
    visibility.setActive(active)
    return () => visibility.setActive(false)
  }, [visibility, active])
  useEffect(() => visibility.retain(keys), [visibility, keys])
  return visibility
}
